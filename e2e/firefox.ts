import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { HANG_MS, ODESA, temporaryFolder } from './browser';

/** Runs a function in the page, which takes and gives plain values. */
type InPage = <In extends unknown[], Out>(task: (...given: In) => Out, ...given: In) => Promise<Out>;

/** By the names of `about:config`. */
const SETTINGS = {
  // Any that is free.
  'marionette.port': 0,
  'permissions.default.geo': 1,
  'geo.provider.network.url': `data:application/json,${JSON.stringify({
    location: { lat: ODESA.latitude, lng: ODESA.longitude },
    accuracy: ODESA.accuracy,
  })}`,
};

/**
 * Opens a page in the Firefox that people have, in Odesa, until the test is over. Playwright drives only builds of its own;
 * this one listens to Marionette, a protocol that it brings along.
 */
export async function openFirefox(program: string, url: string): Promise<InPage> {
  const folder = temporaryFolder();
  const settings = Object.entries(SETTINGS).map(
    ([name, value]) => `user_pref("${name}", ${JSON.stringify(value)});`,
  );
  writeFileSync(join(folder, 'user.js'), settings.join('\n'));
  const browser = spawn(program, ['--headless', '--marionette', '--profile', folder], {
    stdio: 'ignore',
    // It refuses to run in the home of somebody else.
    env: { ...process.env, HOME: folder },
  });
  onTestFinished(async () => {
    const ended = once(browser, 'exit');
    browser.kill();
    await ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  const portFile = join(folder, 'MarionetteActivePort');
  const readPort = () => existsSync(portFile) && Number(readFileSync(portFile, 'utf8'));
  const port = await vi.waitUntil(readPort, { timeout: HANG_MS });
  const ask = talk(connect(port, '127.0.0.1'));
  const inPage: InPage = async (task, ...args) => {
    const { value } = await ask('WebDriver:ExecuteScript', {
      script: `return (${task})(...arguments)`,
      args,
    });
    return value as ReturnType<typeof task>;
  };
  await ask('WebDriver:NewSession', { timeouts: { pageLoad: HANG_MS, script: HANG_MS } });
  await ask('WebDriver:Navigate', { url });
  await inPage(drawNothing);
  return inPage;
}

/** Without a display Firefox has no WebGL. The map does all its work, for a graphics card that does none. */
function drawNothing(): void {
  const { getContext } = HTMLCanvasElement.prototype;
  const answers = new Map<unknown, unknown>([
    ['checkFramebufferStatus', WebGL2RenderingContext.FRAMEBUFFER_COMPLETE],
    ['getContextAttributes', {}],
    ['getExtension', null],
    ['getParameter', 4096],
    ['getUniformLocation', null],
    ['isContextLost', false],
  ]);
  const contextOf = (canvas: HTMLCanvasElement) =>
    new Proxy(WebGL2RenderingContext, {
      get(constants, name) {
        if (name === 'drawingBufferWidth') return canvas.width;
        if (name === 'drawingBufferHeight') return canvas.height;
        return Reflect.get(constants, name) ?? (() => (answers.has(name) ? answers.get(name) : 1));
      },
    });
  Object.assign(HTMLCanvasElement.prototype, {
    getContext(this: HTMLCanvasElement, kind: '2d', ...options: []) {
      return /webgl/.test(kind) ? contextOf(this) : getContext.call(this, kind, ...options);
    },
  });
}

interface Answer {
  value?: unknown;
}

/** The browser speaks first. Then it answers one question after the other. */
function talk(socket: Socket) {
  const messages = readMessages(socket);
  const greeting = messages.next();
  return async (command: string, given: object): Promise<Answer> => {
    await greeting;
    const text = JSON.stringify([0, 1, command, given]);
    socket.write(`${Buffer.byteLength(text)}:${text}`);
    const { done, value } = await messages.next();
    if (done) throw new Error(`${command}: Firefox has ended`);
    const [, , error, answer] = value;
    if (error) throw new Error(`${command}: ${error.message}`);
    return answer;
  };
}

type Message = [isAnswer: 1, id: number, error: { message: string } | null, answer: Answer];

/** Each is the length of its JSON text, a colon, and that text. */
async function* readMessages(socket: Socket): AsyncGenerator<Message, undefined> {
  let read = Buffer.alloc(0);
  for await (const part of socket) {
    read = Buffer.concat([read, part]);
    for (;;) {
      const start = read.indexOf(':') + 1;
      const end = start + Number.parseInt(read.toString('latin1', 0, start), 10);
      if (start === 0 || read.length < end) break;
      yield JSON.parse(read.toString('utf8', start, end));
      read = read.subarray(end);
    }
  }
}
