import { afterEach, beforeEach, expect, test } from 'vitest';
import { answerFriendly } from './friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from './modelStandIns.ts';

let models: ModelStandIns;

beforeEach(async () => {
  models = await startModelStandIns();
});
afterEach(() => models.stop());

const messages = [{ role: 'user', content: 'Who owes us money?' }];
/**
 * `busy` is the status with which this vendor reports overload: 529 here, 503 for the others.
 */
const anthropic = { vendor: 'anthropic', path: '/v1/messages', body: { messages }, busy: 529 } as const;
const protocols = [
  anthropic,
  { vendor: 'openai', path: '/chat/completions', body: { messages }, busy: 503 },
  { vendor: 'openai', path: '/responses', body: { input: messages }, busy: 503 },
  {
    vendor: 'google',
    path: '/v1beta/models/gemini-3.8-flash:streamGenerateContent?alt=sse',
    body: { contents: [{ role: 'user', parts: [{ text: 'Who owes us money?' }] }] },
    busy: 503,
  },
] as const;

function ask({ vendor, path, body }: (typeof protocols)[number], signal?: AbortSignal) {
  return fetch(models.baseUrls[vendor] + path, {
    method: 'POST',
    headers: { 'x-api-key': 'key', 'x-goog-api-key': 'key', Authorization: 'Bearer key' },
    body: JSON.stringify({ stream: true, model: 'any', ...body }),
    ...(signal && { signal }),
  });
}

/** Every event of a stream, which must be JSON but for the mark that ends it. */
function eventsOf(stream: string): string[] {
  // Lines such as `event:` are skipped. Parsing throws on malformed data, which fails the test,
  // and writing it out again evens out the spacing.
  return [...stream.matchAll(/^data: (.*)$/gm)]
    .map(([, data = '']) => data)
    .filter((data) => data !== '[DONE]')
    .map((data) => JSON.stringify(JSON.parse(data)));
}

test.each(protocols)('$path says its script piece by piece, then fails as told', async (protocol) => {
  models.reply('Tallow', 'gate', { calls: [{ name: 'find', input: { name: 'Åse' } }] });
  const events = eventsOf(await (await ask(protocol)).text());
  const first = events.findIndex((data) => data.includes('"Tallow"'));
  expect(first).toBeGreaterThan(-1);
  // The second piece must be in the very next event, which shows that pieces are not merged.
  expect(events[first + 1]).toContain('"gate"');
  expect(events.some((data) => data.includes('"find"'))).toBe(true);
  expect(models.requests).toMatchObject([{ prompt: 'Who owes us money?', key: 'key', abandoned: false }]);

  // Nothing has been said before this failure, so it can still become an HTTP status.
  models.reply({ fail: 'overloaded' });
  expect((await ask(protocol)).status).toBe(protocol.busy);
  // Here the 200 has already gone out with the first word, so the failure can only arrive as the
  // last event.
  models.reply('Tallow', { fail: 'overloaded' });
  const broken = await ask(protocol);
  expect(broken.status).toBe(200);
  expect(eventsOf(await broken.text()).at(-1)).toMatch(/overloaded/i);
  // The three replies are used up and there is no standing answer, so this request is refused.
  expect((await ask(protocol)).status).toBe(400);
});

test('a stalled stream waits until the client leaves, a dropped one breaks', async () => {
  models.reply('Tallow', { stall: true });
  const leave = new AbortController();
  const stalled = await ask(anthropic, leave.signal);
  expect(models.requests[0]?.abandoned).toBe(false);
  leave.abort();
  await expect(stalled.text()).rejects.toThrow('aborted');
  // The server learns of the closed connection a little after the client has left, hence the
  // polling.
  await expect.poll(() => models.requests[0]?.abandoned).toBe(true);

  models.reply('Tallow', { drop: true });
  const dropped = await ask(anthropic);
  await expect(dropped.text()).rejects.toThrow('terminated');
});

test('a standing answer serves whatever is not scripted', async () => {
  // `afterEach` stops only the server that `models` holds by then, so the first one is stopped
  // here.
  await models.stop();
  models = await startModelStandIns({ answer: answerFriendly });
  models.reply('Scripted');
  expect(await (await ask(anthropic)).text()).toContain('Scripted');
  expect(await (await ask(anthropic)).text()).toContain('money');
});
