import { expect, onTestFinished, test, vi } from 'vitest';
import {
  artifacts,
  feedItems,
  getDb,
  llmUsage,
  rfpOpportunities,
  rfpScanObservations,
  rfpScanSourceCalls,
  workflowRuns,
} from '#main/db/index.ts';
import { upsertUserProfile } from '#main/knowledge/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { packPlaybooks } from '#main/packs/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import { answerAsCollector } from '#tests/support/standIns/offline/rfpCollectors.ts';
import { startRfpScan } from './admission.ts';
import { dispatchRfpScan } from './dispatch.ts';
import { listRfpScanResults } from './results/pages.ts';
import { latestRfpScanReport } from './results/reports.ts';
import { rfpScanGroup, stopRfpScan, startDefaultScheduledRfp } from './scanGroups.ts';
import { reductionOfScan } from './scanRows.ts';
import { endOf, moveDeadline, PATIENCE, reportOf, startScan, useScans, WORKSPACE } from './scans.fixture.ts';

/**
 * Fourteen notices do not fit on one results page of nine. The thirty repeats put about 570
 * characters before "The last words", so a test can tell a whole notice from a shortened one by
 * looking for its end.
 */
const scans = useScans(
  Array.from({ length: 14 }, (_, index) => ({
    id: String(100 + index),
    title: `Signs for building ${index}`,
    text: `The town wants aluminium signs made and set up at building ${index}. ${'Work as described. '.repeat(30)}The last words.`,
    dueIn: 30,
    naics: '339950',
    state: 'TX',
  })),
);

const runs = () => getDb().select().from(workflowRuns).all();
const calls = () => getDb().select().from(rfpScanSourceCalls).all();
const observations = () => getDb().select().from(rfpScanObservations).all();
const statuses = (scanId: string) => reportOf(scanId).tasks.map(({ status }) => status);
/**
 * Compares the unfinished runs with an empty list, so that a timeout shows which runs were still
 * going. With no runs at all it passes at once.
 */
const allRunsEnd = () =>
  vi.waitFor(() => expect(runs().filter(({ status }) => !isFinalRunStatus(status))).toEqual([]), PATIENCE);

/**
 * Stops at a known point: the first and third tasks have ended, and the second waits for an answer
 * that does not come. Its call is the one still planned, which is what the deadline, crash and
 * stop tests then act on.
 */
async function startWithHangingSource(): Promise<string> {
  scans.sources.trouble('highergov.api', { connection: 'hang' });
  const scanId = await startScan();
  await vi.waitFor(() => {
    expect(statuses(scanId)).toEqual(['completed', 'running', 'completed']);
    expect(calls().filter(({ status }) => status === 'planned')).toHaveLength(1);
  }, PATIENCE);
  return scanId;
}

test('one source fails and one hangs: the scan ends at its deadline, and its report says so', async () => {
  scans.sources.trouble('govcon.api', { status: 429, body: {} });
  const scanId = await startWithHangingSource();
  // The deadline is moved only now that the other two tasks are done; any sooner, it could cut
  // them off as well.
  moveDeadline(scanId, 100);
  const report = await endOf(scanId);

  expect(report).toMatchObject({
    lifecycle: 'completed',
    coverage: 'partial',
    coverageNote:
      'Federal search did not run: the daily source allowance was used up. State/local search did not run.',
    headline: expect.stringContaining('some searches did not run'),
    tasks: [
      { error: expect.stringContaining('GovCon allows no more requests') },
      { status: 'interrupted', error: expect.stringContaining('did not finish in time') },
      { status: 'completed', error: null },
    ],
  });
  // The web task still brought in candidates, so the scan counts as completed with partial
  // coverage, although the two other searches failed.
  expect(report.counts.uniqueCandidates).toBeGreaterThan(0);
  // The budget counts more than the calls to sources that have rows here, so the two numbers are
  // not equal.
  expect(report.budget?.calls).toBeGreaterThan(calls().length);
  expect(report.budget?.costMicros).toBeLessThanOrEqual(report.budget?.maxCostMicros ?? 0);
  await allRunsEnd();
  // The task is recorded as interrupted, while the run behind it is cancelled.
  expect(runs().find(({ id }) => id === report.tasks[1]?.runId)?.status).toBe('cancelled');
  // Only the call that hung is charged to the deadline. The source that refused had already
  // answered.
  expect(calls().filter(({ errorCode }) => errorCode === 'discovery_deadline_exceeded')).toHaveLength(1);
  expect(getDb().select().from(artifacts).all()).toEqual([]);
  expect(latestRfpScanReport(WORKSPACE)).toEqual(report);
});

test('however often it is asked for and woken, there is one scan, one run for each source and one reducer', async () => {
  // Three requests at once, two with the same key and one with another. All must get the same
  // scan: the repeated key finds its own, and the other key joins the scan that is under way.
  const [scanId = '', ...others] = await Promise.all(
    ['a', 'a', 'b'].map((requestKey) => startScan({ requestKey })),
  );
  expect(others).toEqual([scanId, scanId]);
  // Three wake-ups every 10 ms, none of them awaited, overlap with one another and with the scan's
  // own progress.
  const wakeUps = setInterval(() => {
    for (let left = 3; left > 0; left--) void dispatchRfpScan(WORKSPACE, scanId);
  }, 10);
  // The interval is cleared even if the wait fails, so that it does not go on into the next test.
  const report = await endOf(scanId).finally(() => clearInterval(wakeUps));
  await allRunsEnd();

  expect(runs().map(({ status }) => status)).toEqual(['completed', 'completed', 'completed', 'completed']);
  // A generation of 1 shows that the lease was taken once, so no second reducer got in despite the
  // wake-ups. After a crash the same field reads 2.
  expect(reductionOfScan(WORKSPACE, scanId)).toMatchObject({
    leaseGeneration: 1,
    inputRevision: observations().length,
  });
  // Home tells of the search, and of none of its parts.
  expect(runs().flatMap(({ runSummary }) => (runSummary?.silent ? [] : runSummary?.headline))).toEqual([
    expect.stringMatching(/^Found \d+ relevant RFPs$/),
  ]);
  expect(report.outcome).toBe('matches');
  expect(rfpScanGroup(WORKSPACE, scanId)).toMatchObject({
    finished: true,
    found: getDb().select().from(rfpOpportunities).all().length,
  });
  // The whole notice is kept for the assessment, and kept from the collector.
  expect(observations().find(({ sourceId }) => sourceId === 'govcon.api')?.fieldsJson.noticeText).toMatch(
    /last words/,
  );
  // `answerAsCollector` gives undefined for a request that is not a collector's, so it serves here
  // as the filter.
  expect(JSON.stringify(scans.models.requests.filter(answerAsCollector))).not.toMatch(/last words/);
  // The key still leads to its scan after the scan has ended; no new one is started.
  expect(await startRfpScan(WORKSPACE, { requestKey: 'a' })).toMatchObject({ scanId, isNew: false });

  const page = (cursor?: string) => listRfpScanResults({ workspaceId: WORKSPACE, scanId, cursor, limit: 9 });
  const keys: string[] = [];
  // `next` starts undefined, which asks for the first page, and null marks the end. The loop body
  // and its step both ask for the same page, so each page is read twice.
  for (let next: string | null | undefined; next !== null; next = page(next).nextCursor) {
    keys.push(...page(next).rows.map(({ key }) => key));
  }
  // Every candidate must turn up on one of the pages.
  expect(new Set(keys).size).toBe(report.counts.uniqueCandidates);
  // A cursor carries the revision it was made for, and one from another revision is refused rather
  // than continued.
  expect(() => page(Buffer.from('{"revision":"old"}').toString('base64url'))).toThrow('RFP results changed');
});

test('a scan that finds nothing has ended well, and says that it found nothing', async () => {
  const search = { name: 'web_search', input: { query: 'zeppelins', include_domains: ['empty.example'] } };
  scans.answer = ({ tools, body }) => {
    if (!tools.includes('web_search')) return undefined;
    // A conversation without a tool result yet gets the search, and the next request, which
    // carries the result, ends it. Requests without the search tool fall through to the usual
    // answers.
    return JSON.stringify(body.messages).includes('tool_result') ? ['Nothing.'] : [{ calls: [search] }];
  };
  const report = await endOf(await startScan({ products: 'zeppelins' }));
  expect(observations()).toEqual([]);
  // Finding nothing is an outcome of its own: the lifecycle is still completed, and the reducer
  // reports no error.
  expect(report).toMatchObject({
    lifecycle: 'completed',
    reducer: { error: null },
    outcome: 'no_candidates',
  });
});

test('after a crash between two pages the same reducer goes on, and publishes nothing twice', async () => {
  const cards = () => getDb().select().from(feedItems).all();
  let isStalled = false;
  scans.answer = () => {
    // Stays false until the first cards are stored, so the first page is assessed as usual. From
    // then on every model request stalls, which places the crash between two pages.
    isStalled = cards().length > 0;
    return isStalled ? [{ stall: true }] : undefined;
  };
  const scanId = await startScan({ products: 'aluminium signs' });
  await vi.waitFor(() => expect(isStalled).toBe(true), PATIENCE);
  const early = cards();
  // Cleared before the restart, or the resumed reducer would stall again.
  scans.answer = undefined;
  await scans.restart();
  const { counts, lifecycle } = await endOf(scanId);
  await allRunsEnd();

  expect(lifecycle).toBe('completed');
  // Still four runs: the reducer's own run was resumed and no new one was made for it.
  expect(runs()).toHaveLength(4);
  // The lease was taken a second time, but the selection was made once, so the second process goes
  // on with the pages of the first.
  expect(reductionOfScan(WORKSPACE, scanId)).toMatchObject({ leaseGeneration: 2, selectionRevision: 1 });
  expect(cards().length).toBeGreaterThan(early.length);
  // The cards from before the crash must still be there unchanged, among the new ones.
  expect(cards()).toEqual(expect.arrayContaining(early));
  // `existing` at 0 shows that nothing already published was met again as a known opportunity, and
  // `unprocessed` at 0 that no page was skipped.
  expect(counts).toMatchObject({ published_new: cards().length, existing: 0, unprocessed: 0 });
});

test('a computer that has slept during the assessment finishes it', async () => {
  // Only `Date` is faked, and it moves on with real time. Timers stay real, so the waits and the
  // engine work as usual.
  vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  let hasSlept = false;
  scans.answer = ({ prompt }) => {
    // The clock jumps ten minutes once, at the first request for an assessment. Without `hasSlept`
    // every later request would make it jump again.
    if (!hasSlept && prompt.includes('assessmentItems')) {
      hasSlept = true;
      vi.setSystemTime(Date.now() + 10 * 60_000);
    }
    // The request itself still gets the usual answer; only the time has changed under it.
    return undefined;
  };
  const { lifecycle, outcome } = await endOf(await startScan());
  expect([hasSlept, lifecycle, outcome]).toEqual([true, 'completed', 'matches']);
});

test('after a crash during the search, the lost call is made again and nothing else', async () => {
  const scanId = await startWithHangingSource();
  // The source works again before the restart, so that the second attempt can succeed.
  scans.sources.trouble('highergov.api', undefined);
  await scans.restart();
  const { outcome, coverageNote } = await endOf(scanId);
  expect({ outcome, coverageNote }).toEqual({ outcome: 'matches', coverageNote: undefined });
  // Keeps whatever is not a success at the first attempt. Just the lost call and its repeat may
  // remain, which shows that the finished searches were not made again.
  expect(calls().filter(({ attempt, status }) => attempt > 1 || status !== 'succeeded')).toMatchObject([
    { sources: ['highergov.api'], errorCode: 'interrupted' },
    { sources: ['highergov.api'], attempt: 2, status: 'succeeded' },
  ]);
  await allRunsEnd();
});

test('a stopped scan ends its runs, is never assessed, and makes room for the next', async () => {
  const scanId = await startWithHangingSource();
  const report = stopRfpScan(WORKSPACE, scanId);
  expect(report).toMatchObject({ lifecycle: 'cancelled', outcome: 'incomplete', phase: 'settled' });
  // Waking a stopped scan must start nothing. The three runs below are the collectors', so no
  // reducer was added.
  await dispatchRfpScan(WORKSPACE, scanId);
  expect(
    runs()
      .map(({ status }) => status)
      .toSorted(),
  ).toEqual(['cancelled', 'completed', 'completed']);
  // A second stop changes nothing and returns the same report.
  expect(stopRfpScan(WORKSPACE, scanId)).toEqual(report);
  // A cancelled scan no longer takes in new requests, so this one gets an ID of its own.
  expect(await startScan()).not.toBe(scanId);
});

test('a collector that never stops searching is stopped, and no search is made twice', async () => {
  let round = 0;
  scans.answer = ({ tools }) => {
    if (!tools.includes('web_search')) return undefined;
    const inputs = Array.from({ length: 20 }, (_, index) => ({ query: `bids for signs ${index}` }));
    // The first query is put in twice, which makes 21 calls with 20 different queries, all in a
    // single answer.
    return round++ === 0
      ? [{ calls: [inputs[0] ?? {}, ...inputs].map((input) => ({ name: 'web_search', input })) }]
      : ['Done.'];
  };
  await endOf(await startScan());
  const searches = calls().filter(({ toolName }) => toolName === 'web_search');
  // Fewer than 20 calls on record means that the limit cut in before all the different queries had
  // been made.
  expect(searches.length).toBeLessThan(20);
  // Each search on record has its own work unit key, so the repeated query was not made a second
  // time.
  expect(new Set(searches.map(({ workUnitKey }) => workUnitKey)).size).toBe(searches.length);
});

test('what the collectors’ models cost is the scan’s, and one that is led on leaves enough for the assessment', async () => {
  let rounds = 0;
  scans.answer = ({ tools }) => {
    if (!tools.includes('web_search')) return undefined;
    const search = { name: 'web_search', input: { query: 'bids for signs' } };
    // Rounds 0 to 20 would each search again at 60,000 input tokens, 1,260,000 in all, unless the
    // spending limit ends them sooner.
    return rounds++ > 20
      ? ['Done.']
      : [{ calls: [search] }, { usage: { inputTokens: 60_000, outputTokens: 100 } }];
  };
  const { budget, counts, coverageNote } = await endOf(await startScan());
  await allRunsEnd();
  const paid = getDb().select().from(llmUsage).all();
  // The recorded cost is multiplied by a million to compare it with the budget, which counts in
  // micros.
  const paidMicros = paid.reduce((sum, { cost }) => sum + cost * 1e6, 0);
  expect(paidMicros).toBeLessThan(budget?.maxCostMicros ?? 0);
  // With one digit of precision the ratio must lie within 0.05 of 1, so the scan's own count may
  // differ slightly from the recorded usage.
  expect((budget?.costMicros ?? 0) / paidMicros).toBeCloseTo(1, 1);
  // Nothing is left unprocessed, so the limit on the collector did kept enough back for the
  // assessment.
  expect(counts.unprocessed).toBe(0);
  expect(coverageNote).toMatch(/^Public web: .* spending limit\.$/);
});

test('a scan that is stopped between two pages keeps its cards, and neither asks nor publishes again', async () => {
  const cards = () => getDb().select().from(feedItems).all();
  const stopped = Promise.withResolvers<void>();
  let isHeld = false;
  scans.answer = (request) => {
    isHeld = cards().length > 0;
    // The held request gets a full answer once the promise resolves, so the model's reply arrives
    // after the scan has been stopped.
    return isHeld ? [{ pause: stopped.promise }, ...answerFriendly(request)] : undefined;
  };
  const scanId = await startScan({ products: 'aluminium signs' });
  await vi.waitFor(() => expect(isHeld).toBe(true), PATIENCE);
  const early = cards();
  const report = stopRfpScan(WORKSPACE, scanId);
  // Released only after the stop, so that a late answer really meets a cancelled scan.
  stopped.resolve();
  await allRunsEnd();
  // A restart resumes interrupted runs, and must not bring this scan back to life.
  await scans.restart();

  expect(report).toMatchObject({ lifecycle: 'cancelled', counts: { published_new: early.length } });
  // Neither the late answer nor the restart may alter the report that the stop returned.
  expect(reportOf(scanId)).toEqual(report);
  expect(cards()).toEqual(early);
  expect(runs().filter(({ status }) => status !== 'completed')).toMatchObject([{ status: 'cancelled' }]);
});

test('the pack’s daily search is one unattended scan for each time that it is due, at any hour', async () => {
  const daily = packPlaybooks(WORKSPACE, 'federal-rfp').find(({ trigger }) => trigger);
  const firing = { hookId: 'hook', cron: '0 7 * * 1-5', timezone: 'America/Chicago', playbook: daily };
  const fire = (time: string) =>
    startDefaultScheduledRfp({ workspaceId: WORKSPACE, ...firing }, new Date(`2026-03-02T${time}Z`));
  // Without a profile there is nothing to search for, so the scan is refused and the firing
  // rejects.
  await expect(fire('13:00:00')).rejects.toThrow('Say what your company sells');
  // This makes a profile of 6,000 characters, so a long text has to be accepted as well.
  upsertUserProfile({ workspaceId: WORKSPACE, profileText: 'signs '.repeat(1000) });
  await fire('13:00:00');
  const { scanId = '' } = latestRfpScanReport(WORKSPACE) ?? {};
  await endOf(scanId);
  // Five and a half hours later the schedule still goes back to the same due time, so the firing
  // finds the first scan, even though that has ended.
  expect(await fire('18:30:00')).toMatchObject({ scanId, isNew: false });
  for (const run of runs()) expect(run).toMatchObject({ triggerKind: 'schedule', triggeredBy: 'hook' });

  // The mail's own daily search comes soon after it. Whoever asks for a search gets a new one.
  const search = (requestKey: string) =>
    startRfpScan(WORKSPACE, { requestKey, scheduledBy: 'mail', researchProductContext: false });
  // The key differs from the schedule's, yet this daily request gets the scan that already exists
  // for the day.
  expect(await search('rfp-email-daily:pilot:2026-03-02')).toMatchObject({ groupId: scanId, isNew: false });
  const asked = await search('rfp-email:question');
  expect(asked.isNew).toBe(true);
  // Stopped here, so that this scan does not run on after the test.
  stopRfpScan(WORKSPACE, asked.groupId);
});

test('without a reducer a collector finds what it has searched in its own collection', async () => {
  setProgramFlag(WORKSPACE, 'programs.rfpScanReducer', false);
  const told: string[] = [];
  scans.answer = ({ tools, body }) => {
    // Only the federal collector searches: the other would add its own finds, sooner or later.
    const isFederal = JSON.stringify(body).includes('search only govcon.api');
    const name = isFederal && tools.find((tool) => tool.endsWith('search_rfps'));
    // Takes all that follows the first tool result in the serialized messages, or undefined if
    // there is none yet.
    const [, result] = /"tool_result"(.*)/.exec(JSON.stringify(body.messages)) ?? [];
    if (result) told.push(result);
    // The federal collector searches once. After that, and for every other request, the model
    // stalls, so no run ends and the collection can be looked at as it stands.
    return name && !result
      ? [{ calls: [{ name, input: { query: 'signs', sources: ['govcon.api'] } }] }]
      : [{ stall: true }];
  };
  const scanId = await startScan();
  // The backslash is expected because the result is JSON inside JSON, so its quotes are escaped.
  await vi.waitFor(() => expect(told.join()).toMatch(/staged.*"count\\":14.*canonicalKey/), PATIENCE);
  expect(told.join()).not.toMatch(/last words/);
  // All fourteen notices are collected, and none is assessed yet while the collectors stall.
  expect(reportOf(scanId).counts.unprocessed).toBe(14);
});

test('with scans switched off each scout runs on its own, and a refused key is told', async () => {
  setProgramFlag(WORKSPACE, 'programs.unifiedRfpScan', false);
  scans.sources.trouble('govcon.api', { status: 401, body: {} });
  scans.answer = ({ tools, body }) => {
    const name = tools.find((tool) => tool.endsWith('search_rfps'));
    const input = { query: 'signs', sources: ['govcon.api'] };
    // Searches once in each conversation, then ends it as soon as a tool result is there.
    return name && !JSON.stringify(body.messages).includes('tool_result')
      ? [{ calls: [{ name, input }] }]
      : ['Done.'];
  };
  const groupId = await startScan();
  await allRunsEnd();
  // This ID belongs to no scan, so the group is put together from the runs that carry it. Status
  // 401 from the source comes out as the kind `auth`, which the owner can put right.
  expect(rfpScanGroup(WORKSPACE, groupId)).toMatchObject({
    finished: true,
    runs: [{ label: 'federal' }, { label: 'state and local' }],
    sourceProblems: [{ label: 'GovCon', kind: 'auth' }],
  });
});
