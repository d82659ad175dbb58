import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import { renderCallbackPage } from './callbackPage.ts';

export const OAUTH_TIMEOUT_MS = 120_000;
const RECLAIM_WAIT_MS = 1500;

const log = createLogger('oauth-callback');

export interface OAuthCallback {
  code: string;
  state: string;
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

export interface CallbackOptions {
  /** The `state` of the request whose answer is waited for; null while none was made. */
  expectedState: () => string | null;
  timeoutMs?: number;
  /** 0 takes a free one. */
  port?: number;
}

/** The provider answered the request with an error, as it does when the owner says no. */
export class AuthorizationRefusedError extends Error {
  override readonly name = 'AuthorizationRefusedError';
}

const STATE_MISMATCH = 'OAuth state mismatch: the sign-in response did not come from this request';

/** Servers on a port that a provider has registered; those on a free port are not kept here. */
const activeCallbackServers = new Map<number, Server>();

/** Receives the one redirect of an authorization, on the loopback interface only. */
export async function createCallbackServer({
  expectedState,
  timeoutMs = OAUTH_TIMEOUT_MS,
  port: requestedPort = 0,
}: CallbackOptions): Promise<CallbackServer> {
  if (requestedPort !== 0) await releasePort(requestedPort);

  const outcome = Promise.withResolvers<OAuthCallback>();
  // Whoever started the flow may have given up before it asks for the outcome.
  outcome.promise.catch(() => {});

  let answered = false;
  const server = createServer((request, response) => {
    // Split by hand: whatever text arrives as the address, reading it must not fail.
    const values = new URLSearchParams(/\?(.*)/s.exec(request.url ?? '')?.[1]);
    const code = values.get('code');
    const error = values.get('error');
    const state = values.get('state');
    // Any page and any program can reach this port. Only the provider knows the state.
    if (state === null || state !== expectedState()) {
      const isAnswer = code !== null || error !== null;
      response.writeHead(isAnswer ? 400 : 404, {
        'Content-Type': 'text/html; charset=utf-8',
        Connection: 'close',
      });
      response.end(isAnswer ? renderCallbackPage('error', `${STATE_MISMATCH}.`) : undefined);
      return;
    }

    answered = true;
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    response.on('close', () => server.closeAllConnections());
    response.end(error || !code ? renderCallbackPage('error', error) : renderCallbackPage('success'));
    server.close();
    clearTimeout(timer);

    if (error) outcome.reject(new AuthorizationRefusedError(`OAuth error: ${error}`));
    else if (!code) outcome.reject(new Error('No authorization code received'));
    else outcome.resolve({ code, state, realmId: values.get('realmId') });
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

/** The owner-facing failure of a callback server that could not start; the system's error is its cause. */
export function mapCallbackBindError(error: unknown, requestedPort: number): Error {
  const portText = requestedPort === 0 ? 'a local callback port' : `port ${requestedPort}`;
  return new Error(describe(error, portText), { cause: error });
}

function describe(error: unknown, portText: string): string {
  switch (systemCode(error)) {
    case 'EADDRINUSE':
      return `OAuth callback server could not start on ${portText} because it is already in use. Close the app using that port and try again.`;
    case 'EACCES':
      return `OAuth callback server could not bind to ${portText} due to local permission restrictions. Check firewall/security settings and try again.`;
    case 'EADDRNOTAVAIL':
      return `OAuth callback server could not bind to ${portText} because localhost is unavailable. Check local network settings and try again.`;
    default: {
      const message = error instanceof Error ? error.message : '';
      return `OAuth callback server failed to start on ${portText}${message ? `: ${message}` : '.'}`;
    }
  }
}

function systemCode(error: unknown): unknown {
  return error instanceof Error && 'code' in error ? error.code : undefined;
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
