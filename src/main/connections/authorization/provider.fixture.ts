/*
 * Runs a real HTTP server for each test, which records what it receives and replies with whatever
 * the test's `answer` returns. Tests read `url` and `requests` from one shared object that is
 * refilled before each test.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { beforeEach } from 'vitest';

interface Answer {
  status?: number;
  /** Sent as it is when it is text, else as JSON. */
  body?: unknown;
}

export interface ProviderRequest {
  path: string;
  fields: Record<string, string>;
  authorization: string | undefined;
}

/** The endpoints of an OAuth provider on loopback for each test; `answer` decides what they say. */
export function useProvider() {
  const provider = {
    url: '',
    requests: [] as ProviderRequest[],
    answer: (_request: ProviderRequest): Answer => ({ status: 404 }),
  };
  beforeEach(async () => {
    // Changed in place, because tests keep the object that `useProvider` returned once.
    Object.assign(provider, { requests: [], answer: () => ({ status: 404 }) });
    const server = createServer((request, response) => {
      void (async () => {
        const received = {
          path: request.url ?? '',
          fields: Object.fromEntries(new URLSearchParams(await text(request))),
          authorization: request.headers.authorization,
        };
        provider.requests.push(received);
        // An answer without a status means 200, and one without a body sends `{}`.
        const { status = 200, body = {} } = provider.answer(received);
        response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
      })();
    });
    // Port 0 lets the system pick a free port, so the URL is known only after listening.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    provider.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    // Vitest runs a returned function as clean-up; kept-alive connections would otherwise hold the
    // server open.
    return () => {
      server.close();
      server.closeAllConnections();
    };
  });
  return provider;
}
