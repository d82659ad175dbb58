import { z } from 'zod';
import type { Hold } from '../heldWork.ts';
import type { RunStatus } from '../schemas/runStatus.ts';

export const ROOM_BACKGROUND_INTERVALS = [15, 30, 60, 240, 1440] as const;
export const roomBackgroundIntervalSchema = z.literal(ROOM_BACKGROUND_INTERVALS);
export const roomBackgroundDailyAtSchema = z
  .string()
  .regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/, 'Give the time as HH:MM.');

const probeSchema = z.object({
  checkedAt: z.string(),
  status: z.enum(['no_change', 'source_error', 'new_work_waiting', 'new_work']),
  detail: z.string().optional(),
});
export type RoomBackgroundProbe = z.infer<typeof probeSchema>;

const pendingPageSchema = z.object({ since: z.string().optional(), cursor: z.string() });
export type PendingSourcePage = z.infer<typeof pendingPageSchema>;

/** One message of a page of search results. */
export interface SourceHit {
  messageId: string;
  threadId: string;
  actor: string;
  title: string;
  occurredAt: string;
  snippet: string;
}

/** What the owner has accepted for a room's background checks, and how far the checks have come. */
export const roomBackgroundPolicySchema = z.object({
  /** False both when the owner has switched checks off and while they are held. */
  enabled: z.boolean(),
  /** A run that was admitted under another one is refused. */
  revision: z.int(),
  intervalMinutes: roomBackgroundIntervalSchema,
  dailyAt: roomBackgroundDailyAtSchema.optional(),
  hookId: z.string(),
  scopeFingerprint: z.string(),
  /** The part of that scope which a new release cannot change. */
  ownerScopeFingerprint: z.string().optional(),
  /** Why checks are off, unless the owner switched them off. */
  holdReason: z.string().optional(),
  lastAdmittedAt: z.string().optional(),
  lastRunId: z.string().optional(),
  lastSelectedKind: z.enum(['review_source', 'follow_up', 'goal_plan', 'goal_work']).optional(),
  /** The first of the latest checks that did not finish; gone once one has. */
  unfinishedRunId: z.string().optional(),
  /** The latest check's run, where something outside of it made it fail. */
  excusedRunId: z.string().optional(),
  goalWorkEnabled: z.boolean().default(false),
  goalLastPlannedFingerprint: z.string().optional(),
  followThroughEnabled: z.boolean().default(false),
  adoptedWorkflowIds: z.array(z.string()).default([]),
  /** No check reads mail from more than a day before it. */
  firstProbeAt: z.string().optional(),
  lastSuccessfulProbeAt: z.string().optional(),
  probeFailures: z.int().default(0),
  lastProbe: probeSchema.optional(),
  pendingPages: z.array(pendingPageSchema).default([]),
});
export type RoomBackgroundPolicy = z.infer<typeof roomBackgroundPolicySchema>;

/** What is left out stays as it is. */
export const roomBackgroundSettingsSchema = z.object({
  enabled: z.boolean(),
  intervalMinutes: roomBackgroundIntervalSchema.optional(),
  dailyAt: roomBackgroundDailyAtSchema.optional(),
  goalWorkEnabled: z.boolean().optional(),
  followThroughEnabled: z.boolean().optional(),
});
export type RoomBackgroundSettings = z.infer<typeof roomBackgroundSettingsSchema>;

export interface RoomBackgroundStop {
  /** Another for every stop, so that a dismissal hides only this one. */
  key: string;
  kind: 'off' | 'failed' | 'held';
  reason: string;
  runId: string | null;
}

export interface RoomBackgroundCheck {
  runId: string;
  startedAt: string;
  finishedAt: string | null;
  status: RunStatus;
  summary: string;
  /** In dollars. */
  cost: number | null;
}

export interface RoomBackgroundView {
  supported: boolean;
  /** The room has an inbox to check. Without one, checks only do goal work. */
  sourceSupported: boolean;
  configured: boolean;
  enabled: boolean;
  intervalMinutes: RoomBackgroundPolicy['intervalMinutes'];
  dailyAt: string;
  /** Why no check can run now. */
  reason: string | null;
  /** `reason` is that the goal, guardrails or source changed: turning checks on again accepts that. */
  scopeChanged: boolean;
  pausedCheck: boolean;
  adoptedWorkflowIds: string[];
  goalWorkEnabled: boolean;
  /** Why the guardrails rule goal work out. */
  goalWorkBlock: string | null;
  followThroughSupported: boolean;
  followThroughEnabled: boolean;
  stop: RoomBackgroundStop | null;
  /** Newest first. Only checks that started a run. */
  recentChecks: RoomBackgroundCheck[];
  /** What the checks wait for, although they are on. */
  held: Hold | null;
  activity: {
    state: 'scheduled' | 'checking' | 'needs_input' | 'waiting' | 'paused' | 'off';
    detail: string;
  };
  nextCheckAt: string | null;
  lastProbe: RoomBackgroundProbe | null;
  lastRunId: string | null;
  lastRequestId: string | null;
}

/** The run that a check admitted, or the sentence that says why it started none. */
export interface RoomCheckOutcome {
  runId: string | null;
  skipped: string | null;
}

interface PlannedWorkView {
  id: string;
  title: string;
  status: 'planned' | 'working' | 'blocked' | 'completed' | 'cancelled';
  blockReason: string | null;
  createdAt: string;
  updatedAt: string;
}

export interface RoomGoalTaskView extends PlannedWorkView {
  kind: 'prepare_room_artifact';
  evidenceKind: 'artifact' | 'record';
  evidenceId: string;
  evidenceRevision: string;
  reason: string;
  expectedArtifact: string;
  plannerRunId: string;
  workerRunId: string | null;
  artifactId: string | null;
}

export interface RoomNextActionView extends PlannedWorkView {
  kind: 'finish_draft';
  cardId: string;
  nextStep: string;
  eligibleAt: string;
  originRunId: string;
  lastRunId: string | null;
}
