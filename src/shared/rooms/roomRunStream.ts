/*
 * Declares, as zod schemas, what a run's stream carries: a snapshot of the whole state, or one
 * agent event. The attempt schema is nested in the event data, and both are nested in the
 * snapshot, so an event in `replay` has the same shape as one that comes alone. The static types
 * are inferred from the schemas, so a change to a schema changes them too.
 */
import { z } from 'zod';
import { PendingInputSchema } from '../schemas/pendingInput.ts';
import { RunStatusSchema } from '../schemas/workflowRun.ts';
import { agentRuntimeSnapshotSchema } from './roomRequest.ts';

export const roomRunInputSchema = z.object({
  workspaceId: z.string(),
  programId: z.string(),
  requestId: z.string(),
  runId: z.string(),
});
export type RoomRunInput = z.infer<typeof roomRunInputSchema>;

/**
 * Loose, so keys that are not named here survive parsing instead of being stripped.
 */
const attemptSchema = z.looseObject({
  id: z.string(),
  runId: z.string(),
  stepId: z.string(),
  correlationId: z.string(),
  parentAttemptId: z.string().nullable(),
  attemptNumber: z.int(),
  agentId: z.string(),
  backend: z.string(),
  startedAt: z.string(),
  endedAt: z.string().nullable(),
});
export type RoomRunAttempt = z.infer<typeof attemptSchema>;

const eventDataSchema = z.object({
  attempt: attemptSchema,
  /** Counts from 1 in each attempt. */
  sequence: z.int().positive(),
  event: z.looseObject({ type: z.string() }),
});
export type RoomRunEventData = z.infer<typeof eventDataSchema>;

export const roomRunSnapshotSchema = z.object({
  kind: z.literal('snapshot'),
  scope: roomRunInputSchema.extend({ roomId: z.string() }),
  /** Names one life of the run's live stream. */
  streamId: z.string(),
  /** Grows by one with every event and change. */
  revision: z.int(),
  replay: z.array(eventDataSchema),
  replayTruncated: z.boolean(),
  source: z.looseObject({
    content: z.string(),
    execution: agentRuntimeSnapshotSchema.nullable(),
    completed: z.boolean(),
    trace: z.array(z.unknown()),
  }),
  /** The newest comes first. */
  attempts: z.array(attemptSchema),
  liveAvailable: z.boolean(),
  run: z.object({
    status: RunStatusSchema,
    error: z.string().nullable(),
    cost: z.number(),
    pendingInput: PendingInputSchema.nullable(),
    /** The run waits for an answer to a question that cannot be read. */
    gateUnavailable: z.boolean(),
    approvalSteps: z.array(z.object({ id: z.string(), name: z.string() })),
  }),
});
export type RoomRunSnapshot = z.infer<typeof roomRunSnapshotSchema>;

/**
 * Takes its position fields from the snapshot, so an event can be compared with a snapshot by the
 * same scope, stream and revision.
 */
export interface RoomRunEvent extends Pick<RoomRunSnapshot, 'scope' | 'streamId' | 'revision'> {
  kind: 'agent_event';
  data: RoomRunEventData;
}

/**
 * Testing `kind` narrows a packet to one of the two shapes.
 */
export type RoomRunPacket = RoomRunSnapshot | RoomRunEvent;
