import { parentPort } from 'node:worker_threads';
import { StdioClientTransport, type StdioServerParameters } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { MAX_ANSWER_BYTES } from '../limits.ts';
import { endLeftovers } from './endLeftovers.ts';
import { FloodGate } from './floodGate.ts';
import { StderrGate } from './stderrGate.ts';

/** To the thread. `id` names one server for the life of the thread. */
export type ServerRequest = { id: number } & (
  | { type: 'start'; server: StdioServerParameters }
  | { type: 'send'; message: JSONRPCMessage }
  | { type: 'close' }
);

/** From the thread. After "closed" a server is never heard of again. */
export type ServerEvent = { id: number } & (
  | { type: 'started'; pid: number | null }
  | { type: 'message'; message: JSONRPCMessage }
  | { type: 'stderr'; text: string }
  | { type: 'error'; error: Error }
  | { type: 'closed' }
);

const servers = new Map<number, { transport: StdioClientTransport; gate: FloodGate; stderr: StderrGate }>();
const guards = new Map<number, () => void>();

/** Starting a program holds a thread up until the system has loaded it. Here nobody else has to wait. */
parentPort?.on('message', (request: ServerRequest) => {
  const { id } = request;
  switch (request.type) {
    case 'start':
      start(id, request.server);
      return;
    case 'send':
      servers.get(id)?.gate.sent(request.message);
      servers
        .get(id)
        ?.transport.send(request.message)
        .catch((error: unknown) => tellError(id, error));
      return;
    case 'close':
      void close(id);
  }
});

const tell = (event: ServerEvent): void => parentPort?.postMessage(event);

const tellError = (id: number, error: unknown): void =>
  tell({ id, type: 'error', error: error instanceof Error ? error : new Error(String(error)) });

function start(id: number, server: StdioServerParameters): void {
  const transport = new StdioClientTransport({ ...server, stderr: 'pipe', maxBufferSize: MAX_ANSWER_BYTES });
  const gate = new FloodGate();
  const stderr = new StderrGate((text) => tell({ id, type: 'stderr', text }));
  servers.set(id, { transport, gate, stderr });
  // A flood ends here: each message that is passed on costs the main thread its time.
  transport.onmessage = (message) => {
    const isPassed = gate.isAwaited(message) || gate.hasRoom(JSON.stringify(message).length);
    if (isPassed) tell({ id, type: 'message', message });
  };
  transport.onerror = (error) => {
    if (gate.hasRoom(error.message.length)) tellError(id, error);
  };
  transport.onclose = () => ended(id);
  transport.stderr?.on('data', (text: Buffer) => stderr.write(text.toString('latin1')));
  transport.start().then(
    () => {
      if (transport.pid !== null) guards.set(id, endLeftovers(transport.pid));
      tell({ id, type: 'started', pid: transport.pid });
    },
    () => ended(id),
  );
}

async function close(id: number): Promise<void> {
  release(id);
  await servers.get(id)?.transport.close();
  ended(id);
}

function release(id: number): void {
  guards.get(id)?.();
  guards.delete(id);
}

function ended(id: number): void {
  release(id);
  servers.get(id)?.stderr.flush();
  if (servers.delete(id)) tell({ id, type: 'closed' });
}
