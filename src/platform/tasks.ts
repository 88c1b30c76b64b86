import { type ComponentType, createElement, type ReactElement } from 'react';
import * as ReactNative from 'react-native';
import { WindowContext } from './windowSpace';

type Task = (data: Record<string, unknown>) => Promise<void>;

const tasks = new Map<string, Task>();
// biome-ignore lint/suspicious/noExplicitAny: each component has props of its own, and callers know them
const components = new Map<string, ComponentType<any>>();

/** Gives the device a task to run without the app's screens. */
export function registerTask(name: string, body: Task): void {
  tasks.set(name, body);
}

/** Gives the device a component to show outside the app's own window. */
// biome-ignore lint/suspicious/noExplicitAny: see above
export function registerComponent(name: string, component: ComponentType<any>): void {
  components.set(name, component);
}

/** What the system does on a phone; in a browser nothing runs a task by itself. */
export async function runTask(name: string, data: Record<string, unknown> = {}): Promise<void> {
  await registered(tasks, name)(data);
}

export interface ShownComponent {
  update(props: object): void;
  remove(): void;
}

/** react-native-web's own way to draw in any window, with its styles kept there too. */
const { render } = ReactNative as unknown as {
  render(element: ReactElement, host: Element): { render(element: ReactElement): void; unmount(): void };
};

/** Draws a component in an element, which may lie in another window of the app. */
export function showComponent(name: string, host: unknown, props: object): ShownComponent {
  const component = registered(components, name);
  const element = host as Element;
  const value = element.ownerDocument.defaultView ?? window;
  const draw = (next: object) => createElement(WindowContext, { value }, createElement(component, next));
  const root = render(draw(props), element);
  return {
    update: next => root.render(draw(next)),
    remove: () => root.unmount(),
  };
}

function registered<Value>(all: ReadonlyMap<string, Value>, name: string): Value {
  const found = all.get(name);
  if (!found) throw new Error(`expected a registered name, found "${name}"`);
  return found;
}
