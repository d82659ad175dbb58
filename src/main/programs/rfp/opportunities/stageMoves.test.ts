/*
 * Walks one opportunity from publication to a won bid against a test database, and then checks the
 * backfill of older feed cards. The steps of the first test build on each other through a single
 * row, so their order matters: each expectation relies on the stage and deadline that the calls
 * before it left. Between the owner's moves the source publishes again, to show which changes are
 * announced and that the stage, decision and linked draft survive.
 */
import { expect, test } from 'vitest';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { unseenAmendment } from '#shared/rfp/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { opportunityByKey, pipelineCounts, requireOpportunity } from './opportunityRows.ts';
import { backfillRfpOpportunities, promoteRfpFeedItem } from './promotion.ts';
import {
  linkProposalArtifact,
  recordOutcome,
  reopenOpportunity,
  setBidDecision,
  transitionStage,
} from './stageMoves.ts';

useTestDatabase();

const card = { workspaceId: 'w', title: 'Roof', dedupKey: 'k', runId: null, playbookId: null };
/**
 * The dedup key is the same each time, so a second call updates the first call's row instead of
 * adding one. The score 81.6 is expected back as matchScore 82.
 */
function publish(responseDeadline: string) {
  promoteRfpFeedItem({ ...card, feedItemId: 'f', payload: { responseDeadline, score: 81.6 } });
  return opportunityByKey('w', 'k')!;
}

test('a bid walks its stages, and the source changes none of that', () => {
  const { id } = publish('2031-03-01');
  // Before any decision a moved deadline is taken over without being announced.
  expect(unseenAmendment(publish('2031-03-05').payload)).toBeUndefined();
  // One bid decision leaves three entries in the history, one for each step up to pursuing.
  expect(setBidDecision(id, 'bid').stageHistory).toMatchObject([{}, {}, { to: 'pursuing' }]);
  for (const decision of ['bid', 'no_bid'] as const) {
    setBidDecision(id, decision);
    expect(reopenOpportunity(id)).toMatchObject({ stage: 'discovered', bidDecision: 'undecided' });
  }
  setBidDecision(id, 'bid');
  linkProposalArtifact(id, 'a');
  // The same day written with a time is no amendment, yet this spelling is stored, as the message
  // below shows.
  expect(unseenAmendment(publish('2031-03-05T00:00:00Z').payload)).toBeUndefined();
  // Published twice on purpose: a repeat with the same deadline must not wipe out the amendment
  // that is still unseen.
  publish('2031-04-01');
  const moved = publish('2031-04-01');
  expect(moved).toMatchObject({
    stage: 'drafting',
    bidDecision: 'bid',
    proposalArtifactId: 'a',
    matchScore: 82,
  });
  expect(unseenAmendment(moved.payload)).toBe('Response deadline moved 2031-03-05T00:00:00Z → 2031-04-01');
  expect(pipelineCounts('w')).toEqual({
    bucketNew: 0,
    bucketInProgress: 1,
    bucketSubmitted: 0,
    proposals: 0,
  });

  expect(() => reopenOpportunity(id)).toThrow('(stage is drafting)');
  expect(() => recordOutcome(id, 'won')).toThrow('only be recorded from submitted');
  transitionStage(id, 'submitted');
  // The decision is accepted after submission, but the stage stays where it is.
  expect(setBidDecision(id, 'no_bid').stage).toBe('submitted');
  expect(recordOutcome(id, 'won').stage).toBe('won');
  expect(() => transitionStage(id, 'review')).toThrow('won → review (legal: none — terminal)');
  expect(() => requireOpportunity(id, 'other')).toThrow('no longer exists');
});

test('cards from before the table get their rows, once', () => {
  // The card without a key cannot be given a row and is counted as skipped in both runs below.
  for (const dedupKey of ['k', null])
    upsertRecordFeedItem({ ...card, dedupKey, recordType: 'rfp_opportunity', payload: {} });
  expect(backfillRfpOpportunities('w')).toEqual({ promoted: 1, skipped: 1 });
  // The keyed card has its row by now and is counted neither as promoted nor as skipped.
  expect(backfillRfpOpportunities('w')).toEqual({ promoted: 0, skipped: 1 });
});
