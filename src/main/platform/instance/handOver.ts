import { timingSafeEqual } from 'node:crypto';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { isRecord } from '#shared/isRecord.ts';
import type { InstanceAddress } from './instanceAddress.ts';

interface Message {
  token: string;
  args: string[];
}

// By hand: the window's browser starts only after this module has loaded.
const isMessage = (value: unknown): value is Message =>
  isRecord(value) &&
  typeof value.token === 'string' &&
  Array.isArray(value.args) &&
  value.args.every((arg) => typeof arg === 'string');

const RECEIVED = 'received';
const LONGEST_MESSAGE = 256 * 1024;
const TIMEOUT_MS = 5_000;

/** Everything up to the end of the first line. */
async function readLine(socket: Socket): Promise<string> {
  let text = '';
  for await (const chunk of socket.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
    text += String(chunk);
    const end = text.indexOf('\n');
    if (end >= 0) return text.slice(0, end);
    if (text.length > LONGEST_MESSAGE) break;
  }
  throw new Error('The other instance sent no whole message');
}

function isSameToken(given: string, expected: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(expected)];
  return left.length === right.length && timingSafeEqual(left, right);
}

/** Listens for later starts. `onArgs` gets the arguments of each. */
export async function listenForStarts(
  { socket: path, token }: InstanceAddress,
  onArgs: (args: string[]) => void,
): Promise<Server> {
  async function receive(socket: Socket): Promise<void> {
    const message: unknown = JSON.parse(await readLine(socket));
    if (!isMessage(message)) throw new Error('The other instance sent something else');
    if (!isSameToken(message.token, token)) throw new Error('The other instance does not know the word');
    onArgs(message.args);
    socket.end(`${RECEIVED}\n`);
  }

  const server = createServer((socket) => {
    socket.setTimeout(TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    // Whoever sends something else learns nothing; a start that got no answer tries again.
    receive(socket).catch(() => socket.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(path, resolve);
  });
  return server.unref();
}

function connect(path: string): Promise<Socket | null> {
  return new Promise((resolve) => {
    const socket = createConnection(path);
    socket.once('connect', () => resolve(socket));
    socket.once('error', () => resolve(null));
  });
}

/** Whether a living process listens there, even one that is too busy to answer. */
export async function isListening({ socket: path }: InstanceAddress): Promise<boolean> {
  const socket = await connect(path);
  socket?.destroy();
  return socket !== null;
}

/** True once the running instance has the arguments. */
export async function sendArgs({ socket: path, token }: InstanceAddress, args: string[]): Promise<boolean> {
  const socket = await connect(path);
  if (!socket) return false;
  socket.on('error', () => {});
  socket.setTimeout(TIMEOUT_MS, () => socket.destroy());
  socket.write(`${JSON.stringify({ token, args })}\n`);
  try {
    return (await readLine(socket)) === RECEIVED;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
