import type { ComponentType } from 'react';
import type { ShownComponent } from './tasks';

export type { ShownComponent };

type Task = (data: Record<string, unknown>) => Promise<void>;

const tasks = new Map<string, Task>();

export function registerTask(name: string, body: Task): void {
  tasks.set(name, body);
}

// biome-ignore lint/suspicious/noExplicitAny: each component has props of its own
export function registerComponent(name: string, component: ComponentType<any>): void {
  fake.components.set(name, component);
}

export async function runTask(name: string, data: Record<string, unknown> = {}): Promise<void> {
  const task = tasks.get(name);
  if (!task) throw new Error(`expected a registered name, found "${name}"`);
  await task(data);
}

export function showComponent(name: string, _host: unknown, props: object): ShownComponent {
  fake.shown.set(name, props);
  return {
    update: next => fake.shown.set(name, next),
    remove: () => fake.shown.delete(name),
  };
}

export const fake = {
  components: new Map<string, ComponentType>(),
  /** The props of what is shown, by name. */
  shown: new Map<string, object>(),
  reset(): void {
    tasks.clear();
    fake.components.clear();
    fake.shown.clear();
  },
};
