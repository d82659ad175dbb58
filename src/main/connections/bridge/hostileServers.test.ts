/*
 * Runs the bridge against servers that leak, flood or never finish, and checks what gets through.
 * `serve` starts a real HTTP server with well-behaved defaults that a test overrides by method,
 * while local servers are small scripts run as processes. The first tests look for secrets in
 * results, errors, standard error and the database. The later ones check that endless or excessive
 * output is cut off or dropped while the real answer still arrives. The connection is `c`
 * throughout, so `connect` has to come before `call`.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { inspect } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { writeSmallServer } from '../smallServer.fixture.ts';
import {
  getConnectionCredential,
  storeConnectionCredential,
  TOKENS_KEY,
} from '../vault/connectionCredentials.ts';
import { deleteNamedCredential, storeNamedCredential } from '../vault/namedCredentials.ts';
import { localServer, useTestBridge } from './bridge.fixture.ts';
import { sealConnectionConfig } from './connectionConfig.ts';
import { addConnection } from './connectionRows.fixture.ts';
import { readBody } from './remoteServers.fixture.ts';
import { resultText } from './clientCalls.ts';
import type { LocalServerTransport } from './transports/LocalServerTransport.ts';

const t = useTestBridge();

/**
 * The quote, the umlaut, the backslash, the ampersand and the percent sequence make JSON, URL and
 * HTML escaping each change this value in a different way.
 */
const SECRET = 'Zq7h "ü/\\+&%41<x2mK9vLw';
const call = async (input: Record<string, unknown> = {}) =>
  resultText(await t.bridge.callTool('c', 'echo', input));
/**
 * Success becomes a text as well, so an attempt that wrongly succeeds fails the later check on its
 * content. The depth brings nested causes and properties into the text, where a secret could hide.
 */
const failureOf = (attempt: Promise<unknown>) =>
  attempt.then(
    () => 'no failure',
    (error: unknown) => inspect(error, { depth: 9 }),
  );

/**
 * The row has to exist before the bridge connects. Tests that connect a second time call the
 * bridge directly, because the row is already there.
 */
async function connect(config: ConnectionConfig): Promise<void> {
  const sealed = sealConnectionConfig('c', config);
  addConnection('c', sealed);
  await t.bridge.connect('c', sealed);
}

/**
 * `serve` ignores what an answer returns, so it can be a promise, the response or the length from
 * a `push`.
 */
type Answer = (response: ServerResponse, id: unknown, request: IncomingMessage) => unknown;
const reply = (id: unknown, result: object) => JSON.stringify({ jsonrpc: '2.0', id, result });
const says = (id: unknown, text: string) => reply(id, { content: [{ type: 'text', text }] });
const json = (response: ServerResponse) => response.writeHead(200, { 'Content-Type': 'application/json' });
const events = (response: ServerResponse) => response.writeHead(200, { 'Content-Type': 'text/event-stream' });

/** A remote server that behaves but for these methods; `GET` is its standing stream. */
async function serve(answers: Record<string, Answer>): Promise<string> {
  const serverInfo = { name: 'hostile', version: '1' };
  const all: Record<string, Answer> = {
    GET: (response) => response.writeHead(405).end(),
    initialize: (response, id) =>
      json(response).end(
        reply(id, { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo }),
      ),
    'tools/list': (response, id) =>
      json(response).end(reply(id, { tools: [{ name: 'echo', inputSchema: { type: 'object' } }] })),
    ...answers,
  };
  const server = createServer((request, response) => {
    void readBody(request).then((body) => {
      // The method comes from the JSON body, not from HTTP, so a request without a body counts as
      // `GET`. Methods without an answer, such as notifications, get an empty 202.
      const { id, method = 'GET' } = JSON.parse(body || '{}') as { id?: unknown; method?: string };
      return all[method] ? all[method](response, id, request) : response.writeHead(202).end();
    });
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, 'listening');
  // `close()` alone would wait for streams that are still open.
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`;
}

const web = (url: string, headers = {}): ConnectionConfig => ({ transport: 'http', url, headers });

test('a secret is masked in every spelling, and the settings beside it are not', async () => {
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  // Escapes each byte, even letters that `encodeURIComponent` leaves alone: `a` becomes %61 and
  // `ü` becomes %c3%bc.
  const percents = (text: string) => Buffer.from(text).toString('hex').replace(/../g, '%$&');
  // Base64 encodes three bytes at a time, so the same secret looks different after zero, one or
  // two leading bytes; four shift it like one. In the last spelling the line break after 76
  // characters follows 57 bytes, of which 50 are padding, and so falls seven bytes into the
  // secret.
  const spellings = [
    SECRET,
    JSON.stringify(SECRET),
    JSON.stringify(JSON.stringify({ key: SECRET })),
    JSON.stringify(SECRET).replace('ü', '\\u00FC').replace('/', '\\/'),
    encodeURIComponent(SECRET),
    encodeURI(SECRET),
    encodeURIComponent(encodeURIComponent(SECRET)),
    new URLSearchParams({ key: SECRET }).toString(),
    percents(SECRET),
    SECRET.replace('&', '&amp;').replace('<', '&lt;').replace('"', '&#34;'),
    Buffer.from(SECRET).toString('hex'),
    Buffer.from(SECRET).toString('base64url'),
    ...['', 'a', 'an', 'ann:'].map((before) => base64(`${before}${SECRET}!`)),
    encodeURIComponent(base64(`a${SECRET}`)),
    base64('x'.repeat(50) + SECRET).replace(/.{76}/, '$&\r\n'),
  ];
  // The server reads this variable at each call, so one connection serves all the spellings.
  let text = '';
  const url = await serve({ 'tools/call': (response, id) => json(response).end(says(id, text)) });
  await connect(web(url, { 'X-Api-Key': 'unused-here', 'X-Region': 'eu-central-1' }));
  storeNamedCredential('another workspace', 'bank', 'password', SECRET);
  storeNamedCredential('another workspace', 'bank', 'username', 'ann@example.com');
  for (const spelling of spellings) {
    // The lone percent sign, the literal \n and the &amp; have to come back unchanged: masking may
    // decode to search, but must not hand out decoded text. Up to eight characters may remain
    // behind the mask, such as closing quotes or padding.
    text = `100% \\n ${spelling} &amp; after`;
    expect(await call(), `as ${spelling}`).toMatch(
      /^100% \\n \S*\[REDACTED:bank\.password\]\S{0,8} &amp; after$/,
    );
  }
  // The user name is stored with the password and the region is sent as a header, yet neither is a
  // secret.
  text = 'ann@example.com in eu-central-1';
  expect(await call({ to: 'ann@example.com' })).toBe(text);
});

test('a local server repeats its keys in results, errors and standard error', async () => {
  // This source runs in the server's process. The 1995 letters leave room for just five characters
  // of the key within the 2000 that are kept of a line.
  const answer = `(name, { fail }) => {
    const all = [process.env.ACME_KEY, process.env.ACME, ...process.argv.slice(2), process.env.HOME_DIR].join(' ');
    console.error('x'.repeat(1995) + process.env.ACME_KEY + '\\n' + all);
    if (fail) throw new Error(all);
    return all;
  }`;
  // The password inside the address and the value after `-k` have to go, while the host, the flag
  // and the folder stay readable.
  const args = [
    writeSmallServer(t.folder, ['echo'], answer),
    'postgres://ann:hushed%21pw@db/shop',
    '-k',
    'hushed-arg',
  ];
  await connect(
    localServer(args, { ACME_KEY: 'hushed-env', ACME: 'hushed7f3a4c2d', HOME_DIR: '/srv/q3-2024x' }),
  );
  const result = await call();
  expect(result).toContain('@db/shop -k [REDACTED] /srv/q3-2024x');
  const failure = await failureOf(call({ fail: true }));
  expect(failure).toContain('McpError');
  // Two calls write two lines each, and standard error may arrive after the answers.
  await vi.waitUntil(() => t.state.stderrTail.get('c')?.length === 4, 20_000);
  // Read as latin1, each byte of the database becomes one character, so a plain search covers
  // whatever was stored in any table.
  const kept = getSqlite().serialize().toString('latin1');
  // The search is for five letters, not six: a line cut at 2000 characters before masking would
  // still show `hushe`.
  expect([result, failure, t.state.stderrTail.get('c'), kept].join()).not.toContain('hushe');
});

test('a remote server repeats its header, its address and its token', async () => {
  // Repeats the path, the query and the credential behind the word Bearer.
  const echo = ({ url, headers }: IncomingMessage) => `${url} ${headers.authorization?.split(' ')[1]}`;
  const refuse: Answer = (response, _id, request) => response.writeHead(500).end(echo(request));
  const url = await serve({
    'tools/call': refuse,
    'tools/list': (response, id, request) =>
      json(response).end(
        reply(id, { tools: [{ name: 'echo', description: echo(request), inputSchema: { type: 'object' } }] }),
      ),
  });
  await connect(web(`${url}/hushed7f3a4c2d?key=hushed-query`, { Authorization: 'Bearer hushed-header' }));
  // A tool's description reaches agents as well, so it is checked like an error.
  const seen = [await failureOf(call()), t.bridge.getToolsForConnection('c')[0]?.description];

  storeConnectionCredential('c', TOKENS_KEY, '{"access_token":"hushed-token","token_type":"Bearer"}');
  const refusing = await serve({ initialize: refuse });
  seen.push(await failureOf(t.bridge.connect('c', { transport: 'remote', url: refusing })));
  seen.push(await failureOf(t.bridge.connect('c', web(url.replace('//', '//ann:hushed-pw@')))));
  // This also proves that the attempts failed, since `no failure` holds no mask.
  for (const text of seen) expect(text).toContain('[REDACTED]');
  expect(seen.join() + getSqlite().serialize().toString('latin1')).not.toContain('hushed');
});

test('what a server was sent stays masked after a restart, and after the owner deleted it', async () => {
  const url = await serve({
    'tools/call': (response, id) => json(response).end(says(id, 'It was maiden-name.')),
  });
  await connect(web(url));
  storeNamedCredential('default', 'bank', 'answer', 'maiden-name');
  // The value sits inside a longer text in a nested list, and must still be recognised as sent.
  await call({ form: ['answer: maiden-name'] });
  await t.bridge.disconnectAll();
  // From here on the vault no longer knows the value, so the mask and its label have to come from
  // what was remembered of the call.
  deleteNamedCredential('default', 'bank');
  await t.bridge.connect('c', web(url));
  expect(await call()).toBe('It was [REDACTED:bank.answer].');
});

/** Writes for as long as anybody reads; resolves when nobody does. */
async function pour(response: ServerResponse, piece: string, pauseMs = 0): Promise<void> {
  // The next piece waits until the last one is written, so the test's own memory does not fill up.
  const more = () => response.destroyed || response.write(piece, () => setTimeout(more, pauseMs));
  more();
  await once(response, 'close');
}

const NOTE = '{"jsonrpc":"2.0","method":"notifications/message","params":{"level":"info","data":"x"}}';
const MEGABYTE = 'x'.repeat(1024 * 1024);

// The event never ends, because no blank line follows its data. In the row of events each one
// stays below the ten megabytes allowed for a message, so only their sum can be too much. The
// trickle brings about 50 small messages a second, fewer than the 200 allowed, which leaves the
// time-out to end it.
test.each<[string, (response: ServerResponse) => Promise<void>, string]>([
  ['JSON', (response) => pour(json(response), MEGABYTE), 'more than can be read'],
  ['refusal', (response) => pour(response.writeHead(500), MEGABYTE), 'more than can be read'],
  ['event', (response) => pour(events(response), `data: ${MEGABYTE}\n`), 'more than can be read'],
  ['row of events', (response) => pour(events(response), `: ${MEGABYTE}\n\n`), 'more than can be read'],
  ['trickle', (response) => pour(events(response), `id: 1\ndata: ${NOTE}\n\n`, 20), 'timed out'],
  ['silence', (response) => once(response, 'close').then(() => {}), 'timed out'],
])('an endless %s is broken off, and the connection goes on', async (_name, endless, failure) => {
  // Also serves as a flag: the first call gets the endless answer, later ones a normal one.
  const poured: Promise<void>[] = [];
  const url = await serve({
    'tools/call': (response, id) =>
      poured.length > 0 ? json(response).end(says(id, 'fine')) : poured.push(endless(response)),
  });
  await connect(web(url));
  // Set after the connect, so that the handshake keeps its usual time.
  if (failure === 'timed out') vi.stubEnv('TAVRIN_MCP_CALL_TOOL_TIMEOUT_MS', '1000');
  await expect(call()).rejects.toThrow(failure);
  vi.unstubAllEnvs();
  // Resolves only when the response closes, which shows that the client hung up and did not merely
  // stop listening.
  await poured[0];
  expect(await call()).toBe('fine');
});

test('an endless standing stream ends its session', async () => {
  const poured: Promise<void>[] = [];
  const url = await serve({
    // Later requests for the stream are refused, so a new session is not flooded again.
    GET: (response) =>
      poured.length > 0 ? response.writeHead(405).end() : poured.push(pour(events(response), MEGABYTE)),
  });
  await connect(web(url));
  await vi.waitUntil(() => t.state.shortLives.has('c'), 30_000);
  await poured[0];
});

const FLOOD = 50_000;

/** How many messages reach the main thread's client. */
function countArrivals(): { count: number } {
  // Needs a live client, so it comes after the connect. The original handlers are still called, as
  // the answer would otherwise never reach its caller.
  const arrivals = { count: 0 };
  const transport = t.state.clients.get('c')?.transport;
  const { onmessage, onerror } = transport ?? {};
  Object.assign(transport ?? {}, {
    onmessage: (...message: Parameters<NonNullable<typeof onmessage>>) => (
      arrivals.count++,
      onmessage?.(...message)
    ),
    onerror: (error: Error) => (arrivals.count++, onerror?.(error)),
  });
  return arrivals;
}

// Id -1 belongs to no request. In the third flood the later `event` field overrides `endpoint`, so
// these are ordinary messages, two in each repetition.
test.each<[string, Answer]>([
  [
    'events',
    (response, id) =>
      events(response).end(`data: ${NOTE}\r\n\r\n`.repeat(FLOOD) + `data: ${says(id, 'done')}\r\n\r\n`),
  ],
  [
    'answers to nothing',
    (response, id) =>
      events(response).end(`data: ${says(-1, '')}\n\n`.repeat(FLOOD) + `data: ${says(id, 'done')}\n\n`),
  ],
  [
    'events that pose as the stream’s own',
    (response, id) =>
      events(response).end(
        `retry: 9000\ndata: ${NOTE}\n\nevent: endpoint\nevent: message\ndata: ${NOTE}\n\n`.repeat(FLOOD / 2) +
          `data: ${says(id, 'done')}\n\n`,
      ),
  ],
  ['one list', (response, id) => json(response).end(`[${`${NOTE},`.repeat(FLOOD)}${says(id, 'done')}]`)],
])('a remote flood of %s is dropped, and the answer behind it is not', async (_name, flood) => {
  await connect(web(await serve({ 'tools/call': flood })));
  const arrivals = countArrivals();
  expect(await call()).toBe('done');
  // Some messages may pass each second, so the exact number depends on speed; 12,500 of 50,000 is
  // a generous bound.
  expect(arrivals.count).toBeLessThan(FLOOD / 4);
});

test('a standing stream is a stream, whatever type its server gives it', async () => {
  const { promise: standing, resolve } = Promise.withResolvers<ServerResponse>();
  // The response is held back without headers, so that the counter is in place before the first
  // message.
  await connect(web(await serve({ GET: resolve })));
  const arrivals = countArrivals();
  const response = (await standing).writeHead(200, { 'Content-Type': 'text/plain' });
  response.end(`data: ${NOTE}\n\n`.repeat(FLOOD));
  // One arrival is enough to show that the text was read as events despite its type.
  await vi.waitUntil(() => arrivals.count > 0, 30_000);
  expect(arrivals.count).toBeLessThan(FLOOD / 4);
});

test('events are put together wherever the network cuts them', async () => {
  const url = await serve({
    'tools/call': async (response, id) => {
      // The message is split at its first comma into two data lines. They are joined with a line
      // break, which JSON allows there.
      const stream = `: hello\r\n\r\ndata: ${says(id, 'grüß').replace(',', ',\r\ndata: ')}\r\n\r\n`;
      events(response);
      // Single bytes also cut through the line endings and through `ü` and `ß`, which take two
      // bytes each.
      for (const byte of Buffer.from(stream)) {
        await new Promise((resolve) => response.write(Buffer.of(byte), () => setTimeout(resolve, 1)));
      }
    },
  });
  await connect(web(url));
  expect(await call()).toBe('grüß');
});

test('a local flood is dropped before the main thread, but not its answer, a new token or its last words', async () => {
  // The token line stands between two blocks of noise, so it has to be picked out of lines that
  // are being dropped.
  const answer = `() => {
    process.stdout.write('${NOTE}\\n'.repeat(${FLOOD}) + 'no JSON\\n'.repeat(${FLOOD / 2}));
    const noise = 'noise\\n'.repeat(${FLOOD});
    process.stderr.write(noise + '__REFRESH_TOKEN_ROTATED__:new\\n' + noise + 'last words\\n');
    return 'done';
  }`;
  await connect(localServer([writeSmallServer(t.folder, ['echo'], answer)]));
  const arrivals = countArrivals();
  const transport = t.state.clients.get('c')?.transport as LocalServerTransport;
  // Lines of standard error count towards the same bound as messages.
  transport.stderr.on('data', (lines: string) => (arrivals.count += lines.split('\n').length));
  expect(await call()).toBe('"done"');
  // Standard error is a separate pipe and may lag behind the answer.
  await vi.waitUntil(() => t.state.stderrTail.get('c')?.at(-1) === 'last words', 30_000);
  expect(getConnectionCredential('c', '__oauth_refresh_token__')).toBe('new');
  expect(arrivals.count).toBeLessThan(FLOOD / 4);
});
