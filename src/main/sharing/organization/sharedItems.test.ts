import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import {
  tokenExpiringIn,
  useAccountService,
  USER,
} from '#main/connections/account/accountService.fixture.ts';
import { storeTokens } from '#main/connections/account/session.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { downloadBytes, fetchList, uploadBytes } from './sharedItems.ts';

useTestDatabase();
const service = useAccountService();
beforeEach(() => void provide(keychain, testKeychain()));

const signIn = () => storeTokens(tokenExpiringIn(3600), 'refresh', USER);
const bytes = Buffer.from('Net 30');

/** Answers each request with the next status, or drops it. */
async function storage(...answers: (number | 'drop')[]) {
  const requests: unknown[] = [];
  const server = createServer((request, response) => {
    void text(request).then((body) => {
      requests.push([request.method, request.headers['x-ticket'], request.headers.authorization, body]);
      const answer = answers.shift() ?? 'drop';
      return answer === 'drop' ? response.destroy() : response.writeHead(answer).end('stored');
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, requests };
}

it("uploads with the ticket's authority alone, and once more when the line drops", async () => {
  await expect(uploadBytes('doc', bytes)).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
  signIn();
  const { url, requests } = await storage('drop', 200);
  service.answer = () => ({ body: { url, headers: { 'x-ticket': 't' }, sharedId: 's', uploadId: 'u' } });
  expect(await uploadBytes('doc', bytes, 'old')).toEqual({ sharedId: 's', uploadId: 'u' });
  expect(service.requests).toMatchObject([
    { path: '/v1/org/shared-docs/uploads', body: { kind: 'doc', bytes: 6, replaceId: 'old' } },
  ]);
  expect(requests).toEqual([1, 2].map(() => ['PUT', 't', undefined, 'Net 30']));
});

it('lists nothing while signed out, and passes on what the service adds to its list', async () => {
  expect(await fetchList()).toBeNull();
  signIn();
  const body = { enabled: false, docs: [], quota: 5 };
  service.answer = ({ path }) =>
    path === '/v1/org/shared-docs?kinds=agent,skill' ? { body } : { status: 404 };
  expect(await fetchList(['agent', 'skill'])).toEqual(body);
});

it('does not repeat a transfer that the storage refused', async () => {
  const { url } = await storage(403, 200);
  await expect(downloadBytes(url)).rejects.toThrow("Download didn't finish. Try again.");
  expect(String(await downloadBytes(url))).toBe('stored');
  await expect(downloadBytes(url)).rejects.toThrow('Check your connection');
});

it.each([
  [403, { error: 'Not yours.' }, 'FORBIDDEN', 'Not yours.'],
  [404, '<html>', 'NOT_FOUND', 'Something went wrong on Tavrin’s side. Try again.'],
  [
    502,
    { error: 'Not yours.' },
    'INTERNAL_SERVER_ERROR',
    'Something went wrong on Tavrin’s side. Try again.',
  ],
])(
  'tells a refusal with status %i, unless it only refuses to replace',
  async (status, body, code, message) => {
    signIn();
    service.answer = () => ({ status, body });
    await expect(uploadBytes('doc', bytes)).rejects.toMatchObject({ code, message });
    expect(await uploadBytes('doc', bytes, 'old').catch(() => 'refused')).toBe(
      status < 500 ? null : 'refused',
    );
  },
);
