import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startRfpStandIns } from '#tests/support/standIns/rfpStandIns.ts';
import { startProgram, type Program } from '../common/serverProgram.fixture.ts';

let services: Awaited<ReturnType<typeof startRfpStandIns>>;
let server: Program;

beforeAll(async () => {
  services = await startRfpStandIns();
  server = await startProgram('rfp-apis', services.env);
});
afterAll(async () => {
  await server.client.close();
  services.stop();
});

interface Answer {
  results: { sourceId: string; externalId: string; title: string; agency: string }[];
  errors: object[];
  notes: string[];
  noticeTexts: Record<string, string>;
  nextCursor: string | null;
}

const keyed = (id: string, apiKey: string) => ({ id, credentials: { apiKey } });
/**
 * The order matters: results come in the order of the sources, and one test takes the first three
 * by position.
 */
const OPEN = [
  keyed('govcon.api', 'trial-1'),
  keyed('highergov.api', 'good-1'),
  'grants.gov',
  'federal-register',
];

/**
 * Throws on an error answer. It also checks in every search that no key shows up in the text,
 * which works only while the test keys begin with good-, wrong- or trial-.
 */
async function search(input: object): Promise<Answer> {
  const { text, isError } = await server.call('search_rfps', { ...input });
  if (isError) throw new Error(text);
  expect(text).not.toMatch(/(good|wrong|trial)-/);
  return JSON.parse(text) as Answer;
}
const idsOf = ({ results }: Answer) => results.map(({ externalId }) => externalId);

// Several words must all be found, so "roof gutters" leaves only 101. "IT" is short and has to
// match as a whole word. "Asbestos" takes out 102.
test.each([
  [{ query: 'roof' }, ['101', '102']],
  [{ query: 'roof gutters' }, ['101']],
  [{ query: 'IT' }, ['103']],
  [{ query: 'roof', negativeKeywords: ['Asbestos'] }, ['101']],
  [{ minDaysToRespond: 7, dueWithinDays: 45 }, ['101', '103']],
])('every source finds the same for %j, whatever filters it has itself', async (filters, ids) => {
  const answer = await search({ sources: OPEN, ...filters });
  expect(answer.errors).toEqual([]);
  // The same records carry another prefix in each source, and none in grants.gov. For 101 and 102
  // the list is sam-101, sam-102, hg-101, hg-102 and so on.
  expect(idsOf(answer)).toEqual(
    ['sam-', 'hg-', '', '2026-'].flatMap((prefix) => ids.map((id) => prefix + id)),
  );
});

test("counts the days until a deadline from the owner's day", async () => {
  // Where it is another day than in UTC.
  const isBehind = new Date().getUTCHours() < 11;
  // Pago Pago is 11 hours behind UTC and still has yesterday's date before 11:00 UTC. Kiritimati
  // is 14 hours ahead and already has tomorrow's from 10:00 on. So one of them differs from UTC at
  // any hour.
  const TZ = isBehind ? 'Pacific/Pago_Pago' : 'Pacific/Kiritimati';
  // A server of its own, because the time zone is set through the environment at its start.
  const { client, call } = await startProgram('rfp-apis', { ...services.env, TZ });
  onTestFinished(() => client.close());
  const due = async (dueWithinDays: number) => {
    const { text } = await call('search_rfps', { sources: ['grants.gov'], dueWithinDays });
    return idsOf(JSON.parse(text) as Answer).includes('104');
  };
  // It is due in 60 days by UTC.
  const days = isBehind ? 61 : 59;
  // One day less must miss the record and the exact number must find it, so a count that is off by
  // one either way fails.
  expect([await due(days - 1), await due(days)]).toEqual([false, true]);
});

test('codes and states filter where a source has them', async () => {
  const answer = await search({
    sources: OPEN.slice(0, 3),
    query: 'roof',
    naics: ['2381', '5415'],
    state: 'tx',
  });
  // 102 is dropped by the first two sources but stays for grants.gov: a filter that a source has
  // no data for lets its records through.
  expect(idsOf(answer)).toEqual(['sam-101', 'hg-101', '101', '102']);
  expect(answer.noticeTexts['hg-101']).toBe('Roofing & gutters of the town hall.');
  expect(answer.results[1]).toMatchObject({
    estimatedValue: 250_000,
    sourceUrl: null,
    attachmentUrls: ['https://www.highergov.com/api-external/document/?related_key=r101'],
  });
  expect(answer.notes).toContainEqual(expect.stringContaining('HigherGov: Only the newest 4'));
});

test('HigherGov hands out each record once for many keywords, and one for a test of the key', async () => {
  const before = services.counted.higherGovRecords;
  // No other test uses this key, so what they read with theirs plays no part in the count.
  const sources = [keyed('highergov.api', 'good-2')];
  await search({ sources, limit: 1 });
  await Promise.all(['roof', 'kitchen', 'desk'].map((query) => search({ sources, query })));
  // The search with a limit of 1 costs one record. The three that run at the same time cost five
  // together, not five each.
  expect(services.counted.higherGovRecords - before).toBe(1 + 5);
});

test('a page that HigherGov repeats is read twice at most, and its records are there once', async () => {
  // The service claims nine pages but gives the same two records each time, so a reader that
  // trusted the number would go on asking.
  const results = [1, 2].map((n) => ({ opp_key: `again-${n}`, title: `Roof ${n}` }));
  services.trouble('highergov.api', { body: { results, meta: { pagination: { pages: 9 } } } });
  onTestFinished(() => void services.trouble('highergov.api', undefined));
  const before = services.requests.length;
  const answer = await search({ sources: [keyed('highergov.api', 'good-3')], query: 'roof' });
  expect(idsOf(answer)).toEqual(['again-1', 'again-2']);
  // A second page of the first day, and the first page of the six days before it.
  expect(services.requests.length - before).toBe(8);
});

test('a used-up allowance that looks like a wrong key is told in the words of the service', async () => {
  const detail = 'You have used up your monthly records.';
  // A 403 would normally mean a refused key. The owner has to see the real reason, so the
  // service's own words must reach the error.
  services.trouble('highergov.api', { status: 403, body: { detail } });
  onTestFinished(() => void services.trouble('highergov.api', undefined));
  const { errors } = await search({ sources: [keyed('highergov.api', 'good-4')], query: 'roof' });
  expect(errors).toEqual([expect.objectContaining({ error: expect.stringContaining(detail) })]);
});

test('a record that is not whole costs no other, and is told of', async () => {
  // One source at a time, so that the note can only come from that source. Each gives its four
  // whole records and leaves out a fifth.
  for (const source of [...OPEN, 'usaspending']) {
    const answer = await search({ sources: [source] });
    expect(answer).toMatchObject({ errors: [], results: { length: 4 } });
    expect(answer.notes).toContainEqual(expect.stringMatching(/: 1 record was left out/));
  }
});

test('names are read as they are meant, and awards come newest first', async () => {
  // The names must arrive with the dash and the ampersand themselves, not as HTML entities.
  const [grant] = (await search({ sources: ['grants.gov'], query: 'kitchen' })).results;
  expect(grant).toMatchObject({
    title: 'Kitchen items – pots & pans',
    agency: 'Housing & Rural Development',
  });
  const awards = await search({ sources: ['usaspending'], limit: 2 });
  expect(idsOf(awards)).toEqual(['CONT_AWD_101', 'CONT_AWD_102']);
});

test('the cursor reads every record of the keyless sources once', async () => {
  const first = await search({ limit: 3 });
  // The limit holds for each source: three sources give 3 + 3 + 3 = 9, and the cursor brings the
  // remaining three. Twelve different ids prove that none is repeated or skipped.
  const second = await search({ cursor: first.nextCursor });
  expect([first.results.length, second.nextCursor]).toEqual([9, null]);
  expect(new Set([...idsOf(first), ...idsOf(second)]).size).toBe(12);
  // Finding nothing is an empty answer and not an error.
  expect(await search({ query: 'submarine' })).toMatchObject({ results: [], errors: [] });
});

// An answer with status 200 can be a failure too: one has an error code in its body, the other
// announces two hits of which none can be read. Neither may pass for an empty result.
test.each([
  ['missing_key', { id: 'govcon.api', credentials: { mode: 'managed', token: 'good-token' } }, undefined],
  ['auth', keyed('govcon.api', 'wrong-1'), undefined],
  ['auth', keyed('highergov.api', 'wrong-1'), undefined],
  ['unknown_source', { id: 'portal' }, undefined],
  ['rate_limit', { id: 'grants.gov' }, { status: 429 }],
  ['unavailable', { id: 'grants.gov' }, { status: 503, body: '<html>' }],
  ['unavailable', { id: 'grants.gov' }, { body: { errorcode: 7, data: { hitCount: 0, oppHits: [] } } }],
  [
    'unavailable',
    { id: 'grants.gov' },
    { body: { errorcode: 0, data: { hitCount: 2, oppHits: [{ no: 1 }, { no: 2 }] } } },
  ],
  ['timeout', { id: 'grants.gov' }, { connection: 'hang' as const }],
])('a source that fails (%s) is told of, and the others answer', async (kind, source, trouble) => {
  services.trouble('grants.gov', trouble);
  onTestFinished(() => void services.trouble('grants.gov', undefined));
  // Without retries and with a short timeout, the source that hangs is given up after three
  // seconds.
  const answer = await search({
    sources: [source, 'usaspending'],
    requestTimeoutMs: 3000,
    requestRetries: 0,
  });
  expect(answer.errors).toEqual([{ source: source.id, kind, error: expect.any(String) }]);
  // The healthy source still gives all its four records.
  expect(answer.results).toHaveLength(4);
});
