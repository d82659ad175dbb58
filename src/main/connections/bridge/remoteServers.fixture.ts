import { spawn } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, request, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { serverPrograms } from './bridge.fixture.ts';

export interface RemoteServer {
  url: string;
  port: number;
  stop(): Promise<void>;
}

/** The program listens on every interface; a test must not. */
const LOOPBACK_ONLY = `data:text/javascript,${encodeURIComponent(`
  import net from 'node:net';
  const { listen } = net.Server.prototype;
  net.Server.prototype.listen = function (port, ...rest) { return listen.call(this, port, '127.0.0.1', ...rest); };
`)}`;

export async function freePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  probe.close();
  await once(probe, 'close');
  return port;
}

/** A real MCP server, reached over HTTP on this computer. */
export async function startRemoteServer(
  protocol: 'streamableHttp' | 'sse',
  port?: number,
): Promise<RemoteServer> {
  const chosen = port ?? (await freePort());
  const child = spawn(process.execPath, ['--import', LOOPBACK_ONLY, serverPrograms.everything, protocol], {
    env: { ...process.env, PORT: String(chosen) },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  await new Promise<void>((resolve, reject) => {
    // Read to the end: the server would not survive a closed pipe.
    child.stderr.on('data', (chunk) => /port \d+/.test(String(chunk)) && resolve());
    child.on('exit', () => reject(new Error('The server did not start')));
  });
  return {
    url: `http://127.0.0.1:${chosen}/${protocol === 'sse' ? 'sse' : 'mcp'}`,
    port: chosen,
    async stop() {
      if (child.exitCode !== null || child.signalCode !== null) return;
      child.kill('SIGKILL');
      await once(child, 'exit');
    },
  };
}

export interface ProtectedServer extends RemoteServer {
  /** How often clients registered, owners signed in and tokens were renewed. */
  counts: { registrations: number; signIns: number; refreshes: number };
  /** Answers every renewal with this status from now on. */
  refreshStatus: number;
  lifetimeSec: number;
  /** Access tokens given out so far are worth nothing any more. */
  expireTokens(): void;
  revokeRefreshTokens(): void;
}

/** A sign-in server with registration, PKCE and renewal in front of an MCP server that has none. */
export async function startProtectedServer(behind: RemoteServer): Promise<ProtectedServer> {
  const codes = new Map<string, { challenge: string; clientId: string; redirectUri: string }>();
  const clients = new Map<string, string[]>();
  let accessTokens = new Set<string>();
  let refreshTokens = new Set<string>();

  const server = createServer((incoming, response) => {
    handle(incoming, response).catch(() => response.writeHead(500).end());
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const base = `http://127.0.0.1:${port}`;
  const self: ProtectedServer = {
    url: `${base}/mcp`,
    port,
    counts: { registrations: 0, signIns: 0, refreshes: 0 },
    refreshStatus: 200,
    lifetimeSec: 3600,
    expireTokens: () => (accessTokens = new Set()),
    revokeRefreshTokens: () => (refreshTokens = new Set()),
    async stop() {
      server.close();
      server.closeAllConnections();
      await behind.stop();
    },
  };
  return self;

  async function handle(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(incoming.url ?? '', base);
    const answer = (status: number, body: object) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
    switch (url.pathname) {
      case '/.well-known/who-signs-in':
        return void answer(200, { resource: self.url, authorization_servers: [`${base}/sign-in`] });
      case '/.well-known/oauth-authorization-server/sign-in':
        return void answer(200, {
          issuer: `${base}/sign-in`,
          authorization_endpoint: `${base}/authorize`,
          token_endpoint: `${base}/token`,
          registration_endpoint: `${base}/register`,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
          token_endpoint_auth_methods_supported: ['none'],
        });
      case '/register': {
        const client = JSON.parse(await readBody(incoming)) as { redirect_uris: string[] };
        const clientId = randomUUID();
        clients.set(clientId, client.redirect_uris);
        self.counts.registrations++;
        return void answer(201, { ...client, client_id: clientId });
      }
      case '/authorize': {
        const { client_id, redirect_uri, state, code_challenge } = Object.fromEntries(url.searchParams);
        if (!client_id || !redirect_uri || !clients.get(client_id)?.includes(redirect_uri)) {
          return void answer(400, { error: 'invalid_request' });
        }
        const code = randomUUID();
        codes.set(code, { challenge: code_challenge ?? '', clientId: client_id, redirectUri: redirect_uri });
        self.counts.signIns++;
        const back = new URL(redirect_uri);
        back.search = new URLSearchParams({ code, state: state ?? '' }).toString();
        return void response.writeHead(302, { Location: back.href }).end();
      }
      case '/token':
        return exchange(new URLSearchParams(await readBody(incoming)), answer);
      case '/mcp': {
        const token = /^Bearer (.+)$/.exec(incoming.headers.authorization ?? '')?.[1];
        if (token && accessTokens.has(token)) return forward(incoming, response);
        const metadata = `Bearer resource_metadata="${base}/.well-known/who-signs-in"`;
        return void response.writeHead(401, { 'WWW-Authenticate': metadata }).end();
      }
      default:
        return void answer(404, {});
    }
  }

  function exchange(form: URLSearchParams, answer: (status: number, body: object) => unknown): void {
    if (form.get('grant_type') === 'refresh_token') {
      if (self.refreshStatus !== 200) return void answer(self.refreshStatus, {});
      if (!refreshTokens.delete(form.get('refresh_token') ?? '')) {
        return void answer(400, { error: 'invalid_grant' });
      }
      self.counts.refreshes++;
    } else {
      const granted = codes.get(form.get('code') ?? '');
      const challenge = createHash('sha256')
        .update(form.get('code_verifier') ?? '')
        .digest('base64url');
      const isValid =
        granted?.challenge === challenge &&
        granted.clientId === form.get('client_id') &&
        granted.redirectUri === form.get('redirect_uri');
      if (!isValid) return void answer(400, { error: 'invalid_grant' });
    }
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID() };
    accessTokens.add(tokens.access_token);
    refreshTokens.add(tokens.refresh_token);
    answer(200, { ...tokens, token_type: 'Bearer', expires_in: self.lifetimeSec });
  }

  function forward(incoming: IncomingMessage, response: ServerResponse): void {
    const { method, headers } = incoming;
    const onward = request(
      { host: '127.0.0.1', port: behind.port, path: '/mcp', method, headers },
      (reply) => {
        response.writeHead(reply.statusCode ?? 502, reply.headers);
        reply.pipe(response);
      },
    );
    onward.on('error', () => response.destroy());
    response.on('close', () => onward.destroy());
    incoming.pipe(onward);
  }
}

async function readBody(incoming: IncomingMessage): Promise<string> {
  let body = '';
  for await (const chunk of incoming) body += String(chunk);
  return body;
}
