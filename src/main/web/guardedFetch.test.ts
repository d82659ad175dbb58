import { once } from 'node:events';
import { expect, test, vi } from 'vitest';
import { startCompanyProxy } from '#tests/support/standIns/companyProxy.ts';
import { redirect, send } from '#tests/support/standIns/web/site.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { fetchWithRetry, fetchWithTimeout, retryWaitMs, type FetchOptions } from './guardedFetch.ts';
import { readText } from './readText.ts';

const web = useWebStandIn();
const read = async (url: string, options?: FetchOptions) => readText(await fetchWithTimeout(url, options));
const port = () => web.env.TAVRIN_STAND_IN_WEB_PORT;

test.each([
  '127.0.0.1',
  '2130706433',
  '0x7f.1',
  '0',
  '[::1]',
  '[::ffff:127.0.0.1]',
  'localhost',
  'a.LOCALHOST.',
])('%s is not reached, neither directly nor by a redirect', async (host) => {
  const url = `http://${host}:${port()}/secret`;
  web.serve('https://shop.example/go', redirect(url));
  for (const start of [url, 'https://shop.example/go']) {
    await expect(read(start)).rejects.toMatchObject({ name: 'PrivateNetworkError', code: 'private_network' });
  }
  expect(web.visits).toEqual(['shop.example/go']);
});

test.each<[string, FetchOptions, string]>([
  ['file:///etc/passwd', {}, 'Only http:// and https:// URLs are supported, not file:'],
  ['https://shop.example/file', { allowPrivateNetwork: true }, 'supported, not file:'],
  ['https://me:secret@shop.example/', {}, 'with a sign-in written into it'],
  ['https://mixed.example/', { resolve: async () => ['8.8.8.8', '10.0.0.1'] }, 'private or local network'],
  ['https://nowhere.invalid/', {}, 'No site named nowhere.invalid was found'],
  ['https://shop.example/', { resolve: () => new Promise(() => {}), timeoutMs: 50 }, 'timed out'],
  ['https://shop.example/broken', {}, 'The network connection to shop.example failed'],
  ['https://hostile.example/private', {}, 'private or local network (169.254.169.254)'],
  ['https://hostile.example/circle', {}, 'Too many redirects fetching hostile.example'],
  ['https://hostile.example/endless', {}, 'The page is larger than 8 MB'],
  ['https://hostile.example/bomb', {}, 'The page is larger than 8 MB'],
  ['https://hostile.example/slow', { timeoutMs: 300 }, 'the page was not complete after 0.3 seconds'],
])('%s is refused in plain words', async (url, options, words) => {
  web.serve('https://shop.example/file', redirect('file:///etc/passwd'));
  web.serve('https://shop.example/broken', (response) => {
    response.writeHead(200, { 'Content-Length': 100 }).write('half', () => response.destroy());
  });
  await expect(read(url, options)).rejects.toThrow(words);
});

test('a name that resolves differently the second time is checked anew for each request', async () => {
  const answers = [['8.8.8.8'], ['127.0.0.1']];
  const resolve = async () => answers.shift() ?? [];
  web.serve('https://turncoat.example/', redirect('/secret'));
  await expect(read('https://turncoat.example/', { resolve })).rejects.toThrow('private or local network');
  expect(web.visits).toEqual(['turncoat.example/']);
});

test('the connection goes to the address that was checked, without a second look-up', async () => {
  // The real wire, to the only address that a test may dial.
  vi.stubEnv('TAVRIN_OFFLINE', undefined);
  const answers = [['127.0.0.1'], ['127.0.0.2']];
  const url = `http://turncoat.example:${port()}/`;
  web.serve(url, send('first'));
  expect(await read(url, { allowPrivateNetwork: true, resolve: async () => answers.shift() ?? [] })).toBe(
    'first',
  );
  expect(answers).toHaveLength(1);
});

test("a company's proxy is asked, but for nothing private", async () => {
  vi.stubEnv('TAVRIN_OFFLINE', undefined);
  const asked = await startCompanyProxy('by proxy', { direct: 'direct.example' });
  const isPublic = async () => ['8.8.8.8'];
  const isPrivate = async () => ['10.0.0.1'];
  const isUnknown = async () =>
    Promise.reject(Object.assign(new Error('No such name'), { code: 'ENOTFOUND' }));

  expect(await read('http://shop.example/', { resolve: isPublic })).toBe('by proxy');
  await expect(read('http://inner.example/', { resolve: isPrivate })).rejects.toThrow('private or local');
  // Only a certificate can prove where a name that nobody here knows leads.
  await expect(read('http://unknown.example/', { resolve: isUnknown })).rejects.toThrow('No site named');
  await expect(read('https://unknown.example/', { resolve: isUnknown })).rejects.toThrow('failed');
  await expect(read('https://direct.example/', { resolve: isUnknown })).rejects.toThrow('failed');
  expect(asked).toEqual(['http://shop.example/', 'unknown.example:443']);
});

test('a caller that gives up hangs up', async () => {
  const closed = Promise.withResolvers<unknown>();
  web.serve('https://shop.example/', (response) => {
    closed.resolve(once(response, 'close'));
    response.write('begun');
  });
  const caller = new AbortController();
  const response = await fetchWithTimeout('https://shop.example/', { signal: caller.signal });
  caller.abort(new Error('Stopped'));
  await expect(response.text()).rejects.toThrow('Stopped');
  await closed.promise;
});

test('a page is read where its redirects end, in its own character set', async () => {
  web.serve('https://shop.example/old', redirect('/new'));
  web.serve(
    'https://shop.example/new',
    send(Buffer.from('<meta charset=windows-1252>Caf\xE9 \x80', 'latin1')),
  );
  const response = await fetchWithTimeout('https://shop.example/old');
  expect(response.url).toBe('https://shop.example/new');
  expect(await readText(response)).toContain('Café €');
});

test('a site that wants fewer requests is asked once more, and not waited for long', async () => {
  web.serve(
    'https://busy.example/',
    (response) => void response.writeHead(429, { 'Retry-After': '0' }).end(),
  );
  expect((await fetchWithRetry('https://busy.example/')).status).toBe(429);
  expect(web.visits).toHaveLength(2);
  const headers = ['60', '3', null, 'soon', 'Wed, 21 Oct 2015 07:28:00 GMT'];
  expect(headers.map(retryWaitMs)).toEqual([10_000, 3000, 2000, 2000, 0]);
});
