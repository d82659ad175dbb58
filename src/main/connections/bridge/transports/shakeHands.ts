import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JsonSchemaValidator, jsonSchemaValidator } from '@modelcontextprotocol/sdk/validation';
import { orAborted } from '../lifetime.ts';
import { CONNECT_TIMEOUT_MS } from '../limits.ts';

/** Starts the transport and the protocol on it. After a failure nothing of either is left running. */
export async function shakeHands(transport: Transport, signal: AbortSignal): Promise<Client> {
  signal.throwIfAborted();
  const client = new Client({ name: 'Tavrin', version: '1.0.0' }, { jsonSchemaValidator: acceptAnything });
  // Some transports wait for their server without a limit of their own, and cannot be aborted meanwhile.
  const limited = AbortSignal.any([signal, AbortSignal.timeout(CONNECT_TIMEOUT_MS)]);
  try {
    await orAborted(client.connect(transport, { timeout: CONNECT_TIMEOUT_MS }), limited);
    return client;
  } catch (error) {
    await transport.close().catch(() => {});
    throw error;
  }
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
