/*
 * Checks the rules that the tables leave to SQLite: what a deletion takes along, empties or
 * refuses, which duplicates are rejected, and how numbers are given by a trigger. Each test fills
 * a fresh database with the smallest rows that the constraints allow, parents before children,
 * then deletes or updates through Drizzle and reads back what is left. The order of the deletions
 * matters within a test, since an earlier one must not already have removed what a later one is to
 * prove.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it } from 'vitest';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import * as tables from './all.ts';

const now = '2026-01-01T00:00:00.000Z';
/**
 * Columns that many tables share. Drizzle skips keys that a table lacks, such as `lastModified`
 * for an opportunity, so one object serves them all. Since the id is `a` throughout, a reference
 * to `a` means the one parent row of that test; keys after the spread override these.
 */
const row = { id: 'a', workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };

let db: QueryBuilder;
// A new database for each test lets the id `a` be used again and the reference numbers begin at 1.
beforeEach(() => {
  ({ db } = createTestDatabase());
});

const run = { ...row, agentId: 'x', startTime: now };
const scan = { ...row, requestKey: 'k', profile: {}, lifecycle: 'running' as const };
/**
 * Needs the scan `a` to be inserted first. It has a `reservedRunId` but no `runId`, so it can
 * stand without any run; the first test adds the run itself.
 */
const reduction = {
  ...row,
  scanId: 'a',
  attempt: 1,
  reservedRunId: 'r1',
  status: 'running' as const,
  phase: 'selecting',
};

it('deletes what hangs from a run, and keeps what must outlive it', () => {
  const { workflowRuns, runSteps, runStepExecutions, agentExecutionAttempts, runCommands } = tables;
  db.insert(workflowRuns).values(run).run();
  db.insert(runSteps).values({ id: 's', runId: 'a', name: 'Step', type: 'action' }).run();
  // Names only its step, not the run, so it can vanish with the run only through the step: run
  // `a`, then step `s`, then execution `e`.
  db.insert(runStepExecutions).values({ id: 'e', runStepId: 's' }).run();
  const attempt = {
    workspaceId: 'w',
    runId: 'a',
    stepId: 's',
    agentId: 'x',
    correlationId: 'c',
    backend: 'tavrin',
    adapterVersion: 'v',
    configDigest: 'd',
    startedAt: now,
  };
  db.insert(agentExecutionAttempts)
    .values([
      { ...attempt, id: 'first', attemptNumber: 1 },
      { ...attempt, id: 'inner', attemptNumber: 2, parentAttemptId: 'first' },
    ])
    .run();
  db.insert(runCommands).values({ id: 'c', runId: 'a', type: 'steer', createdAt: now }).run();
  db.insert(tables.rfpScans).values(scan).run();
  db.insert(tables.rfpScanReductions)
    .values({ ...reduction, runId: 'a' })
    .run();

  // Only `first` is named, yet `inner` has to go too, through `parentAttemptId`. This comes before
  // the run is deleted, so that the run's own deletion cannot be what removed it.
  db.delete(agentExecutionAttempts).where(eq(agentExecutionAttempts.id, 'first')).run();
  expect(db.select().from(agentExecutionAttempts).all()).toEqual([]);

  db.delete(workflowRuns).run();
  for (const table of [runSteps, runStepExecutions, runCommands]) {
    expect(db.select().from(table).all()).toEqual([]);
  }
  // If the reduction itself were gone, `get()` would give undefined and `toBeNull` would fail. The
  // line thus proves both that the row is still there and that its link is empty.
  expect(db.select().from(tables.rfpScanReductions).get()?.runId).toBeNull();
});

it('keeps a promotion when its chat takes the authoring session along, and loses it with its playbook', () => {
  const { chatSessions, authoringSessions, playbooks, playbookSources, playbookPromotionHistory } = tables;
  db.insert(chatSessions).values(row).run();
  db.insert(tables.chatMessages)
    .values({ ...row, sessionId: 'a', role: 'user' })
    .run();
  db.insert(authoringSessions)
    .values({ ...row, createdBy: 'user', lastActivityAt: now, intentJson: {}, chatSessionId: 'a' })
    .run();
  db.insert(playbooks)
    .values({ ...row, name: 'P' })
    .run();
  db.insert(playbookSources)
    .values({ ...row, playbookId: 'a', mcpId: 'm', sourceTypeId: 't', label: 'L' })
    .run();
  const promotion = { promotionVersion: 1, compiledFromHash: 'h', wesVersion: 'v', promotedBy: 'user' };
  db.insert(playbookPromotionHistory)
    .values({ ...promotion, id: 'h', playbookId: 'a', authoringSessionId: 'a', promotedAt: now })
    .run();

  // One deletion works through two levels: the chat takes its messages and the authoring session,
  // and the loss of the session empties the link in the promotion. The playbook is still there, so
  // the promotion must be too.
  db.delete(chatSessions).run();
  expect(db.select().from(tables.chatMessages).all()).toEqual([]);
  expect(db.select().from(authoringSessions).all()).toEqual([]);
  expect(db.select().from(playbookPromotionHistory).get()?.authoringSessionId).toBeNull();
  db.delete(playbooks).run();
  expect(db.select().from(playbookPromotionHistory).all()).toEqual([]);
  expect(db.select().from(playbookSources).all()).toEqual([]);
});

it('frees documents of a deleted vault, claims of a deleted entity and feedback of a deleted message', () => {
  const { knowledgeVaults, knowledgeDocs, knowledgeEntities, knowledgeClaims } = tables;
  db.insert(knowledgeVaults)
    .values({ ...row, name: 'V', rootPath: '/v' })
    .run();
  db.insert(knowledgeDocs)
    .values({ ...row, title: 'D', sourceVaultId: 'a' })
    .run();
  db.delete(knowledgeVaults).run();
  expect(db.select().from(knowledgeDocs).get()?.sourceVaultId).toBeNull();

  db.insert(knowledgeEntities)
    .values({ ...row, type: 'tool', canonicalName: 'E', lastSeenAt: now })
    .run();
  const claim = { ...row, predicate: 'uses', statement: 'S', lastReinforcedAt: now };
  // The same entity is subject and object, so a single deletion has to empty both columns of one
  // row.
  db.insert(knowledgeClaims)
    .values({ ...claim, subjectEntityId: 'a', objectEntityId: 'a' })
    .run();
  db.delete(knowledgeEntities).run();
  expect(db.select().from(knowledgeClaims).get()).toMatchObject({
    subjectEntityId: null,
    objectEntityId: null,
  });

  const { inboxMailboxes, inboxMessages, inboxFeedback } = tables;
  const room = { ...row, programId: 'p', account: 'me@example.com' };
  db.insert(inboxMailboxes)
    .values({ ...room, connectionId: 'c' })
    .run();
  const message = { messageId: 'm', threadId: 't', receivedAt: now, gmailUnread: true, gmailInInbox: true };
  db.insert(inboxMessages)
    .values({ ...room, ...message, mailboxId: 'a', state: 'new', stateChangedAt: now })
    .run();
  db.insert(inboxFeedback)
    .values({ ...room, scope: 'message', kind: 'not_for_me', messageRowId: 'a' })
    .run();
  // A mailbox that still has messages cannot be deleted. The messages have to go first, and their
  // feedback then stays with an empty link.
  expect(() => db.delete(inboxMailboxes).run()).toThrow(/FOREIGN KEY/);
  db.delete(inboxMessages).run();
  expect(db.select().from(inboxFeedback).get()?.messageRowId).toBeNull();
});

it('takes an equal command of the owner for a duplicate only while the first waits', () => {
  const { workflowRuns, runCommands } = tables;
  db.insert(workflowRuns).values(run).run();
  // The id differs from call to call while `dedupeKey` stays the same, so a UNIQUE error can come
  // only from the key.
  const approve = (id: string) =>
    db
      .insert(runCommands)
      .values({ id, runId: 'a', type: 'approve', createdAt: now, dedupeKey: 'a:s:approve:0' })
      .run();
  approve('first');
  expect(() => approve('second')).toThrow(/UNIQUE/);
  // Marks `first` as consumed, which frees its key: `third` is accepted although the earlier row
  // is still in the table.
  db.update(runCommands).set({ consumedAt: now }).run();
  approve('third');
  expect(db.select({ id: runCommands.id }).from(runCommands).all()).toEqual([
    { id: 'first' },
    { id: 'third' },
  ]);
});

it('lets a scan have one live reduction and as many finished ones as it needs', () => {
  const { rfpScanReductions } = tables;
  db.insert(tables.rfpScans).values(scan).run();
  db.insert(rfpScanReductions).values(reduction).run();
  // The id, the attempt and the reserved run all differ from the first reduction, so what collides
  // is that both are `running` for the same scan. Once the first is `failed`, the very same row
  // goes in.
  const next = { ...reduction, id: 'b', attempt: 2, reservedRunId: 'r2' };
  expect(() => db.insert(rfpScanReductions).values(next).run()).toThrow(/UNIQUE/);
  db.update(rfpScanReductions).set({ status: 'failed' }).run();
  db.insert(rfpScanReductions).values(next).run();
  // A scan cannot be deleted while reductions refer to it, not even finished ones.
  expect(() => db.delete(tables.rfpScans).run()).toThrow(/FOREIGN KEY/);
});

it('numbers the opportunities of each workspace on its own, once and for all', () => {
  const { rfpOpportunities } = tables;
  const add = (id: string, workspaceId: string) =>
    db
      .insert(rfpOpportunities)
      .values({ ...row, id, workspaceId, dedupKey: id, title: id })
      .run();
  add('a1', 'a');
  add('a2', 'a');
  add('b1', 'b');
  // Leaves one row in workspace `a`. Numbering by the count of rows would now give 2 again, which
  // `a2` already has; `a3` must get 3.
  db.delete(rfpOpportunities).where(eq(rfpOpportunities.id, 'a1')).run();
  add('a3', 'a');
  const { id, refNumber } = rfpOpportunities;
  expect(db.select({ id, refNumber }).from(rfpOpportunities).all()).toEqual([
    { id: 'a2', refNumber: 2 },
    { id: 'b1', refNumber: 1 },
    { id: 'a3', refNumber: 3 },
  ]);
});
