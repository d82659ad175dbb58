/*
 * Carries out a call with the OpenAI client. One table of tool names serves both the request and
 * the reading of the answer, so names can be translated back. The empty `imageTypes` makes the
 * gateway refuse pictures before it gets here.
 */
import type { Vendor } from '../types.ts';
import { createWireToolNames } from '../wireToolNames.ts';
import { buildOpenaiRequest } from './buildOpenaiRequest.ts';
import { readOpenaiStream } from './readOpenaiStream.ts';

const MAX_TOOL_NAME_LENGTH = 64;

export const openai: Vendor = {
  imageTypes: [],

  async *call(request, { secret, proxyUrl }) {
    // Loaded with the first call: the application starts without it.
    const { default: OpenAI } = await import('openai');
    // With no retries in the client, a failure reaches the gateway at once.
    const client = new OpenAI({
      apiKey: secret,
      ...(proxyUrl && { baseURL: `${proxyUrl}/v1` }),
      maxRetries: 0,
      logLevel: 'off',
    });
    const names = createWireToolNames(MAX_TOOL_NAME_LENGTH);
    const pieces = await client.chat.completions.create(buildOpenaiRequest(request, names), {
      signal: request.signal,
    });
    yield* readOpenaiStream(pieces, names);
  },
};
