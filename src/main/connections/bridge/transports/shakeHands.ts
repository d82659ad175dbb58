import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JsonSchemaValidator, jsonSchemaValidator } from '@modelcontextprotocol/sdk/validation';
import { closeClient } from '../clientCalls.ts';
import { orAborted } from '../lifetime.ts';
import { CONNECT_TIMEOUT_MS, LAST_WORDS_MS, TOOLS_CHANGED_PAUSE_MS } from '../limits.ts';
import type { ConnectionSecrets } from '../secrets/ConnectionSecrets.ts';
import { FloodGate } from './floodGate.ts';
import { currentExchange } from './remoteFetch.ts';

/** One attempt to connect. */
export interface Attempt {
  signal: AbortSignal;
  secrets: ConnectionSecrets;
  /** The server says that it has other tools now. */
  toolsChanged: () => void;
}

/** Starts the transport and the protocol on it. After a failure nothing of either is left running. */
export async function shakeHands(transport: Transport, attempt: Attempt): Promise<Client> {
  const { signal, secrets, toolsChanged: onChanged } = attempt;
  signal.throwIfAborted();
  const client = new Client(
    { name: 'Tavrin', version: '1.0.0' },
    {
      jsonSchemaValidator: acceptAnything,
      listChanged: { tools: { autoRefresh: false, debounceMs: TOOLS_CHANGED_PAUSE_MS, onChanged } },
    },
  );
  const gate = new FloodGate();
  const send = transport.send.bind(transport);
  transport.send = (message, options) => {
    gate.sent(message);
    if ('method' in message && 'id' in message) {
      currentExchange.getStore()?.over.addEventListener('abort', () => gate.forget(message.id));
    }
    return send(message, options);
  };
  guardRequests(client, gate, secrets);
  const session = {
    gate,
    over: new AbortController().signal,
    fail: () => void transport.close().catch(() => {}),
  };
  // Some transports wait for their server without a limit of their own, and cannot be aborted meanwhile.
  const limited = AbortSignal.any([signal, AbortSignal.timeout(CONNECT_TIMEOUT_MS)]);
  try {
    const connected = currentExchange.run(session, () =>
      client.connect(transport, { timeout: CONNECT_TIMEOUT_MS }),
    );
    await orAborted(connected, limited);
    client.onerror = (error) => {
      // An SSE session ends with its stream; the library would open another one that the server does not know.
      if (error instanceof SseError) void closeClient(client);
    };
    return client;
  } catch (error) {
    await transport.close().catch(() => {});
    throw secrets.mask().error(error);
  }
}

/** Texts that are handed back to the server or read by the library. A weak password could equal one. */
const PROTOCOL_FIELDS = ['type', 'nextCursor', 'protocolVersion'];
const TOOL_LIST_FIELDS = [...PROTOCOL_FIELDS, 'name', 'required'];

/**
 * Everything that a server says comes in as the answer to a request, whoever asks: here it loses its secrets,
 * and here its download ends.
 */
function guardRequests(client: Client, gate: FloodGate, secrets: ConnectionSecrets): void {
  const request = client.request.bind(client);
  client.request = async (message, schema, options) => {
    const over = new AbortController();
    const failed = new AbortController();
    const exchange = { gate, over: over.signal, fail: (error: Error) => failed.abort(error) };
    const signal = options?.signal ? AbortSignal.any([options.signal, failed.signal]) : failed.signal;
    secrets.noteSent(message.params);
    try {
      const result = await currentExchange.run(exchange, () =>
        request(message, schema, { ...options, signal }),
      );
      return secrets
        .mask()
        .value(result, message.method === 'tools/list' ? TOOL_LIST_FIELDS : PROTOCOL_FIELDS);
    } catch (error) {
      throw secrets.mask().error(failed.signal.aborted ? failed.signal.reason : error);
    } finally {
      setTimeout(() => over.abort(), LAST_WORDS_MS).unref();
    }
  };
}

/**
 * The library's own validator takes long to make, for every client, and fails answers that are good but differ
 * from what the server declared.
 */
const acceptAnything: jsonSchemaValidator = {
  getValidator:
    <Value>(): JsonSchemaValidator<Value> =>
    (input) => ({ valid: true, data: input as Value, errorMessage: undefined }),
};
