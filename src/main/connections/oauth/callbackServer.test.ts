/*
 * Exercises the callback server over real loopback sockets: the accepted answer, refused strays,
 * the time-out, cancelling, the takeover of a fixed port and the wording of bind failures. `start`
 * creates servers that expect the state `s` and records them in `open`, which is emptied after
 * each test so that no port or timer outlives it.
 */
import { createServer, request } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { createCallbackServer, type CallbackServer, mapCallbackBindError } from './callbackServer.ts';

const open: { close(): void }[] = [];

afterEach(() => {
  vi.useRealTimers();
  // `splice(0)` empties the list as it returns it. A server that has already answered or timed out
  // can be closed again without effect.
  for (const server of open.splice(0)) server.close();
});

async function start(options?: { timeoutMs?: number; port?: number }): Promise<CallbackServer> {
  const server = await createCallbackServer({ expectedState: () => 's', ...options });
  open.push(server);
  return server;
}

const address = (server: CallbackServer, path: string) => `http://127.0.0.1:${server.port}${path}`;

async function freePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => probe.once('listening', resolve));
  const { port } = probe.address() as AddressInfo;
  // The port must be released before it is handed out, or the server under test could not bind to
  // it.
  await new Promise((resolve) => probe.close(resolve));
  return port;
}

test('the redirect hands over its code whatever its path, and the server answers once', async () => {
  const server = await start();
  expect(server.redirectUri).toBe(`http://localhost:${server.port}`);

  // Browsers ask for an icon unprompted. Without a state, code or error it gets a 404 and does not
  // use up the wait.
  const icon = await fetch(address(server, '/favicon.ico'));
  expect(icon.status).toBe(404);

  const page = await fetch(address(server, '/some/path?code=c%201&state=s&realmId=42'));
  expect(page.status).toBe(200);
  expect(page.headers.get('content-type')).toBe('text/html; charset=utf-8');
  expect(await page.text()).toContain('You&rsquo;re all set');
  // The outcome was settled before anyone asked for it; the promise keeps it. `c%201` arrives
  // decoded.
  await expect(server.waitForCallback()).resolves.toEqual({ code: 'c 1', state: 's', realmId: '42' });

  await expect(fetch(address(server, '/?code=other'))).rejects.toThrow('fetch failed');
});

// The state matches in each row, so each counts as the answer and ends the wait. In the first row
// the error wins although a code came too. In the second the page shows the escaped text, while
// the error keeps the raw one.
test.each([
  {
    query: '?state=s&error=access_denied&code=c',
    shown: 'access_denied Close this tab and try connecting again from Tavrin.',
    failure: 'OAuth error: access_denied',
  },
  {
    query: `?state=s&error=${encodeURIComponent('<script>alert("x")</script>')}`,
    shown: '&lt;script&gt;alert(&quot;x&quot;)&lt;/script&gt; Close this tab',
    failure: 'OAuth error: <script>alert("x")</script>',
  },
  {
    query: '?state=s',
    shown: 'Something went wrong during authorization. Close this tab',
    failure: 'No authorization code received',
  },
])('$query shows the error page and fails the wait', async ({ query, shown, failure }) => {
  const server = await start();
  const page = await fetch(address(server, `/${query}`));
  const html = await page.text();
  expect(html).toContain('<title>Tavrin &middot; Authorization failed</title>');
  expect(html).toContain(shown);
  await expect(server.waitForCallback()).rejects.toThrow(failure);
});

test('stray requests are refused, and the wait goes on', async () => {
  const server = await start();
  // None carries the state `s`. `//` is there because a URL parser would throw on it, and `state=`
  // because an empty state is not a missing one.
  const strays = ['//', '/', '/?error=access_denied', '/?code=x', '/?code=x&state=', '/?error=x&state=guess'];
  for (const [index, path] of strays.entries()) {
    const status = await new Promise((resolve) => {
      const method = index % 2 ? 'GET' : 'POST';
      request({ host: '127.0.0.1', port: server.port, path, method }, (response) => {
        // Without `resume` the body stays unread and `end` never fires.
        response.resume().on('end', () => resolve(response.statusCode));
      }).end();
    });
    expect(status).toBeGreaterThanOrEqual(400);
  }
  await fetch(address(server, '/?code=real&state=s'));
  await expect(server.waitForCallback()).resolves.toMatchObject({ code: 'real' });
});

test('the time-out ends the wait and frees the port', async () => {
  const server = await start({ timeoutMs: 20 });
  await expect(server.waitForCallback()).rejects.toThrow('OAuth authorization timed out after 2 minutes');
  // The server is stopped before the wait is rejected, so the port already refuses connections
  // here.
  await expect(fetch(address(server, '/?code=late'))).rejects.toThrow('fetch failed');
});

test('closing ends a wait that nothing answered', async () => {
  const server = await start();
  const wait = server.waitForCallback();
  server.close();
  await expect(wait).rejects.toThrow('OAuth authorization was cancelled');
});

test('a new flow takes a fixed port over from an abandoned one, even when a browser holds a connection', async () => {
  // Only a port asked for by number is remembered for a takeover; with port 0 the second server
  // would simply get another one.
  const port = await freePort();
  const abandoned = await start({ port });
  // A connection that sends no request, like the spare ones browsers keep open. The empty error
  // handler is needed because a reset by the server would otherwise be thrown as an uncaught
  // error.
  const spare = connect(port, '127.0.0.1').resume();
  spare.on('error', () => {});
  await new Promise((resolve) => spare.once('connect', resolve));
  await fetch(address(abandoned, '/favicon.ico'));

  // `abandoned` is never closed by the test: starting on the same port stops it and waits for its
  // end before binding.
  const next = await start({ port });
  // Polled, because the client's socket learns of the closing only some time later.
  await expect.poll(() => spare.destroyed).toBe(true);
  await fetch(address(next, '/?code=new&state=s'));
  await expect(next.waitForCallback()).resolves.toMatchObject({ code: 'new' });
});

test('a port held by another program is named', async () => {
  // A plain server is unknown to the callback servers' own register, so nothing is reclaimed and
  // the bind fails with `EADDRINUSE`.
  const other = createServer().listen(0, '127.0.0.1');
  open.push(other);
  await new Promise((resolve) => other.once('listening', resolve));
  const { port } = other.address() as AddressInfo;
  await expect(createCallbackServer({ expectedState: () => 's', port })).rejects.toThrow(
    `OAuth callback server could not start on port ${port} because it is already in use. Close the app using that port and try again.`,
  );
});

const systemError = (code: string, message = code) => Object.assign(new Error(message), { code });

// The unlisted code shows its own message after the colon; the last row has no error to quote and
// ends after the port.
test.each([
  { error: systemError('EACCES'), port: 80, message: 'could not bind to port 80 due to local permission' },
  {
    error: systemError('EADDRNOTAVAIL'),
    port: 0,
    message: 'could not bind to a local callback port because localhost is unavailable',
  },
  {
    error: systemError('EMFILE', 'too many files'),
    port: 0,
    message: 'a local callback port: too many files',
  },
  { error: undefined, port: 7, message: 'OAuth callback server failed to start on port 7.' },
])('$message', ({ error, port, message }) => {
  expect(mapCallbackBindError(error, port).message).toContain(message);
});
