/*
 * Starts a real MCP server in a child process and, where a test needs a sign-in, puts a small
 * OAuth server in front of it. A client without a fitting token is refused at `/mcp` and pointed
 * to the metadata, from which it finds its way through registration, authorization and the token
 * exchange. Requests that fit are passed on to the server behind. Codes, clients and tokens live
 * in maps that belong to one started server. Tests steer it by changing the fields of the returned
 * object, which are read anew at each request.
 */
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

/** The program listens on every interface; a test must not. Says on which port it does. */
export const LOOPBACK_ONLY = `data:text/javascript,${encodeURIComponent(`
  import dns from 'node:dns';
  import net from 'node:net';
  const { listen } = net.Server.prototype;
  const { lookup } = dns;
  net.Server.prototype.listen = function (port, ...rest) {
    // Without a host the port is known at once, and programs count on that.
    dns.lookup = (address, options, found) => found(null, [{ address, family: 4 }]);
    this.once('listening', () => process.stderr.write('bound to ' + this.address().port + '\\n'));
    try { return listen.call(this, port, '127.0.0.1', ...rest); } finally { dns.lookup = lookup; }
  };
`)}`;

/** A real MCP server, reached over HTTP on this computer. */
export async function startRemoteServer(
  protocol: 'streamableHttp' | 'sse',
  port?: number,
): Promise<RemoteServer> {
  // The import is run before the program, so `listen` is already replaced when the server calls
  // it. Port 0 lets the system choose a free one; a test that restarts a server passes the old
  // port.
  const child = spawn(process.execPath, ['--import', LOOPBACK_ONLY, serverPrograms.everything, protocol], {
    env: { ...process.env, PORT: String(port ?? 0) },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  const bound = await new Promise<number>((resolve, reject) => {
    // Read to the end: the server would not survive a closed pipe.
    child.stderr.on('data', (chunk) => {
      // From `bound to 40123` this takes 40123. Whatever else the program writes finds no match
      // and is dropped.
      const [, found] = /bound to (\d+)/.exec(String(chunk)) ?? [];
      if (found) resolve(Number(found));
    });
    // Once the port is known the promise is settled, so the exit at the end of a test changes
    // nothing here.
    child.on('exit', () => reject(new Error('The server did not start')));
  });
  return {
    url: `http://127.0.0.1:${bound}/${protocol === 'sse' ? 'sse' : 'mcp'}`,
    port: bound,
    async stop() {
      // The exit of a process that has already ended is not announced again, and waiting for it
      // would never finish. This also lets a test stop a server that the clean-up stops once more.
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
  /**
   * Clients are told this as `expires_in`. The server itself does not watch the clock: tokens hold
   * until `expireTokens`.
   */
  lifetimeSec: number;
  /** The scope that a request needs, by its method; null lets it pass without a sign-in. */
  needs(method: string): string | null;
  /** Refuses this method whatever token comes with it, until the owner signs in again. */
  refuses: string | null;
  /** Lets in only this client, which its owner has registered by hand. */
  onlyClient: { clientId: string; clientSecret: string; redirectUri: string } | null;
  /** Access tokens given out so far are worth nothing any more. */
  expireTokens(): void;
  /**
   * Renewals fail from now on with `invalid_grant`, while access tokens already given out go on
   * working.
   */
  revokeRefreshTokens(): void;
}

/** A sign-in server with registration, PKCE and renewal in front of an MCP server that has none. */
export async function startProtectedServer(behind: RemoteServer): Promise<ProtectedServer> {
  const codes = new Map<
    string,
    { challenge: string; clientId: string; redirectUri: string; scope: string }
  >();
  // The redirect addresses that each client may use, by client id.
  const clients = new Map<string, string[]>();
  // Each with its scope.
  const accessTokens = new Map<string, string>();
  // A renewal hands the scope on to the new pair, so it is never widened without a sign-in.
  const refreshTokens = new Map<string, string>();

  const server = createServer((incoming, response) => {
    // A request that cannot be handled, such as one with broken JSON, gets an answer instead of
    // leaving the client to wait.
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
    // An empty scope asks for a valid token of any scope, which is not the same as null.
    needs: () => '',
    refuses: null,
    onlyClient: null,
    expireTokens: () => accessTokens.clear(),
    revokeRefreshTokens: () => refreshTokens.clear(),
    async stop() {
      server.close();
      // `close` takes no new connections but lets running answers go on, and an event stream could
      // stay open for as long as its client likes.
      server.closeAllConnections();
      await behind.stop();
    },
  };
  // The functions below are hoisted and work after this return. They share this very object, so a
  // field that a test sets counts from the next request on.
  return self;

  async function handle(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(incoming.url ?? '', base);
    const answer = (status: number, body: object) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
    switch (url.pathname) {
      // This is not the usual place for such metadata. A client gets here only by following the
      // address in the refusal from `/mcp`.
      case '/.well-known/who-signs-in':
        return void answer(200, { resource: self.url, authorization_servers: [`${base}/sign-in`] });
      // The issuer has a path of its own, `/sign-in`, and the standard puts the well-known part
      // between host and path.
      case '/.well-known/oauth-authorization-server/sign-in':
        return void answer(200, {
          issuer: `${base}/sign-in`,
          authorization_endpoint: `${base}/authorize`,
          token_endpoint: `${base}/token`,
          registration_endpoint: `${base}/register`,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
          token_endpoint_auth_methods_supported: [self.onlyClient ? 'client_secret_post' : 'none'],
        });
      case '/register': {
        if (self.onlyClient) return void answer(403, { error: 'access_denied' });
        const client = JSON.parse(await readBody(incoming)) as { redirect_uris: string[] };
        const clientId = randomUUID();
        clients.set(clientId, client.redirect_uris);
        self.counts.registrations++;
        return void answer(201, { ...client, client_id: clientId });
      }
      // There is no page to click through: a valid request counts as the owner's consent and is
      // sent back with a code at once.
      case '/authorize': {
        const {
          client_id,
          redirect_uri,
          state,
          code_challenge,
          scope = '',
        } = Object.fromEntries(url.searchParams);
        const { onlyClient } = self;
        // The field may be set long after the start, so the client is entered here, just before it
        // is looked up.
        if (onlyClient) clients.set(onlyClient.clientId, [onlyClient.redirectUri]);
        // An unknown client or address gets a plain error and no redirect, since the address
        // cannot be relied on.
        if (!client_id || !redirect_uri || !clients.get(client_id)?.includes(redirect_uri)) {
          return void answer(400, { error: 'invalid_request' });
        }
        const code = randomUUID();
        codes.set(code, {
          challenge: code_challenge ?? '',
          clientId: client_id,
          redirectUri: redirect_uri,
          scope,
        });
        self.refuses = null;
        self.counts.signIns++;
        const back = new URL(redirect_uri);
        back.search = new URLSearchParams({ code, state: state ?? '' }).toString();
        return void response.writeHead(302, { Location: back.href }).end();
      }
      case '/token':
        return exchange(new URLSearchParams(await readBody(incoming)), answer);
      case '/mcp': {
        const token = /^Bearer (.+)$/.exec(incoming.headers.authorization ?? '')?.[1];
        const body = await readBody(incoming);
        // A GET that opens an event stream has no body, so its method is the empty string, and
        // `needs` is asked about that too.
        const { method = '' } = JSON.parse(body || '{}') as { method?: string };
        const needed = self.needs(method);
        // An unknown token gives undefined. One without a scope gives `['']`, which still counts
        // as signed in. A refused method is treated as if its token were unknown, so renewing does
        // not help.
        const granted = self.refuses === method ? undefined : accessTokens.get(token ?? '')?.split(' ');
        if (needed === null || (granted && (!needed || granted.includes(needed))))
          return forward(incoming, body, response);
        // If `write` is needed, a token with `read` gets 403 and `insufficient_scope`, and a
        // request without a valid token gets 401. Both name the scope to ask for.
        const challenge = [
          `Bearer resource_metadata="${base}/.well-known/who-signs-in"`,
          ...(needed ? [`scope="${needed}"`] : []),
          ...(granted ? ['error="insufficient_scope"'] : []),
        ];
        return void response
          .writeHead(granted ? 403 : 401, { 'WWW-Authenticate': challenge.join(', ') })
          .end();
      }
      default:
        return void answer(404, {});
    }
  }

  function exchange(form: URLSearchParams, answer: (status: number, body: object) => unknown): void {
    if (self.onlyClient && form.get('client_secret') !== self.onlyClient.clientSecret) {
      return void answer(401, { error: 'invalid_client' });
    }
    // Looked up before the refresh token is deleted below; afterwards its scope would be lost.
    const scope =
      refreshTokens.get(form.get('refresh_token') ?? '') ?? codes.get(form.get('code') ?? '')?.scope ?? '';
    if (form.get('grant_type') === 'refresh_token') {
      // This comes before the token is used up, so after a passing failure such as 503 the same
      // refresh token still works.
      if (self.refreshStatus !== 200) return void answer(self.refreshStatus, {});
      // Deleting also tells whether the token was known. Each one therefore renews once and is
      // replaced by a new one.
      if (!refreshTokens.delete(form.get('refresh_token') ?? '')) {
        return void answer(400, { error: 'invalid_grant' });
      }
      self.counts.refreshes++;
    } else {
      const granted = codes.get(form.get('code') ?? '');
      // PKCE: the hash of the verifier must equal the challenge sent with the authorization, which
      // ties the code to the client that began the sign-in.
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
    accessTokens.set(tokens.access_token, scope);
    refreshTokens.set(tokens.refresh_token, scope);
    answer(200, { ...tokens, token_type: 'Bearer', expires_in: self.lifetimeSec });
  }

  function forward(incoming: IncomingMessage, body: string, response: ServerResponse): void {
    const { method, headers } = incoming;
    const onward = request(
      { host: '127.0.0.1', port: behind.port, path: '/mcp', method, headers },
      (reply) => {
        response.writeHead(reply.statusCode ?? 502, reply.headers);
        reply.pipe(response);
      },
    );
    onward.on('error', () => response.destroy());
    // A client that hangs up also ends the request behind, which may be a stream without an end.
    response.on('close', () => onward.destroy());
    // The body was already read to learn its method, so it is sent from the string and not piped.
    // The headers go along unchanged.
    onward.end(body);
  }
}

export async function readBody(incoming: IncomingMessage): Promise<string> {
  let body = '';
  for await (const chunk of incoming) body += String(chunk);
  return body;
}
