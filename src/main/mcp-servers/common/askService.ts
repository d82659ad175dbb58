import { parseJson } from '#shared/parseJson.ts';

export interface ServiceAnswer {
  status: number;
  text: string;
  /** Undefined when the text is no JSON. */
  json: unknown;
}

/** No answer came. It says no more than that, since the cause may quote an address or a header with a key in it. */
export class NoAnswerError extends Error {
  readonly isTimeout: boolean;
  constructor(cause: unknown) {
    const isTimeout = cause instanceof Error && cause.name === 'TimeoutError';
    super(isTimeout ? 'did not answer in time' : 'could not be reached', { cause });
    this.isTimeout = isTimeout;
  }
}

/** One request to a public service, whatever status it answers with. */
export async function askService(
  url: string,
  { signal, timeoutMs, ...request }: RequestInit & { signal: AbortSignal; timeoutMs: number },
): Promise<ServiceAnswer> {
  try {
    const response = await fetch(url, {
      ...request,
      // A key would follow a redirect.
      redirect: 'manual',
      signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
    });
    const text = await response.text();
    return { status: response.status, text, json: parseJson(text) };
  } catch (cause) {
    throw new NoAnswerError(cause);
  }
}
