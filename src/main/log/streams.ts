import { BroadcastChannel, isMainThread } from 'node:worker_threads';
import { createConsoleStream, createReadableConsoleStream, type LogStream } from './consoleStream.ts';
import { LazyFileLogStream } from './LazyFileLogStream.ts';
import { LogCaptureStream } from './LogCaptureStream.ts';

const CHANNEL = 'tavrin-log';

/** The latest entries of this process, for readers inside it. */
export const capturedLog = new LogCaptureStream();

/** Where the records of this thread go. */
export function createStreams(): LogStream[] {
  return isMainThread ? createMainStreams() : [createWorkerStream()];
}

function createMainStreams(): LogStream[] {
  const file = new LazyFileLogStream();
  process.on('exit', () => file.flush());
  const streams = [capturedLog, file, ...createConsoleStreams()];

  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = ({ data }) => {
    for (const stream of streams) stream.write(data);
  };
  channel.unref();
  return streams;
}

function createConsoleStreams(): LogStream[] {
  if (process.env.TAVRIN_DEV_SERVER_URL) return [createReadableConsoleStream()];
  // The owner's terminal shows what is written for them; the records stand in the file.
  return process.stdout.isTTY ? [] : [createConsoleStream()];
}

/** Worker threads hand their lines to the main thread: two writers would rotate one file twice. */
function createWorkerStream(): LogStream {
  const channel = new BroadcastChannel(CHANNEL);
  channel.unref();
  return { write: (lines) => channel.postMessage(lines) };
}
