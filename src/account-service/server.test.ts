/*
 * Exercises the account service over real HTTP, with a real store in a temporary folder and a
 * clock that the tests move by hand. Each test gets a fresh folder, store and server; `stop` and
 * `start` can also be called within a test to imitate a restart on the same file. The helpers play
 * the two callers: `call` is the application, which knows the secret, and `submit` is the owner's
 * browser, which knows only the address of the page.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAccountServer } from './server.ts';
import { openAccountStore, type AccountStore } from './store.ts';

const secret = 'application-secret';
const minute = 60_000;
/**
 * Shared by all tests and by both store and server, so its calls are cleared before each test;
 * otherwise a check for exactly one report would count earlier ones.
 */
const report = vi.fn<(problem: unknown) => void>();

/**
 * Store and server read this variable through a function, so adding to it takes effect at once,
 * without waiting or fake timers.
 */
let now: number;
let dir: string;
let store: AccountStore;
let server: Server;
let origin: string;

beforeEach(async () => {
  report.mockClear();
  // A whole second, because the expiry in an access token is compared in seconds below.
  now = Date.UTC(2026, 9, 14, 9);
  dir = mkdtempSync(join(tmpdir(), 'accounts-'));
  await start();
});

afterEach(() => {
  // The store has to let go of its file first, since some systems refuse to remove a file that is
  // open.
  stop();
  rmSync(dir, { recursive: true });
});

async function start() {
  store = openAccountStore({ file: join(dir, 'accounts.db'), report, now: () => now });
  server = createAccountServer({
    store,
    secret,
    documentsSecret: 'documents-secret',
    report,
    now: () => now,
  });
  // Port 0 lets the system pick a free one, so `origin` can be set only after listening has begun,
  // and it may change with every restart.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

function stop() {
  server.close();
  // Connections that `fetch` keeps alive would otherwise hold the closed server open. The store
  // goes last because requests use it.
  server.closeAllConnections();
  store.close();
}

interface Answer {
  status: number;
  body: Record<string, unknown>;
}

/**
 * A body makes this a POST, even an empty object, which is sent as `{}`. Without one it is a GET
 * with no content type.
 */
async function call(path: string, body?: object, headers: Record<string, string> = {}): Promise<Answer> {
  const response = await fetch(`${origin}/${secret}${path}`, {
    ...(body && { method: 'POST', body: JSON.stringify(body) }),
    headers: { ...(body && { 'Content-Type': 'application/json' }), ...headers },
  });
  return { status: response.status, body: (await response.json()) as Record<string, unknown> };
}

async function startLogin() {
  const { body } = await call('/auth/oauth/github/start', {});
  return { page: String(body.verification_uri), poll: { device_code: body.device_code } };
}

/**
 * Loads the page first, because its form token has to come back with the fields. The arguments are
 * spread last, so a test can replace the token or a header with a wrong one. `fetch` follows the
 * 303 after a success, so the answer is then the page shown afterwards, with status 200.
 */
async function submit(page: string, fields: object, headers: Record<string, string> = {}) {
  const markup = await (await fetch(page)).text();
  const formToken = /name="formToken" value="([^"]+)"/.exec(markup)?.[1] ?? '';
  return fetch(page, {
    method: 'POST',
    body: new URLSearchParams({ formToken, ...fields }),
    headers: { 'Sec-Fetch-Site': 'same-origin', Origin: 'null', ...headers },
  });
}

const marta = { name: 'Marta Lindqvist', email: 'marta@signworks.example' };

/**
 * Goes through a whole login and returns the body of the final poll, with the tokens, the user and
 * `isNewUser`.
 */
async function signIn(person = marta) {
  const { page, poll } = await startLogin();
  await submit(page, person);
  return (await call('/auth/oauth/github/poll', poll)).body;
}

test('a sign-in waits for its page and is handed out once', async () => {
  const { page, poll } = await startLogin();
  expect((await call('/auth/oauth/github/poll', poll)).body).toEqual({ error: 'authorization_pending' });

  // The spaces and the line break are expected to be tidied away: the poll below reports plain
  // "Marta Lindqvist".
  const done = await submit(page, { ...marta, name: '  Marta\n Lindqvist ' });
  expect(await done.text()).toContain('You can return to Tavrin.');

  const { body } = await call('/auth/oauth/github/poll', poll);
  expect(body).toMatchObject({ user: { ...marta, emailVerified: false }, isNewUser: true });
  // The middle part of the token, between the dots, is JSON in base64url. It is only decoded here;
  // the signature is not checked.
  const payload = JSON.parse(
    Buffer.from(String(body.accessToken).split('.')[1]!, 'base64url').toString(),
  ) as object;
  expect(payload).toMatchObject({ sub: (body.user as { id: string }).id, exp: (now + 60 * minute) / 1000 });
  // The same code that has just returned tokens is refused now, so a repeated poll cannot fetch
  // them a second time.
  expect((await call('/auth/oauth/github/poll', poll)).status).toBe(400);
});

test('the next sign-in knows the owner, and their address stands for the same account', async () => {
  // The quotes and angle brackets show that a stored name is escaped when the next form is filled
  // in with it.
  const first = await signIn({ ...marta, name: 'Marta "M" <b>' });
  const { page } = await startLogin();
  const markup = await (await fetch(page)).text();
  expect(markup).toContain('value="Marta &quot;M&quot; &lt;b&gt;"');
  expect(markup).toContain(`value="${marta.email}"`);

  // Differs from the first address in capitals only, so the same id must come back. The other
  // address further down makes a new account.
  const again = await signIn({ ...marta, email: 'Marta@Signworks.example' });
  expect(again).toMatchObject({ isNewUser: false, user: { id: (first.user as { id: string }).id } });
  expect(await signIn({ name: 'Ines', email: 'ines@signworks.example' })).toMatchObject({ isNewUser: true });
});

test.each([
  { case: 'no name', change: { name: ' ' }, shown: 'Enter your name.' },
  { case: 'half an address', change: { email: 'marta@signworks' }, shown: 'Enter a full address' },
  {
    case: 'a form that this page did not show',
    change: { formToken: 'made up' },
    shown: 'Set up Tavrin',
  },
])('$case signs nobody in', async ({ change, shown }) => {
  // Every row spoils one value of an otherwise good form. The poll must still say pending, which
  // shows that the refusal left the login open for another try.
  const { page, poll } = await startLogin();
  const answer = await submit(page, { ...marta, ...change });
  expect(await answer.text()).toContain(shown);
  expect((await call('/auth/oauth/github/poll', poll)).body).toEqual({ error: 'authorization_pending' });
});

test('a sign-in expires', async () => {
  const { page, poll } = await startLogin();
  // Sixteen minutes are past the life of a login, for its page as well as for its poll.
  now += 16 * minute;
  const answer = await submit(page, marta);
  expect([answer.status, await answer.text()]).toEqual([410, expect.stringContaining('has expired')]);
  expect((await call('/auth/oauth/github/poll', poll)).status).toBe(400);
});

test('the page of a sign-in that was begun anew no longer says that all is set up', async () => {
  const first = await startLogin();
  const second = await startLogin();
  // Starting the second login has put an end to the first, so its page answers 410 even though no
  // time has passed.
  expect((await submit(first.page, marta)).status).toBe(410);
  expect((await submit(second.page, marta)).status).toBe(200);
  expect((await call('/auth/oauth/github/poll', second.poll)).body).toMatchObject({ user: marta });
});

test('a refresh token is good until its successor has been used, also after a restart', async () => {
  const refresh = (refreshToken: unknown) => call('/auth/refresh', { refreshToken });
  const { refreshToken: first } = await signIn();
  // Stands for an answer that never reached the application: the successor exists but is not used,
  // so `first` has to work once more.
  const lost = (await refresh(first)).body.refreshToken;
  stop();
  await start();

  // Refreshing with `first` again replaces `lost`, which is refused from then on. Using `second`
  // then proves that it arrived, and that is what finally ends `first`.
  const second = (await refresh(first)).body.refreshToken;
  expect((await refresh(lost)).status).toBe(401);
  const third = (await refresh(second)).body.refreshToken;
  expect(await refresh(first)).toMatchObject({ status: 401, body: { error: expect.any(String) as string } });
  expect((await refresh(third)).status).toBe(200);
  expect((await refresh('made up')).status).toBe(401);
  expect((await call('/auth/refresh', {})).status).toBe(400);
});

test('the file holds no secret that admits anybody', async () => {
  const { page, poll } = await startLogin();
  const { refreshToken } = await signIn();
  // Read as latin1, each byte becomes one character, so text can be searched for in a binary file.
  const file = readFileSync(join(dir, 'accounts.db'), 'latin1');
  // Splitting the address at its slashes gives the scheme, an empty part, the host and then the
  // key of the page, hence index 3.
  const secrets = [page.split('/')[3]!, String(poll.device_code), String(refreshToken)];
  expect(secrets.filter((text) => file.includes(text))).toEqual([]);
});

test('what only an online service offers is answered in the form that its callers read', async () => {
  const authorization = { Authorization: `Bearer ${String((await signIn()).accessToken)}` };
  // Callers show the error to people, so it must be a sentence: a capital at the start and a full
  // stop at the end.
  const refused = { status: 404, body: { error: expect.stringMatching(/^[A-Z].*\.$/) as string } };

  expect(await call('/auth/oauth/google', { code: 'x', redirectUri: 'y' })).toMatchObject(refused);
  expect(await call('/refresh', { provider: 'quickbooks' }, authorization)).toMatchObject(refused);
  expect(await call('/v1/messages', {}, authorization)).toMatchObject(refused);
  expect(await call('/v1/org/shared-docs/uploads', {}, authorization)).toMatchObject(refused);
  expect(await call('/finance/status')).toEqual({ status: 200, body: { enabled: false } });
  expect((await call('/v1/org/arm/status', undefined, authorization)).body).toMatchObject({
    org: null,
    enabled: false,
    sources: [],
  });

  expect((await call('/v1/org/arm/status')).status).toBe(401);
  // The access token lasts 60 minutes, so one minute more turns the same header from accepted to
  // refused.
  now += 61 * minute;
  expect((await call('/v1/org/arm/status', undefined, authorization)).status).toBe(401);
});

/** fetch() sets some headers itself; this sends exactly what it is given. */
function statusOf(path: string, headers: Record<string, string>, method = 'GET'): Promise<number> {
  return new Promise((resolve, reject) => {
    const sent = request(`${origin}${path}`, { method, headers }, (response) => {
      // The body is not needed, but it has to be drained for the connection to be released.
      response.resume();
      resolve(response.statusCode ?? 0);
    });
    sent.on('error', reject).end();
  });
}

test('nobody but the application and the owner’s page gets an answer', async () => {
  const { page, poll } = await startLogin();
  const pagePath = new URL(page).pathname;
  expect(await statusOf(`/${secret}/finance/status`, {})).toBe(200);

  expect(await statusOf('/finance/status', {})).toBe(404);
  expect(await statusOf(`/wrong/finance/status`, {})).toBe(404);
  // The documents secret opens the two legal pages only and must not stand in for the one of the
  // application.
  expect(await statusOf(`/documents-secret/finance/status`, {})).toBe(404);
  expect(await statusOf(`/${secret}/finance/status`, { Host: 'tavrin.attacker.example' })).toBe(403);
  // The host is checked before the key, so even the right address of a page is refused under
  // another name.
  expect(await statusOf(pagePath, { Host: 'tavrin.attacker.example' })).toBe(403);
  expect(await statusOf(`/${secret}/finance/status`, { Origin: 'https://attacker.example' })).toBe(403);
  expect(await statusOf(`/${secret}/finance/status`, { 'Sec-Fetch-Site': 'cross-site' })).toBe(403);

  expect((await submit(page, marta, { 'Sec-Fetch-Site': 'cross-site' })).status).toBe(403);
  // Another port on this computer counts as the same site, so `same-site` is not enough; only
  // `same-origin` passes.
  expect((await submit(page, marta, { 'Sec-Fetch-Site': 'same-site' })).status).toBe(403);
  expect((await call('/auth/oauth/github/poll', poll)).body).toEqual({ error: 'authorization_pending' });
});

test('pages run no script and are neither kept nor framed', async () => {
  const { page } = await startLogin();
  for (const address of [page, `${origin}/documents-secret/terms`, `${origin}/documents-secret/privacy`]) {
    const { status, headers } = await fetch(address);
    expect(status).toBe(200);
    // The pattern pins the start of the policy and the ban on framing, and leaves out the hash,
    // which changes with the style.
    expect(headers.get('Content-Security-Policy')).toMatch(/^default-src 'none'.*frame-ancestors 'none'/);
    expect(headers.get('Cache-Control')).toBe('no-store');
    expect(headers.get('Referrer-Policy')).toBe('no-referrer');
  }
});

test('a damaged file is set aside, and the owner can sign in again', async () => {
  stop();
  // Written while the store is closed, so that the next `start` is what comes upon the damage.
  writeFileSync(join(dir, 'accounts.db'), 'no database at all, and long enough to be read as one'.repeat(20));
  await start();
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('set aside'));
  expect(await signIn()).toMatchObject({ isNewUser: true });
});
