import { and, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, programRoomRequests, workflowRuns } from '#main/db/index.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import { findRoomRecord } from '../store/records.ts';

/** The card that a run must publish again, as it was when the run was accepted. */
export interface RoomResultBinding {
  id: string;
  revision: number;
  requestId: string;
}

const storedBindingSchema = z.tuple([z.object({ id: z.string(), revision: z.number() }), z.string()]);

export function canonicalRoomResultBinding(workspaceId: string, runId: string): RoomResultBinding | null {
  const run = getDb()
    // The inputs hold the room's whole history.
    .select({ parts: sql<string>`json_extract(inputs, '$.roomResultUpdate', '$.roomRequestId')` })
    .from(workflowRuns)
    .where(
      and(eq(workflowRuns.id, runId), eq(workflowRuns.workspaceId, workspaceId), sql`json_valid(inputs)`),
    )
    .get();
  const parts: unknown[] = run ? JSON.parse(run.parts) : [null];
  if (parts[0] === null) return null;
  const { data } = storedBindingSchema.safeParse(parts);
  if (!data) throw new Error('Invalid persisted room result binding.');
  const [card, requestId] = data;

  const request = getDb()
    .select({ id: programRoomRequests.id })
    .from(programRoomRequests)
    .where(
      and(
        eq(programRoomRequests.id, requestId),
        eq(programRoomRequests.runId, runId),
        eq(programRoomRequests.workspaceId, workspaceId),
      ),
    )
    .get();
  if (!request) throw new Error('This item run has no durable room request.');
  return { ...card, requestId };
}

/** Later changes of the card leave the receipt standing. */
export const carriesReceipt = (
  { lastResolution: receipt, revision }: RoomResult,
  runId: string,
  binding: Omit<RoomResultBinding, 'id'>,
): boolean =>
  receipt?.runId === runId &&
  receipt.requestId === binding.requestId &&
  receipt.acceptedRevision === binding.revision &&
  receipt.publishedRevision <= revision;

/** Whether the run's card shows that the run has published it, or has left it unchanged on purpose. */
export function matchingRoomResolutionReceipt(
  workspaceId: string,
  programId: string,
  runId: string,
): boolean {
  const binding = canonicalRoomResultBinding(workspaceId, runId);
  const card = binding && findRoomRecord(workspaceId, programId, binding.id);
  return !!card && carriesReceipt(card.result, runId, binding);
}
