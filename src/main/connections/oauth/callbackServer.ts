import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import { mapCallbackBindError } from './callbackBindError.ts';
import { renderCallbackPage } from './callbackPage.ts';

export const OAUTH_TIMEOUT_MS = 120_000;
const RECLAIM_WAIT_MS = 1500;

const log = createLogger('oauth-callback');

export interface OAuthCallback {
  code: string;
  state: string | null;
  /** The company that the owner chose; only some providers send one. */
  realmId: string | null;
}

export interface CallbackServer {
  /** `http://localhost:<port>`, without a path. */
  readonly redirectUri: string;
  readonly port: number;
  waitForCallback(): Promise<OAuthCallback>;
  /** Ends the wait too, when nothing has arrived yet. */
  close(): void;
}

/** Servers on a port that a provider has registered; those on a free port are not kept here. */
const activeCallbackServers = new Map<number, Server>();

/** Receives the one redirect of an authorization, on the loopback interface only. Port 0 takes a free one. */
export async function createCallbackServer({
  timeoutMs = OAUTH_TIMEOUT_MS,
  port: requestedPort = 0,
}: { timeoutMs?: number; port?: number } = {}): Promise<CallbackServer> {
  if (requestedPort !== 0) await releasePort(requestedPort);

  const outcome = Promise.withResolvers<OAuthCallback>();
  // Whoever started the flow may have given up before it asks for the outcome.
  outcome.promise.catch(() => {});

  let answered = false;
  const server = createServer((request, response) => {
    // Split by hand: whatever text arrives as the address, reading it must not fail.
    const [path, query] = (request.url ?? '').split('?', 2);
    const values = new URLSearchParams(query);
    const code = values.get('code');
    const error = values.get('error');
    // Browsers ask for the icon on their own, at times before the redirect itself.
    if (path === '/favicon.ico' && !code && !error) {
      response.writeHead(404, { Connection: 'close' }).end();
      return;
    }

    answered = true;
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    response.on('close', () => server.closeAllConnections());
    response.end(error || !code ? renderCallbackPage('error', error) : renderCallbackPage('success'));
    server.close();
    clearTimeout(timer);

    if (error) outcome.reject(new Error(`OAuth error: ${error}`));
    else if (!code) outcome.reject(new Error('No authorization code received'));
    else outcome.resolve({ code, state: values.get('state'), realmId: values.get('realmId') });
  });
  server.on('close', () => {
    if (activeCallbackServers.get(requestedPort) === server) activeCallbackServers.delete(requestedPort);
  });

  const timer = setTimeout(() => {
    stop(server);
    outcome.reject(new Error('OAuth authorization timed out after 2 minutes'));
  }, timeoutMs);

  try {
    await listen(server, requestedPort);
  } catch (error) {
    clearTimeout(timer);
    throw mapCallbackBindError(error, requestedPort);
  }
  const { port } = server.address() as AddressInfo;
  if (requestedPort !== 0) activeCallbackServers.set(requestedPort, server);
  log.info({ port }, 'OAuth callback server listening');

  return {
    redirectUri: `http://localhost:${port}`,
    port,
    waitForCallback: () => outcome.promise,
    close() {
      // Once answered it closes by itself, after the page has reached the browser.
      if (answered) return;
      clearTimeout(timer);
      stop(server);
      outcome.reject(new Error('OAuth authorization was cancelled'));
    },
  };
}

/** Closes an abandoned callback server that still holds a fixed port. Its flow ends by its own time-out. */
export async function releasePort(port: number): Promise<void> {
  const server = activeCallbackServers.get(port);
  if (!server) return;
  activeCallbackServers.delete(port);
  log.info({ port }, 'Reclaiming callback port from an abandoned OAuth flow');
  const closed = new Promise<void>((resolve) => {
    server.once('close', resolve);
  });
  stop(server);
  await Promise.race([closed, delay(RECLAIM_WAIT_MS, undefined, { ref: false })]);
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      server.on('error', (error) => log.warn({ err: error }, 'OAuth callback server failed'));
      resolve();
    });
  });
}

/** Browsers keep spare connections open; the port is free only when those are gone too. */
function stop(server: Server): void {
  server.close();
  server.closeAllConnections();
}
