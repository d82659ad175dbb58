/*
 * Runs a small HTTP server on the loopback address that passes refresh requests on to the account
 * service. The first call of ensureQuickbooksTokenBroker starts it, and later calls share the same
 * promise of address and token through the variable running, until a stop or a server error clears
 * it. A request is checked for method and path, then token, then body, and goes to callTokenProxy
 * last; the service's status and text are returned as they came.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createLogger } from '#main/log/index.ts';
import { callTokenProxy } from './tokenProxy.ts';

const log = createLogger('quickbooks-broker');

const PATH = '/qbo/refresh';
const TOKEN_HEADER = 'x-tavrin-broker-token';
const MAX_BODY_BYTES = 16 * 1024;

interface Broker {
  url: string;
  token: string;
}

/**
 * Set in the same step that starts the server, before it listens, so that callers who arrive
 * meanwhile share one broker.
 */
let running: { server: Server; handle: Promise<Broker> } | undefined;

/**
 * Lets the QuickBooks server renew its tokens without the client's secret and without the owner's account
 * token. Started when it is first needed; only this computer reaches it, and only who knows its token.
 */
export const quickbooksBroker = {
  ensureQuickbooksTokenBroker(): Promise<Broker> {
    running ??= startBroker();
    return running.handle;
  },
};

export async function stopQuickbooksTokenBroker(): Promise<void> {
  const server = running?.server;
  // Cleared before the waiting, so that a call during the shutdown starts a new broker and does
  // not get the closing one.
  running = undefined;
  if (!server) return;
  const closed = new Promise((resolve) => {
    server.close(resolve);
  });
  // Closing the server alone would wait for open connections to end, so they are cut here.
  server.closeAllConnections();
  await closed;
}

function startBroker() {
  const token = randomBytes(32).toString('hex');
  const server = createServer((request, response) => {
    void handleRequest(request, token).then(({ status, body, isLast = false }) => {
      response.writeHead(status, {
        'Content-Type': 'application/json',
        ...(isLast && { Connection: 'close' }),
      });
      response.end(typeof body === 'string' ? body : JSON.stringify(body));
    });
  });
  const handle = new Promise<Broker>((resolve, reject) => {
    server.once('error', (error) => {
      running = undefined;
      reject(error);
    });
    // Port 0 lets the system choose a free port, which is known once the server listens.
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as AddressInfo;
      log.info({ port }, 'QuickBooks token broker listening');
      resolve({ url: `http://127.0.0.1:${port}${PATH}`, token });
    });
  });
  return { server, handle };
}

interface Answer {
  status: number;
  /** Text is sent as it is. */
  body: string | { error: string };
  /** What follows on the connection cannot be read. */
  isLast?: boolean;
}

const refuse = (status: number, error: string): Answer => ({ status, body: { error } });

async function handleRequest(request: IncomingMessage, token: string): Promise<Answer> {
  try {
    if (request.method !== 'POST' || request.url?.split('?')[0] !== PATH) return refuse(404, 'not found');
    if (!isSameToken(request.headers[TOKEN_HEADER], token)) return refuse(403, 'forbidden');
    const body = await readBody(request).catch(() => undefined);
    // A body that is too long, cut off or not JSON ends up here. One over the limit is left partly
    // unread, so the connection closes after the answer.
    if (body === undefined) return { ...refuse(400, 'invalid json'), isLast: true };
    const refreshToken =
      typeof body === 'object' && body !== null && 'refresh_token' in body ? body.refresh_token : undefined;
    if (typeof refreshToken !== 'string' || !refreshToken) return refuse(400, 'refresh_token required');

    // The provider is set here and not taken from the request, so the broker's token serves for no
    // other provider.
    const answer = await callTokenProxy('/refresh', { provider: 'quickbooks', refresh_token: refreshToken });
    if (!answer) return refuse(401, 'not signed in to Tavrin');
    return { status: answer.status, body: await answer.text() };
  } catch (err) {
    log.warn({ err }, 'QuickBooks token broker request failed');
    return refuse(502, 'broker error');
  }
}

/**
 * timingSafeEqual throws on buffers of different length, so the lengths are compared first.
 */
function isSameToken(received: string | string[] | undefined, token: string): boolean {
  return (
    typeof received === 'string' &&
    received.length === token.length &&
    timingSafeEqual(Buffer.from(received), Buffer.from(token))
  );
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    // Counted before the chunk is kept: 16,384 bytes pass, one more throws.
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Error('body too large');
    chunks.push(chunk);
  }
  return JSON.parse(Buffer.concat(chunks).toString('utf8'));
}
