/*
 * Runs a real HTTP server on loopback for each test and points TAVRIN_AUTH_URL at it, so the
 * account code goes through its normal network path. A request is first recorded in `requests`,
 * then handed to `answer`, whose result becomes the response. Tests keep one `service` object
 * throughout; its address and request list are renewed before each test.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, vi } from 'vitest';

interface Answer {
  status?: number;
  /** Sent as it is when it is text, else as JSON. */
  body?: unknown;
}

export interface ServiceRequest {
  path: string;
  body: unknown;
  authorization: string | undefined;
}

/** An account service on loopback for each test; `answer` decides what it says. */
export function useAccountService() {
  const service = {
    url: '',
    requests: [] as ServiceRequest[],
    // A replacement set by one test stays in place for the next, as the setup below does not
    // restore this default.
    answer: (_request: ServiceRequest): Answer | Promise<Answer> => ({ status: 404 }),
  };

  beforeEach(async () => {
    service.requests = [];
    const server = createServer((request, response) => {
      void (async () => {
        const received = {
          path: request.url ?? '',
          body: request.method === 'GET' ? undefined : await json(request),
          authorization: request.headers.authorization,
        };
        // Recorded before `answer` runs, so a test can change the session there while the request
        // is still open.
        service.requests.push(received);
        const { status = 200, body = {} } = await service.answer(received);
        response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
      })();
    });
    // Port 0 lets the system choose a free port, which can be read only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    service.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    // The trailing slash checks that the settings strip it: otherwise paths would arrive as
    // `//auth/refresh`.
    vi.stubEnv('TAVRIN_AUTH_URL', `${service.url}/`);

    return () => {
      server.close();
      // `close` alone would leave connections with a request still in progress open.
      server.closeAllConnections();
    };
  });
  afterEach(() => {
    vi.unstubAllEnvs();
  });
  return service;
}

export const USER = {
  id: 'u1',
  email: 'ann@shop.example',
  name: 'Ann',
  emailVerified: true,
  avatarUrl: null,
};

/** An access token that expires so many seconds from now. */
export function tokenExpiringIn(seconds: number, mark = ''): string {
  // `exp` is in whole seconds, as in a JWT. `mark` tells apart tokens that expire in the same
  // second.
  const payload = { exp: Math.floor(Date.now() / 1000) + seconds, mark };
  return `head.${Buffer.from(JSON.stringify(payload)).toString('base64url')}.signature`;
}
