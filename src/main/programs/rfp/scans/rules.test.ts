/*
 * Checks the rules that hold a scan together: when discovery closes, which error a task keeps, who
 * may write under a reduction lease, how the budget adds up, and what the summary says. Before
 * each test a scan is stored with one running federal task and one reserved reduction, and the
 * tests then drive the real functions against that database. Lease and freeze tests pass their own
 * clock values, so they need no waiting. Several steps build on the ones before them within a
 * test, so their order matters.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { getDb, rfpScanReductions, rfpScans, rfpScanTasks, timestamp } from '#main/db/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { RFP_REDUCER_ORCHESTRATION, type RfpScanCounts, type RfpSourceReceipt } from '#shared/rfp/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { freezeRfpScanDiscovery } from './barrier.ts';
import { reserveRfpScanBudget, rfpScanBudgetUsed, settleRfpScanBudget } from './budget.ts';
import { confirmedRfpPreferences } from './profile.ts';
import {
  assertCurrentRfpReductionLease,
  checkpointRfpReduction,
  claimRfpReductionLease,
  heartbeatRfpReductionLease,
  settleRfpReduction,
} from './reducer/lease.ts';
import { countDispositions } from './results/projection.ts';
import { summarizeRfpResults, type SummarizedTask } from './results/summary.ts';
import { stopRfpScan } from './scanGroups.ts';
import { reconcileRfpScan } from './reconcile.ts';
import { tasksOfScan } from './scanRows.ts';
import { appendSourceReceipt, assertActive } from './sourceCalls.ts';

useTestDatabase();

const ofScan = { workspaceId: 'w', scanId: 'scan' };
/**
 * An hour ahead, so that real time does not pass it during a run; the freeze test hands in its own
 * moments around it.
 */
const DEADLINE = Date.now() + 3_600_000;

beforeEach(() => {
  const db = getDb();
  const row = { ...ofScan, createdAt: timestamp(), updatedAt: timestamp() };
  const profile = { orchestrationVersion: RFP_REDUCER_ORCHESTRATION };
  const report = { discoveryDeadlineAt: timestamp(DEADLINE) };
  db.insert(rfpScans)
    .values({ ...row, id: 'scan', requestKey: 'key', lifecycle: 'running', profile, report })
    .run();
  db.insert(rfpScanTasks)
    .values({ ...row, id: 'task', channel: 'federal', reservedRunId: 'run', runId: 'run', status: 'running' })
    .run();
  // The reduction starts out reserved and without an owner, so the lease test can make the first
  // claim.
  db.insert(rfpScanReductions)
    .values({
      ...row,
      id: 'r',
      attempt: 1,
      reservedRunId: 'reducer',
      status: 'reserved',
      phase: 'discovering',
    })
    .run();
});

test('exactly one caller closes discovery, and nothing is taken afterwards', () => {
  const freeze = (now: number) => freezeRfpScanDiscovery('w', 'scan', now);
  // One millisecond early, the task is still running and discovery stays open, so the task may
  // still take results.
  expect(freeze(DEADLINE - 1).ready).toBe(false);
  expect(assertActive('task', 'w').id).toBe('task');
  // The deadline itself already counts as passed. This call does the closing and gets the ids of
  // the runs that were cut off.
  expect(freeze(DEADLINE)).toEqual({ ready: true, closed: true, timedOut: true, runIds: ['run'] });
  // A second caller learns that discovery is ready, but with closed false and no run ids, so it
  // has nothing to stop again.
  expect(freeze(DEADLINE)).toEqual({ ready: true, closed: false, timedOut: false, runIds: [] });
  expect(() => assertActive('task', 'w')).toThrow('no longer active');
  // Puts the task back to running by force. It is still refused, with another message, which shows
  // that the closed discovery bars results and not just the task's status.
  getDb().update(rfpScanTasks).set({ status: 'running' }).run();
  expect(() => assertActive('task', 'w')).toThrow('late source results were not retained');
});

test('what the source said is told before the limit that the search then reached', () => {
  // The run brings an error of its own, so the task has three messages to choose from: this one
  // and those of the two receipts.
  storeQueuedRun({ id: 'run', workspaceId: 'w', status: 'completed', error: 'Cut short.' });
  const refused = { sourceId: 'highergov.api', attempt: 1, status: 'blocked' } as const;
  appendSourceReceipt('task', 'w', {
    ...refused,
    workUnitId: 'a',
    reasonCode: 'auth',
    message: 'Wrong key.',
  });
  // Has its own work unit, so it stands beside the refusal and does not replace it. It is also the
  // later of the two, yet must not win.
  const spent = { workUnitId: 'budget', reasonCode: 'budget_exhausted', message: 'Too dear.' };
  appendSourceReceipt('task', 'w', { ...refused, ...spent });
  reconcileRfpScan('w', 'scan');
  expect(tasksOfScan('scan')[0]).toMatchObject({ status: 'completed', error: 'Wrong key.' });
});

test('a lease that has expired, was taken over or was stopped allows no write', () => {
  // The clock is part of the lease details, so each check below states the moment at which it is
  // made.
  const held = (owner: string, generation: number, now: number) => {
    return { workspaceId: 'w', reductionId: 'r', owner, generation, now };
  };
  const claim = (owner: string, now: number) =>
    claimRfpReductionLease({ ...held(owner, 0, now), leaseMs: 1000 })?.generation;
  // All four guarded operations must refuse: three return false, while the assertion throws.
  const expectFenced = (lease: ReturnType<typeof held>) => {
    expect(heartbeatRfpReductionLease(lease)).toBe(false);
    expect(checkpointRfpReduction({ ...lease, phase: 'publishing', checkpoint: {} })).toBe(false);
    expect(settleRfpReduction({ ...lease, status: 'completed', report: {}, resultSnapshot: {} })).toBe(false);
    expect(() => assertCurrentRfpReductionLease({ ...lease, runId: null })).toThrow('publication was fenced');
  };
  // The claim asks for 1000 ms, yet at 9999 another owner is still turned away, so the lease
  // outlasts the time asked for.
  expect([claim('a', 0), claim('b', 9999)]).toEqual([1, undefined]);
  expect(checkpointRfpReduction({ ...held('a', 1, 9999), phase: 'selecting', checkpoint: {} })).toBe(true);
  // Expired exactly at 10 000. The checkpoint written at 9999 succeeded but did not extend the
  // lease.
  expectFenced(held('a', 1, 10_000));

  // The same owner claims again and gets generation 2. That fences its own earlier generation, so
  // the owner's name alone is not enough.
  expect(claim('a', 10_000)).toBe(2);
  expectFenced(held('a', 1, 10_001));
  // The right generation with the wrong owner is refused as well.
  expectFenced(held('b', 2, 10_001));
  assertCurrentRfpReductionLease({ ...held('a', 2, 10_001), runId: null });

  // Stopping the scan ends a lease that was valid a moment ago at the same clock value, and later
  // claims get nothing.
  stopRfpScan('w', 'scan');
  expectFenced(held('a', 2, 10_001));
  expect(claim('c', 99_999)).toBeUndefined();
});

test('the budget holds to the unit, counts what was lost, and charges nothing twice', () => {
  const reserve = (workUnitKey: string, costMicros: number, attempt = 1) =>
    reserveRfpScanBudget({
      ...ofScan,
      runId: 'run',
      phase: 'assessment',
      workUnitKey,
      attempt,
      costMicros,
      calls: 1,
      maxCostMicros: 100,
      maxCalls: 3,
    });
  // 60 and 40 come to exactly the maximum of 100, which is allowed.
  const [a, b] = [reserve('a', 60), reserve('b', 40)];
  // One unit more is refused on cost; with 2 of 3 calls taken, the call limit is not what stops
  // it.
  expect(() => reserve('c', 1)).toThrow(expect.objectContaining({ dimension: 'cost' }));
  // The same key and attempt return the first reservation, marked as not created, so a repeated
  // request reserves nothing more.
  expect(reserve('a', 60)).toEqual({ ...a, created: false });
  expect(() => reserve('a', 0, 0)).toThrow('Invalid RFP budget attempt');

  const spent = {
    workspaceId: 'w',
    reservationId: b.id,
    status: 'settled',
    costMicros: 10,
    calls: 1,
  } as const;
  // Settling brings b down from 40 to 10. Repeating the same settlement changes nothing and
  // returns false, while other figures throw.
  expect([settleRfpScanBudget(spent), settleRfpScanBudget(spent)]).toEqual([true, false]);
  expect(() => settleRfpScanBudget({ ...spent, costMicros: 0 })).toThrow('already settled');
  // The outcome of a is not known, so its full 60 stays charged.
  settleRfpScanBudget({ workspaceId: 'w', reservationId: a.id, status: 'unknown' });
  reserve('c', 30);
  // 60 for a, 10 for b and 30 for c make 100, with one call each.
  expect(rfpScanBudgetUsed('w', 'scan')).toEqual({ costMicros: 100, calls: 3 });
  // It costs nothing, but would be the fourth call of three.
  expect(() => reserve('d', 0)).toThrow(expect.objectContaining({ dimension: 'calls' }));
});

describe('the summary', () => {
  const receipt = (fields: Partial<RfpSourceReceipt> = {}): RfpSourceReceipt => {
    const unit = { sourceId: 'govcon.api', workUnitId: 'q', attempt: 1, recordedAt: '' };
    return { ...unit, status: 'succeeded', ...fields };
  };
  // Needs a work unit of its own; with the same one and an equal attempt, it would replace the
  // succeeded receipt in latestReceipts.
  const quota = receipt({ workUnitId: 'other', status: 'blocked', reasonCode: 'source_quota_exhausted' });
  // Limited, but by the deadline, so it does not count as reached. As the only receipt it gives
  // coverage none and the outcome unavailable.
  const cutOff = receipt({ status: 'limited', reasonCode: 'discovery_deadline_exceeded' });

  test.each<[string, Partial<RfpScanCounts>, Partial<SummarizedTask>, object]>([
    [
      'a retry that succeeded',
      { uniqueCandidates: 2, rejected: 2 },
      { sourceReceipts: [receipt({ attempt: 2 }), receipt({ status: 'failed' })] },
      {
        coverage: 'unknown',
        outcome: 'no_matches',
        headline: 'Reviewed 2 candidates — none met your criteria',
      },
    ],
    [
      'a further page',
      { published_new: 1 },
      { sourceReceipts: [receipt({ nextCursor: 'more' })] },
      { coverage: 'partial', headline: 'Found 1 relevant RFP — more results may exist' },
    ],
    [
      'a card that was not saved',
      { published_new: 2, publication_failed: 1 },
      { sourceReceipts: [receipt()] },
      { outcome: 'incomplete', accountingComplete: false },
    ],
    [
      'an allowance that ran out on the way',
      {},
      { sourceReceipts: [receipt(), quota] },
      { coverageNote: 'Federal: 1 of 2 searches skipped because the daily GovCon allowance was used up.' },
    ],
    ['a collector that never searched', {}, {}, { outcome: 'incomplete' }],
    [
      'a source that never answered',
      {},
      { status: 'interrupted', sourceReceipts: [cutOff] },
      { coverage: 'none', outcome: 'unavailable' },
    ],
  ])('of %s', (_, counts, fields, expected) => {
    // A completed task with a run but no receipts is the base case, which alone makes the outcome
    // incomplete; each row overrides what it needs.
    const task: SummarizedTask = {
      status: 'completed',
      runId: 'run',
      channel: 'federal',
      sourceRole: 'federal',
      expectedSources: ['govcon.api'],
      sourceReceipts: [],
      ...fields,
    };
    // The scan has no candidates, so countDispositions supplies a zero for each disposition before
    // the row's own counts are laid over it. toMatchObject checks just the fields that the row
    // names.
    expect(summarizeRfpResults({ ...countDispositions('scan'), ...counts }, [task], true)).toMatchObject(
      expected,
    );
  });
});

test('the longest time that the owner has said they need to respond counts', () => {
  const facts = ['10 days', '21 days', '400 days', '30 working days'].map((time) => {
    return { type: 'bid_policy', text: `Needs at least ${time} to respond to a bid` };
  });
  // 21 beats 10, while 400 days and the 30 working days are both passed over. The threshold of 70
  // comes back although no fact mentions one.
  expect(confirmedRfpPreferences(facts)).toEqual({ minimumResponseDays: 21, threshold: 70 });
});
