/** Several channels over the one that a child process has to its parent. Both ends run this. */
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { isRecord } from '../isRecord.ts';
import type { HostChannels } from './hostMessages.ts';

/**
 * This bounds each channel by itself. When 100 payloads wait on one channel, the 101st is dropped
 * without a warning and the oldest are kept.
 */
export const MAX_EARLY_MESSAGES = 100;
export const LINK_CLOSED = 'The browser connection is closed';

export interface Port {
  send(message: object): void;
  onMessage(callback: (message: unknown) => void): void;
  onClose(callback: () => void): void;
  close(): void;
}

type Channels = HostChannels & { mcp: JSONRPCMessage };
type Handler = (payload: never) => void;
type Warn = (message: string, error: unknown) => void;

/**
 * A message crosses the port as { ch, p }: the channel's name and its payload. Anything of another
 * shape is ignored, and payloads are passed on without a check against the channel's type.
 */
export class ChannelMux {
  readonly warn: Warn;
  private readonly port: Port;
  /**
   * The same function registered twice on a channel is held, and called, once. A set may be left
   * empty after unsubscribing; deliver treats that as having no handler and queues again.
   */
  private readonly handlers = new Map<string, Set<Handler>>();
  /** What came while a channel had no handler. */
  private readonly early = new Map<string, unknown[]>();
  private readonly closeCallbacks: (() => void)[] = [];
  private closed = false;

  constructor(port: Port, warn: Warn) {
    this.port = port;
    this.warn = warn;
    port.onMessage((message) => {
      if (isRecord(message) && typeof message.ch === 'string') this.deliver(message.ch, message.p);
    });
    port.onClose(() => this.markClosed());
  }

  get isClosed(): boolean {
    return this.closed;
  }

  /**
   * Waiting payloads are handed over before this returns, so the handler must be ready to run when
   * it is passed in.
   */
  on<Name extends keyof Channels>(channel: Name, handler: (payload: Channels[Name]) => void): () => void {
    const handlers = this.handlers.get(channel) ?? new Set();
    this.handlers.set(channel, handlers.add(handler));
    const waiting = this.early.get(channel) ?? [];
    // Taken out before the replay, so a handler that is registered from within this one does not
    // replay the same payloads.
    this.early.delete(channel);
    for (const payload of waiting) this.deliver(channel, payload);
    return () => void handlers.delete(handler);
  }

  send<Name extends keyof Channels>(channel: Name, payload: Channels[Name]): void {
    // After closing, messages are dropped silently. A caller that must know asks isClosed first.
    if (!this.closed) this.port.send({ ch: channel, p: payload });
  }

  onClose(callback: () => void): void {
    // On a closed link the callback runs at once and unguarded, so what it throws reaches the
    // caller.
    if (this.closed) callback();
    else this.closeCallbacks.push(callback);
  }

  close(): void {
    if (this.closed) return;
    // A port that fails to close still leaves the link marked as closed. If the port reports its
    // closing during this call, markClosed runs twice, which is harmless.
    this.guarded('closing the port failed', () => this.port.close());
    this.markClosed();
  }

  private deliver(channel: string, payload: unknown): void {
    // A copy, so handlers that come or go during delivery do not change who gets this payload.
    const handlers = [...(this.handlers.get(channel) ?? [])];
    if (handlers.length === 0) {
      const waiting = this.early.get(channel) ?? [];
      if (waiting.length < MAX_EARLY_MESSAGES) this.early.set(channel, [...waiting, payload]);
    }
    for (const handler of handlers) {
      this.guarded(`handler error on channel ${channel}`, () => handler(payload as never));
    }
  }

  private markClosed(): void {
    this.closed = true;
    // Emptying the list while reading it makes each callback run once, however often this is
    // called.
    for (const callback of this.closeCallbacks.splice(0)) this.guarded('close callback failed', callback);
  }

  private guarded(warning: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      this.warn(`[message-port] ${warning}`, error);
    }
  }
}

export interface McpHooks {
  /** Sees a message before it is delivered, which it is even when this fails. */
  incoming?: (message: JSONRPCMessage) => Promise<void>;
  /** Rewrites a message; when this fails, nothing is sent. */
  outgoing?: (message: JSONRPCMessage) => Promise<JSONRPCMessage>;
}

/** Keeps the order of messages in each direction, however long a hook takes. */
export class McpChannelTransport implements Transport {
  onmessage?: (message: JSONRPCMessage) => void;
  onclose?: () => void;
  private readonly mux: ChannelMux;
  private readonly hooks: McpHooks;
  private unsubscribe: (() => void) | undefined;
  /**
   * The tail of a promise chain. Each message is appended behind the one before, and each link
   * ends in a catch, so one failure does not block later messages.
   */
  private received = Promise.resolve();
  private sent = Promise.resolve();

  constructor(mux: ChannelMux, hooks: McpHooks = {}) {
    this.mux = mux;
    this.hooks = hooks;
  }

  async start(): Promise<void> {
    if (this.unsubscribe) throw new Error('McpChannelTransport already started');
    // Early messages may arrive during this very call, so onmessage has to be set before start.
    this.unsubscribe = this.mux.on('mcp', (message) => this.receive(message));
    // This must follow the subscription: on a closed link it runs at once, and close does nothing
    // without an unsubscriber.
    this.mux.onClose(() => void this.close());
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const { outgoing } = this.hooks;
    // Checked only at the call. If the link closes while the hook runs, the mux drops the message.
    if (this.mux.isClosed) throw new Error(LINK_CLOSED);
    if (!outgoing) return this.mux.send('mcp', message);
    this.sent = this.sent
      .then(async () => this.mux.send('mcp', await outgoing(message)))
      .catch((error: unknown) => this.mux.warn('[message-port] outgoing hook failed', error));
    return this.sent;
  }

  /**
   * Ends this transport only; the mux and its other channels stay open. A repeated call does
   * nothing, so onclose fires once for each start.
   */
  async close(): Promise<void> {
    if (!this.unsubscribe) return;
    this.unsubscribe();
    this.unsubscribe = undefined;
    this.onclose?.();
  }

  private receive(message: JSONRPCMessage): void {
    const { incoming } = this.hooks;
    if (!incoming) return this.onmessage?.(message);
    // The first catch stands before delivery, so a failed hook does not hold the message back. The
    // second stands in for the mux's own guard, which cannot see errors thrown this late.
    this.received = this.received
      .then(() => incoming(message))
      .catch((error: unknown) => this.mux.warn('[message-port] incoming hook failed', error))
      .then(() => this.onmessage?.(message))
      .catch((error: unknown) => this.mux.warn('[message-port] handler error on channel mcp', error));
  }
}
