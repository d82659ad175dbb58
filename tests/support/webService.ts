/*
 * Runs a small HTTP server on a free local port for one test and answers each request through a
 * function that the test gives. A request is read whole, recorded and then handed to that
 * function, and the test gets the address and the growing list of requests.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

interface ReceivedRequest {
  path: string | undefined;
  authorization: string | undefined;
  /** As text when it is not JSON. */
  body: unknown;
}

/** Stands in for a service on the web until the test ends. */
export async function startWebService(
  answer: (request: ReceivedRequest) => { status?: number; body?: unknown },
): Promise<{ url: string; requests: ReceivedRequest[] }> {
  const requests: ReceivedRequest[] = [];
  const server = createServer((request, response) => {
    void text(request).then((sent) => {
      const { authorization, 'content-type': type } = request.headers;
      const body: unknown = type === 'application/json' ? JSON.parse(sent) : sent;
      const received = { path: request.url, authorization, body };
      requests.push(received);
      const { status = 200, body: reply = {} } = answer(received);
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(reply));
    });
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free one, which is known only once the server listens:
  // address() below depends on this wait.
  await once(server, 'listening');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}
