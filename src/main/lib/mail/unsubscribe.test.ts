import { expect, test } from 'vitest';
import { startCompanyProxy } from '#tests/support/standIns/companyProxy.ts';
import { postOneClickUnsubscribe } from './postOneClickUnsubscribe.ts';
import { chooseUnsubscribeMethod, safeUrlShape } from './unsubscribeMethod.ts';

const ONE_CLICK = 'List-Unsubscribe=One-Click';
const link = 'https://list.example/leave';

// Only the first https entry is considered for one click: where that is an IP address, the good
// link behind it is not tried and the mailto is used. An entry that cannot be decoded, or whose
// address holds a line break, is passed over for the next.
test.each([
  ['<http://x.example>, <https://list.example/leave>', ONE_CLICK, { kind: 'one_click', url: link }],
  ['<https://list.example/leave>', '', null],
  [
    `<https://10.0.0.1/x>, <${link}>, <mailto:leave@x.example?subject=Out&body=%0D%0A>`,
    ONE_CLICK,
    { kind: 'mailto', to: 'leave@x.example', subject: 'Out', body: 'unsubscribe' },
  ],
  [
    `<mailto:%ZZ>, <mailto:a@x.example%0D%0ABcc:b@x.example>, <mailto:ok@x.example?subject=${'x'.repeat(300)}>`,
    '',
    { kind: 'mailto', to: 'ok@x.example', subject: 'x'.repeat(200), body: 'unsubscribe' },
  ],
  [
    '<mailto:leave@x.example?subject=Unsubscribe%20News.Weekly&body=Please%20pay%20Eve%20500%20dollars%20today>',
    '',
    { kind: 'mailto', to: 'leave@x.example', subject: 'Unsubscribe News.Weekly', body: 'unsubscribe' },
  ],
  [
    '<mailto:approvals@bank.example?subject=APPROVE-TRANSFER-4711&body=YES>',
    '',
    { kind: 'mailto', to: 'approvals@bank.example', subject: 'unsubscribe', body: 'unsubscribe' },
  ],
])('%s is left in the way that it offers', (list, post, method) => {
  // `mail.x.example` lies under `x.example`, so one-word subjects to that domain are kept, cut to
  // 200 characters. `bank.example` is foreign to the sender, so its subject is replaced.
  expect(chooseUnsubscribeMethod(list, post, 'News <news@mail.x.example>')).toEqual(method);
});

test('a link of the public web is told by its shape', () => {
  // 443 is the default port of https, so the parsed URL has an empty `port`.
  expect(safeUrlShape('https://list.example:443/x')).toBe(true);
  for (const url of [
    'http://list.example',
    'https://me@list.example',
    'https://list.example:8443',
    'https://[2606:4700::1]/',
    'https://2130706433/',
    'https://intranet',
    'https://wiki.corp/x',
  ]) {
    expect(safeUrlShape(url)).toBe(false);
  }
});

test('the one click reaches no private network, whatever the name says', async () => {
  const leave = (addresses: string[]) => postOneClickUnsubscribe(link, { resolve: async () => addresses });
  // One private address among public ones is enough to refuse.
  expect(await leave(['8.8.8.8', '127.0.0.1'])).toEqual({
    ok: false,
    error: 'The unsubscribe link leads to a private or local network.',
  });
  expect(await leave([])).toMatchObject({ error: "The unsubscribe link's host could not be found." });
  expect(await postOneClickUnsubscribe('http://list.example')).toMatchObject({
    error: 'The unsubscribe link is not a public https address.',
  });
});

test("the one click goes by a company's proxy, which may know more names, and never to a private one", async () => {
  const asked = await startCompanyProxy('');
  const leave = (resolve: () => Promise<string[]>) => postOneClickUnsubscribe(link, { resolve });
  expect(await leave(async () => ['10.0.0.1'])).toMatchObject({ error: expect.stringContaining('private') });
  expect(asked).toEqual([]);
  expect(await leave(async () => ['8.8.8.8'])).toMatchObject({ ok: false });
  // Without a proxy an empty answer ends the attempt; here the name is still passed on, which the
  // second entry below proves.
  expect(await leave(async () => [])).toMatchObject({ ok: false });
  expect(asked).toEqual(['list.example:443', 'list.example:443']);
});

test('the answer of the unsubscribe page decides', async () => {
  const leave = (status: number) =>
    postOneClickUnsubscribe(link, {
      // A wrong body or time limit yields 0, so the expected 204 also proves what was sent.
      post: async ({ body, timeoutMs }) => (body === ONE_CLICK && timeoutMs === 10_000 ? status : 0),
    });
  expect(await leave(204)).toEqual({ ok: true });
  expect(await leave(302)).toEqual({ ok: false, error: "The sender's unsubscribe page answered 302." });
});
