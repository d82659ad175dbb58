import { fork, type ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { createLogger } from '#main/log/index.ts';
import {
  ChannelMux,
  LINK_CLOSED,
  McpChannelTransport,
  type BrowserFrame,
  type BrowserHostInit,
  type HostEvent,
  type HostOp,
  type HostPayload,
  type HostResult,
  type Port,
} from '#shared/browser/index.ts';

const log = createLogger('browser-host');

const REQUEST_TIMEOUT_MS = 15_000;
/** For the browser to write its cookies and end. */
const SHUTDOWN_TIMEOUT_MS = 8_000;

export interface BrowserHostLaunch extends BrowserHostInit {
  env: Record<string, string>;
}

/** The main process's end of one host process. */
export class BrowserHostClient {
  /** Leads to the browser's tools. Closing it ends the host. */
  readonly transport: McpChannelTransport;
  private readonly mux: ChannelMux;
  private readonly port: Port;
  private readonly pending = new Map<number, PromiseWithResolvers<unknown>>();
  private lastId = 0;
  private closing: Promise<void> | undefined;

  static launch({ env, ...init }: BrowserHostLaunch): BrowserHostClient {
    const child = fork(fileURLToPath(new URL('../../workers/browser-host/main.ts', import.meta.url)), {
      // The tools read and write files only below their working folder.
      cwd: init.outputDir,
      env: { ...env, TAVRIN_BROWSER_HOST_INIT: JSON.stringify(init) },
      execArgv: [],
      // Frames are long texts, which JSON would scan at both ends.
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    });
    if (child.stderr) createInterface(child.stderr).on('line', (line) => log.warn(line.slice(0, 500)));
    return new BrowserHostClient(childProcessAdapter(child));
  }

  constructor(port: Port) {
    this.port = port;
    this.mux = new ChannelMux(port, (message, err) => log.warn({ err }, message));
    this.transport = new McpChannelTransport(this.mux);
    this.transport.onclose = () => void this.close();
    this.mux.on('ctl', (reply) => {
      if (!('ok' in reply)) return;
      if (reply.ok) this.pending.get(reply.id)?.resolve(reply.result);
      else this.pending.get(reply.id)?.reject(new Error(reply.error));
    });
    this.mux.onClose(() => {
      for (const { reject } of this.pending.values()) reject(new Error(LINK_CLOSED));
    });
  }

  async request<Op extends HostOp>(
    op: Op,
    payload: HostPayload<Op>,
    timeoutMs = REQUEST_TIMEOUT_MS,
  ): Promise<HostResult<Op>> {
    if (this.mux.isClosed) throw new Error(LINK_CLOSED);
    const id = ++this.lastId;
    const answer = Promise.withResolvers<unknown>();
    const timer = setTimeout(
      () => answer.reject(new Error('The browser did not answer in time.')),
      timeoutMs,
    );
    this.pending.set(id, answer);
    try {
      this.mux.send('ctl', { id, op, payload });
      return (await answer.promise) as HostResult<Op>;
    } finally {
      clearTimeout(timer);
      this.pending.delete(id);
    }
  }

  pages(): Promise<HostResult<'pages'>> {
    return this.request('pages', null);
  }

  handOffCheck(): Promise<HostResult<'handOffCheck'>> {
    return this.request('handOffCheck', null);
  }

  setViewer(open: boolean): Promise<null> {
    return this.request('view', { open });
  }

  onEvent(callback: (event: HostEvent) => void): void {
    this.mux.on('evt', callback);
  }

  onFrame(callback: (frame: BrowserFrame) => void): void {
    this.mux.on('frame', callback);
  }

  onExit(callback: () => void): void {
    this.mux.onClose(callback);
  }

  /** Resolves when the process is gone, so that another may use its profile. Never fails. */
  close(): Promise<void> {
    return (this.closing ??= this.shutDown());
  }

  private async shutDown(): Promise<void> {
    const timer = setTimeout(() => this.port.close(), SHUTDOWN_TIMEOUT_MS);
    // Its exit is the answer that counts.
    this.request('shutdown', null).catch(() => {});
    await new Promise<void>((resolve) => this.onExit(resolve));
    clearTimeout(timer);
  }
}

function childProcessAdapter(child: ChildProcess): Port {
  return {
    // A message to a process that has just ended is lost; its exit tells everybody.
    send: (message) => void child.send(message, () => {}),
    onMessage: (callback) => void child.on('message', callback),
    onClose(callback) {
      child.once('exit', callback).on('error', (err) => {
        log.warn({ err }, 'The browser host failed');
        if (child.pid === undefined) callback();
      });
    },
    close: () => void child.kill('SIGKILL'),
  };
}
