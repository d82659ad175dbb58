/*
 * Sends one request through the Anthropic SDK and passes the answer on as vendor-neutral chunks.
 * The request builder and the stream reader do the translating.
 */
import type { Vendor } from '../types.ts';
import { createWireToolNames } from '../wireToolNames.ts';
import { buildAnthropicRequest } from './buildAnthropicRequest.ts';
import { readAnthropicStream } from './readAnthropicStream.ts';

const MAX_TOOL_NAME_LENGTH = 128;

export const anthropic: Vendor = {
  imageTypes: ['image/jpeg', 'image/png', 'image/gif', 'image/webp'],

  async *call(request, { secret, proxyUrl }) {
    // Loaded with the first call: the application starts without it.
    const { default: Anthropic } = await import('@anthropic-ai/sdk');
    // A proxy gets the secret as a bearer token, the vendor itself as an API key. The SDK's own
    // retries are off, so a failure surfaces at once.
    const client = new Anthropic({
      ...(proxyUrl ? { baseURL: proxyUrl, authToken: secret } : { apiKey: secret }),
      maxRetries: 0,
      logLevel: 'off',
    });
    // Builder and reader must share this object: it turns the wire names in the answer back into
    // the tools' own.
    const names = createWireToolNames(MAX_TOOL_NAME_LENGTH);
    const events = await client.messages.create(buildAnthropicRequest(request, names), {
      signal: request.signal,
    });
    yield* readAnthropicStream(events, request, names);
  },
};
