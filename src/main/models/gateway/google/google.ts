/*
 * Sends one request through the Google GenAI SDK and passes the answer on as vendor-neutral
 * chunks, with the translating left to the builder and the reader.
 */
import type { Vendor } from '../types.ts';
import { createWireToolNames } from '../wireToolNames.ts';
import { buildGoogleRequest } from './buildGoogleRequest.ts';
import { readGoogleStream } from './readGoogleStream.ts';

const MAX_TOOL_NAME_LENGTH = 64;

export const google: Vendor = {
  imageTypes: [],

  async *call(request, { secret, proxyUrl }) {
    // Loaded with the first call: the application starts without it.
    const { GoogleGenAI } = await import('@google/genai');
    // A proxy also gets the secret as a bearer token, and its address replaces Google's own.
    const client = new GoogleGenAI({
      apiKey: secret,
      vertexai: false,
      ...(proxyUrl && {
        apiVersion: 'v1',
        httpOptions: { baseUrl: proxyUrl, headers: { Authorization: `Bearer ${secret}` } },
      }),
    });
    const names = createWireToolNames(MAX_TOOL_NAME_LENGTH);
    // The abort signal travels inside the built request, under config. The names must be the same
    // object for both steps.
    const pieces = await client.models.generateContentStream(buildGoogleRequest(request, names));
    yield* readGoogleStream(pieces, request, names);
  },
};
