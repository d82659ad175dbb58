import { AsyncLocalStorage } from 'node:async_hooks';
import { homedir } from 'node:os';
import { PassThrough } from 'node:stream';
import { Worker } from 'node:worker_threads';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { IDLE_THREAD_MS } from '../limits.ts';
import type { ServerEvent, ServerRequest } from './localServerWorker.ts';

export interface LocalServer {
  command: string;
  args: string[];
  env: Record<string, string>;
}

/** The thread that holds the servers' processes. It ends some time after the last of them. */
interface Host {
  worker: Worker;
  servers: Map<number, LocalServerTransport>;
  idleTimer?: NodeJS.Timeout;
}
let host: Host | undefined;
let lastId = 0;

/** A server program on this computer, reached over its standard input and output. */
export class LocalServerTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly stderr = new PassThrough();
  pid: number | null = null;
  private readonly id = ++lastId;
  /** The thread was started by whoever came first, whose work may have ended, or have had a database of its own. */
  private readonly inOwnContext = AsyncLocalStorage.snapshot();
  private readonly server: LocalServer;
  private readonly started = Promise.withResolvers<void>();
  private readonly ended = Promise.withResolvers<void>();
  private host: Host | undefined;
  private lastError: Error | undefined;

  constructor(server: LocalServer) {
    this.server = server;
    this.started.promise.catch(() => {});
  }

  start(): Promise<void> {
    this.host = joinHost(this.id, this);
    // Package runners look into the folder they start in; this application's is none of their business.
    this.post({ id: this.id, type: 'start', server: { ...this.server, cwd: homedir() } });
    return this.started.promise;
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.host) throw new Error('Not connected');
    this.post({ id: this.id, type: 'send', message });
  }

  /** Resolves when the program has ended. */
  async close(): Promise<void> {
    if (!this.host) return;
    this.post({ id: this.id, type: 'close' });
    await this.ended.promise;
  }

  /** Called by the thread's messages only. */
  receive(event: ServerEvent): void {
    this.inOwnContext(() => this.take(event));
  }

  private take(event: ServerEvent): void {
    switch (event.type) {
      case 'started':
        this.pid = event.pid;
        this.started.resolve();
        return;
      case 'message':
        this.onmessage?.(event.message);
        return;
      case 'stderr':
        this.stderr.write(event.text, 'latin1');
        return;
      case 'error':
        this.lastError = event.error;
        this.onerror?.(event.error);
        return;
      case 'closed':
        this.host = undefined;
        this.started.reject(this.lastError ?? new Error('The program ended before it was started'));
        this.ended.resolve();
        this.onclose?.();
    }
  }

  private post(request: ServerRequest): void {
    this.host?.worker.postMessage(request);
  }
}

function joinHost(id: number, server: LocalServerTransport): Host {
  host ??= startHost();
  clearTimeout(host.idleTimer);
  host.worker.ref();
  host.servers.set(id, server);
  return host;
}

function startHost(): Host {
  const worker = new Worker(new URL('./localServerWorker.ts', import.meta.url));
  const started: Host = { worker, servers: new Map() };
  const { servers } = started;
  const release = () => {
    if (host === started) host = undefined;
  };
  worker.on('message', (event: ServerEvent) => {
    const server = servers.get(event.id);
    if (event.type === 'closed') servers.delete(event.id);
    server?.receive(event);
    if (event.type !== 'closed' || servers.size > 0) return;
    worker.unref();
    started.idleTimer = setTimeout(() => {
      release();
      void worker.terminate();
    }, IDLE_THREAD_MS).unref();
  });
  // The programs end with the thread: nobody holds their standard input any more.
  worker.on('error', (error) => {
    release();
    for (const [id, server] of servers) {
      server.receive({ id, type: 'error', error: error as Error });
      server.receive({ id, type: 'closed' });
    }
    servers.clear();
  });
  return started;
}
