const REQUEST_TIMEOUT_MS = 30_000;

export interface FormOptions {
  headers?: Record<string, string>;
  timeoutMs?: number;
}

/** One request to an OAuth endpoint. */
export function postForm(
  url: string,
  fields: Record<string, string>,
  { headers, timeoutMs = REQUEST_TIMEOUT_MS }: FormOptions = {},
): Promise<Response> {
  return fetch(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/x-www-form-urlencoded',
      Accept: 'application/json',
      ...headers,
    },
    body: new URLSearchParams(fields).toString(),
    signal: AbortSignal.timeout(timeoutMs),
  });
}
