/*
 * Runs the record tools against a test database, from staging through finalizing to the digest,
 * and checks what they leave behind: feed cards, seen marks, finalized rows and Markdown. The
 * clock stands at noon UTC, because deadlines and day counts depend on it. Records enter through
 * the tools or through `stageAll`, and `unseenOf` then asks as a later run would.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { feedItems, getDb, getSqlite } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { call, stageAll } from './records.fixture.ts';
import { runStaging } from './runStaging.ts';

useTestDatabase();
// Without fake timers this mocks only the date, so real timers go on and asynchronous work is not
// held up.
beforeEach(() => void vi.setSystemTime('2026-07-10T12:00:00Z'));
afterEach(() => void vi.useRealTimers());

const collection = 'opportunities';
const emitAs = { packId: 'federal-rfp', recordType: 'rfp_opportunity' };
const stream = 'rfp:federal';
/**
 * Asks for everything at once: a score floor, seen marks in the stream and feed cards.
 */
const publish = { collection, minScore: 70, promoteToSeenStream: stream, emitAs };

const cards = () => getDb().select().from(feedItems).all();
/**
 * The scope read here is the run id of the fixture's task.
 */
const finalizedKeys = () => runStaging.listFinalized('run').map(({ keyOriginal }) => keyOriginal);
const digest = async () => (await call('render_opportunities_digest', {})).content as string;
/**
 * Asking under another run id shows that the marks outlast the run that set them.
 */
async function unseenOf(...ids: string[]) {
  const items = ids.map((externalId) => ({ externalId }));
  const { unseen } = await call(
    'filter_unseen',
    { stream, keyField: 'externalId', items },
    { runId: 'next' },
  );
  return (unseen as typeof items).map(({ externalId }) => externalId);
}

test('the next run is offered everything but what the owner got as a card', async () => {
  // The ids stand under three different field names. `good` is due today and still open at noon,
  // `late` was due the day before, and the last item has nothing to make a key from.
  const items = [
    { noticeId: 'good', name: 'Roof', naicsCodes: ['238160', 1], responseDeadline: '2026-07-10' },
    { id: 'weak', title: 'Fence' },
    { externalId: 'broken', title: 'Gate' },
    { id: 'late', responseDeadline: '2026-07-09' },
    { agency: 'nameless' },
  ];
  expect(await call('stage_opportunities', { items, collection: ' ' })).toEqual({
    collection,
    staged: 3,
    skipped: 1,
    skippedPastDeadline: 1,
    keys: ['good', 'weak', 'broken'],
  });
  // 70 sits on the floor and passes, 69 just misses. `broken` is finalized too but gets no card
  // for its score, hence 2 finalized, 1 emitted and 1 skipped.
  for (const [key, score] of Object.entries({ good: 70, weak: 69, broken: '85 points' })) {
    await call('stage_record', { collection, key, fields: { score }, merge: true });
  }
  const counts = { emitted: 1, skipped: 1, collection };
  expect(await call('finalize_records', publish)).toEqual({ finalized: 2, promoted: 1, ...counts });
  // A repeat finalizes and promotes nothing new, though it still reports the card as emitted. The
  // single card below shows that no second one was added.
  expect(await call('finalize_records', publish)).toEqual({ finalized: 0, promoted: 0, ...counts });
  expect(cards()).toMatchObject([{ headline: 'Roof', dedupKey: 'good', runId: 'run' }]);
  // `broken` was finalized but got no card, so it is offered again just like `weak`.
  expect(await unseenOf('good', 'weak', 'broken')).toEqual(['weak', 'broken']);
});

test('a rehearsal answers as the run would, and leaves neither a card nor a mark', async () => {
  stageAll({ good: { title: 'A', score: 90 }, weak: { title: 'B', score: 9 } });
  const rehearsal = { runMode: 'rehearsal' } as const;
  const counts = { finalized: 1, promoted: 1, emitted: 1, skipped: 0, collection };
  expect(await call('finalize_records', publish, rehearsal)).toEqual(counts);
  // The rehearsed finalizing has just counted `good` as promoted, yet the record must still be new
  // to the stream.
  expect(await call('mark_seen', { stream, key: 'good' }, rehearsal)).toMatchObject({ firstSeen: true });
  expect(cards()).toEqual([]);
  expect(await unseenOf('good')).toEqual(['good']);
});

test('a record whose card cannot be written is not marked as seen', async () => {
  stageAll({ a: { title: 'A', score: 90 }, b: { title: 'B', score: 90 } });
  // The trigger refuses only the card of `b`, so that of `a` can be written before the failure.
  getSqlite().exec(`CREATE TRIGGER full BEFORE INSERT ON feed_items WHEN new.dedup_key = 'b'
    BEGIN SELECT raise(ABORT, 'disk is full'); END`);
  await expect(call('finalize_records', publish)).rejects.toThrow('disk is full');
  // The call fails as a whole, but `a` stays marked: the work on earlier records is not undone.
  expect(await unseenOf('a', 'b')).toEqual(['b']);
});

// A list holds the keys that must be finalized, a string a part of the error. Null counts as not
// given, and conditions add up: ids `a` and `b` with a floor of 70 leave `a`. An empty `ids` alone
// selects nothing, but beside a floor it does not restrict; an empty `where` selects all three.
test.each<[Record<string, unknown>, string[] | string]>([
  [{ ids: ['b'], minScore: null, where: null, emitAs: null }, ['b']],
  [{ ids: ['a', 'b'], minScore: '70' }, ['a']],
  [{ ids: [], minScore: 5, scoreField: 'fit' }, ['c']],
  [{ where: {} }, ['a', 'b', 'c']],
  [{ ids: [] }, []],
  [{}, 'Say which records'],
  [{ minScore: 'high' }, 'minScore'],
  [{ minScore: '' }, 'minScore'],
  [{ minScore: 0, emitAs: { ...emitAs, recordType: 'typo' } }, 'Unknown recordType "typo"'],
  [{ minScore: 0, emitAs: { ...emitAs, recordType: 'room_result' } }, 'Use publish_room_result'],
])('finalizing with %j gives %j', async (input, expected) => {
  stageAll({ a: { score: 90 }, b: { score: 10 }, c: { score: 80, fit: 5 } });
  const answer = await call('finalize_records', { collection, ...input });
  if (typeof expected === 'string') expect(answer.error).toContain(expected);
  // A refused call must leave nothing finalized.
  expect(finalizedKeys()).toEqual(typeof expected === 'string' ? [] : expected);
  // A run's check takes this count for the wish to publish.
  expect(answer).not.toHaveProperty('emitted');
});

test('the digest is a table that no record can break', async () => {
  // Each record strains the table in its own way: a script link, a text with a pipe, a line break
  // and a picture, a score given as text, an unbalanced parenthesis in a link, a score of 0 that
  // must not pass for a missing one, and the best score on a late record.
  stageAll({
    a: {
      score: 40,
      title: 'Roof',
      responseDeadline: '2026-07-10',
      url: 'javascript:alert(1)',
      naics: 238160,
    },
    b: { title: 'Gate', verificationLevel: 'presumed', rationale: 'One |\n![two](x)' },
    c: {
      score: '90',
      title: 'Road]',
      url: 'https://a.org/(1)) x',
      estimatedValue: 1250000,
      responseDeadline: '2026-07-13',
    },
    d: {
      score: 0,
      title: 'Wall',
      verificationLevel: 'presumed',
      responseDeadline: 'Round 2',
      setAside: 'SBA',
    },
    e: { score: 99, title: 'Late', responseDeadline: '2026-07-09' },
  });
  // An empty `where` finalizes all five, so the missing row of `e` comes from the digest's own
  // deadline check.
  await call('finalize_records', { collection, where: {} });
  expect((await digest()).split('\n')).toEqual([
    '# Opportunity Digest',
    '',
    '_4 opportunities, sorted by fit score._',
    '',
    '| Score | Opportunity | Value | Due | NAICS | Set-aside | Why it fits |',
    '| ----: | --- | --- | --- | --- | --- | --- |',
    '| 90 | [Road\\]](https://a.org/(1)%29%20x) | $1,250,000 | Jul 13, 2026 · 3d | — | — | — |',
    '| 40 | Roof | — | Jul 10, 2026 · today | 238160 | — | — |',
    '| 0 | Wall | — | ⚠️ Round 2 — unparsed | — | SBA | — |',
    '| — | Gate | — | ⚠️ not confirmed — open source | — | — | One \\| !\\[two\\](x) |',
  ]);
});

test('an empty digest says why, and a long one leaves nothing out', async () => {
  // The three reasons are met in order, each after one more step: nothing staged, nothing
  // finalized, nothing still open.
  expect(await digest()).toContain('No records were staged in `opportunities`');
  stageAll({ late: { responseDeadline: '2026-01-01' } });
  expect(await digest()).toContain('0 of 1 staged record in `opportunities` is finalized');
  await call('finalize_records', { collection, ids: ['late'] });
  expect(await digest()).toContain('All 1 finalized opportunity has a response deadline in the past');

  // Scores run from 0 to 609, so a floor of 10 passes 600. The `late` record from above is still
  // there, which makes 611 staged, 601 finalized and 1 dropped.
  stageAll(Object.fromEntries(Array.from({ length: 610 }, (_, score) => [`k${score}`, { score }])));
  await call('finalize_records', { collection, minScore: 10 });
  expect(await call('render_opportunities_digest', {})).toMatchObject({
    count: 600,
    staged: 611,
    finalized: 601,
    pastDeadlineDropped: 1,
  });
});
