import { z } from 'zod';
import { agentRuntimeConfigSchema } from '../schemas/agentRuntimeConfig.ts';
import { roomSetupItemSchema } from './setupCards.ts';

/** What a room was asked for: it decides which tools the run that answers may use. */
export const programRoomRequestKindSchema = z.enum([
  'finite_preparation',
  'conversation',
  'source_review',
  'setup',
  'workflow',
]);
export type ProgramRoomRequestKind = z.infer<typeof programRoomRequestKindSchema>;

const programRoomRequestStateSchema = z.enum([
  'accepted',
  'working',
  'needs_approval',
  'needs_input',
  'paused',
  'interrupted',
  'completed',
  'failed',
  'cancelled',
]);
export type ProgramRoomRequestState = z.infer<typeof programRoomRequestStateSchema>;

const programRoomRequesterSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('local_user'), accountId: z.string().nullable() }),
  z.object({ kind: z.literal('responsibility'), responsibilityId: z.guid(), accountId: z.null() }),
]);
export type ProgramRoomRequester = z.infer<typeof programRoomRequesterSchema>;

/** For whom a run acts. Always derived from its stored request, or compared with it. */
export const programRoomExecutionScopeSchema = z.object({
  roomId: z.guid(),
  programId: z.string().min(1),
  requestId: z.guid(),
  sessionId: z.string().min(1),
  requester: programRoomRequesterSchema,
});
export type ProgramRoomExecutionScope = z.infer<typeof programRoomExecutionScopeSchema>;

/** The teammate, runtime and models that work was accepted with. */
export const agentRuntimeSnapshotSchema = z.strictObject({
  version: z.literal(1),
  config: agentRuntimeConfigSchema,
  adapterVersion: z.literal('tavrin-native-v1'),
  actor: z.strictObject({ id: z.string(), name: z.string(), avatar: z.string() }),
  modelPolicy: z.strictObject({
    override: z.string().nullable(),
    agentPreferredModel: z.string().nullable(),
    workspaceDefaultModel: z.string().nullable(),
  }),
  taskClass: z.enum(['conversation', 'finite_preparation', 'source_review', 'card', 'setup', 'workflow']),
});
export type AgentRuntimeSnapshot = z.infer<typeof agentRuntimeSnapshotSchema>;

/** A question that the run must ask before anything follows from its work. */
export const roomRequiredReviewSchema = z.strictObject({
  question: z.string().trim().min(1).max(4000),
  options: z.array(z.string().trim().min(1).max(200)).max(4).optional(),
});
export type RoomRequiredReview = z.infer<typeof roomRequiredReviewSchema>;

const objectiveSchema = z.string().trim().min(1).max(40_000);
const cardTargetSchema = z.object({
  kind: z.literal('record'),
  id: z.string(),
  revision: z.int().positive(),
});
const artifactTargetSchema = z.object({ id: z.guid(), revision: z.string() });
const setupEventSchema = z.enum(['open', 'event', 'close']);
export type RoomSetupEvent = z.infer<typeof setupEventSchema>;

const roomRequestStopSchema = z.object({
  cause: z.enum(['budget', 'stopped']),
  resumable: z.boolean(),
  remainingCredits: z.number().nullable().optional(),
  neededCredits: z.number().optional(),
  /** When it goes on by itself: something did not answer that it needs. */
  goesOnAt: z.string().optional(),
});
export type RoomRequestStop = z.infer<typeof roomRequestStopSchema>;

export const programRoomRequestSchema = z.object({
  id: z.guid(),
  roomId: z.guid(),
  programId: z.string().min(1),
  acceptanceSequence: z.int().positive(),
  clientRequestId: z.guid(),
  kind: programRoomRequestKindSchema,
  objective: objectiveSchema,
  background: z.boolean().optional(),
  /** The room took up this card by itself, or posts what was approved there: the owner has said nothing here. */
  unasked: z.boolean().optional(),
  /** The room started this turn itself: its objective is a receipt, not the owner's message. */
  setupEvent: setupEventSchema.optional(),
  /** The set-up cards under its reply. Only listings carry them. */
  setupItems: z.array(roomSetupItemSchema).optional(),
  nextSteps: z.array(z.string()).optional(),
  execution: agentRuntimeSnapshotSchema.nullable().optional(),
  target: cardTargetSchema.extend({ title: z.string() }).optional(),
  artifactTarget: artifactTargetSchema.extend({ title: z.string() }).optional(),
  /** The document that the run has published. */
  artifact: artifactTargetSchema.extend({ title: z.string() }).nullable().optional(),
  /** What the owner clicked or typed on a card; shown in place of the objective. */
  displayText: z.string().optional(),
  followups: z
    .array(
      z.object({
        clientRequestId: z.guid(),
        content: z.string(),
        at: z.string(),
        state: z.enum(['queued', 'applied', 'needs_attention']),
      }),
    )
    .optional(),
  stop: roomRequestStopSchema.optional(),
  requester: programRoomRequesterSchema,
  runId: z.string().min(1),
  state: programRoomRequestStateSchema,
  acceptedAt: z.string(),
  startedAt: z.string().nullable(),
  completedAt: z.string().nullable(),
  output: z.string().nullable(),
  error: z.string().nullable(),
  costUsd: z.number().min(0),
});
export type ProgramRoomRequest = z.infer<typeof programRoomRequestSchema>;

/** What the window may ask of a room. Stamps, set-up turns and background work are the main process's own. */
export const submitRoomRequestInputSchema = z.object({
  workspaceId: z.string().min(1),
  programId: z.string().min(1),
  /** One for each distinct input, kept while a failed send is retried. */
  clientRequestId: z.guid(),
  objective: objectiveSchema,
  kind: programRoomRequestKindSchema.exclude(['setup', 'workflow']).optional(),
  target: cardTargetSchema.optional(),
  artifactTarget: artifactTargetSchema.optional(),
  agentId: z.string().min(1).optional(),
  modelOverride: z.string().min(1).optional(),
  contextRefs: z
    .array(
      z.object({
        type: z.enum(['agent', 'artifact', 'playbook', 'guideline', 'context_file']),
        id: z.string(),
      }),
    )
    .max(50)
    .optional(),
  requiredReview: roomRequiredReviewSchema.optional(),
  /** The reply carries answers to the card's questions. */
  cardAnswers: z.boolean().optional(),
  displayText: z.string().trim().max(40_000).optional(),
});
export type SubmitRoomRequestInput = z.infer<typeof submitRoomRequestInputSchema>;
