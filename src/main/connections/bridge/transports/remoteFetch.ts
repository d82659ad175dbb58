import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';

/**
 * The system's fetch, with failures that say why. Its own is a TypeError, which the client library takes for
 * a browser that forbids the request: it would go on as if the server had answered.
 */
export const remoteFetch: FetchLike = async (url, init) => {
  try {
    return await fetch(url, init);
  } catch (error) {
    if (!(error instanceof TypeError)) throw error;
    const { code = '', message = '' } = (error.cause ?? {}) as { code?: string; message?: string };
    const reason = message.includes(code) ? message : `${code} ${message}`.trim();
    throw new Error(reason || error.message, { cause: error });
  }
};
