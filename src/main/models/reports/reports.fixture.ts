/*
 * Writes the records that the report tests need, with defaults for what a test does not care
 * about. Runs, costs and cards are inserted straight into the database, and fields given by the
 * test override the defaults. Rooms are different: they are not rows but come from a provider of
 * the room usage contract, while requests, responsibilities and questions that refer to them are
 * rows again.
 */
import { provide } from '#main/contracts/service.ts';
import { roomUsageSource, type ReportedRoom } from '#main/contracts/usageSources.ts';
import {
  feedItems,
  getDb,
  knowledgeGapSignals,
  llmUsage,
  programRoomRequests,
  programRoomResponsibilities,
  workflowRuns,
} from '#main/db/index.ts';
import type { RecordedQuestion } from './usageGroups.ts';

type Run = typeof workflowRuns.$inferInsert;

/** Records of the workspace "w", at a time that a test names. */

export function addRun(run: Partial<Run> & Pick<Run, 'startTime'>): void {
  // Unless told otherwise, this is a completed run of "ann" that names no room.
  const id = crypto.randomUUID();
  getDb()
    .insert(workflowRuns)
    .values({ id, workspaceId: 'w', agentId: 'ann', status: 'completed', ...run })
    .run();
}

export function addCost(usage: Partial<typeof llmUsage.$inferInsert> & { createdAt: string }): void {
  // A call costs 1 dollar by default and names neither an agent nor a room.
  const call = { model: 'm', inputTokens: 1, outputTokens: 1, cost: 1 };
  getDb()
    .insert(llmUsage)
    .values({ id: crypto.randomUUID(), workspaceId: 'w', ...call, ...usage })
    .run();
}

export function addCard(payload: Record<string, unknown>, createdAt: string): void {
  // The same fresh id serves as item key and dedup key, so two cards with equal payloads remain
  // two cards.
  const id = crypto.randomUUID();
  const card = { itemKey: id, topic: 't', headline: 'h', teaser: '', recordType: 'room_result' };
  getDb()
    .insert(feedItems)
    .values({ id, workspaceId: 'w', dedupKey: id, ...card, payload, createdAt })
    .run();
}

/** The rooms and questions of the workspace. */
export function provideRooms(
  rooms: (Partial<ReportedRoom> & { id: string })[],
  {
    requested = {},
    responsible = {},
    questions = [],
  }: {
    /** Run id to room id. */
    requested?: Record<string, string>;
    /** Responsibility id to room id. */
    responsible?: Record<string, string>;
    questions?: RecordedQuestion[];
  } = {},
): void {
  // A later call takes the place of the earlier provider, so a test can start from no rooms and
  // set its own. The rows inserted below are added to those already there.
  provide(roomUsageSource, {
    // Other workspaces get no rooms. The test's fields are spread last, so a program id such as
    // "program of r" applies only when none is given.
    listRooms: (workspaceId) =>
      workspaceId === 'w'
        ? rooms.map((room) => ({
            programId: `program of ${room.id}`,
            executorAgentId: `lead of ${room.id}`,
            name: `Room ${room.id}`,
            limitCredits: 0,
            outcomeSources: [],
            ...room,
          }))
        : [],
  });
  // The run id doubles as the id of the request and of the client's request, which allows one
  // request for each run.
  for (const [runId, roomId] of Object.entries(requested)) {
    const request = {
      kind: 'conversation',
      objective: 'Work',
      requesterKind: 'local_user' as const,
      acceptedAt: '',
    };
    getDb()
      .insert(programRoomRequests)
      .values({ ...request, id: runId, clientRequestId: runId, workspaceId: 'w', roomId, runId })
      .run();
  }
  for (const [id, roomId] of Object.entries(responsible)) {
    // The plan's fields are placeholders to fill the row; what the tests rely on is the link from
    // the responsibility to its room.
    const plan = {
      setupId: 's',
      setupRevision: 1,
      planJson: {},
      planHash: '',
      physicalPlanHash: '',
      playbookId: id,
    };
    const job = { responsibilityKey: id, kind: 'operational' as const, title: id, accountableAgentId: 'ann' };
    getDb()
      .insert(programRoomResponsibilities)
      .values({ ...plan, ...job, id, workspaceId: 'w', programId: 'p', roomId, createdAt: '', updatedAt: '' })
      .run();
  }
  // The recorded question brings its own agent, run, kind and time, and the text is the same for
  // all of them.
  for (const asked of questions) {
    getDb()
      .insert(knowledgeGapSignals)
      .values({ id: crypto.randomUUID(), workspaceId: 'w', question: 'Which?', ...asked })
      .run();
  }
}
