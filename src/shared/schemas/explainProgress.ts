/*
 * Describes a progress report of a run: a list of steps, each with the chain of repairs made to
 * it, and totals beside them. The schema does not compare the totals with the list, so whoever
 * fills in the report has to count correctly.
 */
import { z } from 'zod';
import { WesVersionSchema } from './planVocabulary.ts';
import { RunStatusSchema } from './workflowRun.ts';
import { FailureClassSchema, RepairModeSchema } from './toolContract.ts';

/**
 * A repair without an `outcome` is valid, so readers must handle its absence.
 */
const ExplainedRepairSchema = z.object({
  eventId: z.string(),
  failureClass: FailureClassSchema,
  mode: RepairModeSchema,
  strategy: z.string(),
  outcome: z.enum(['fixed', 'still_failing', 'escalated', 'aborted']).optional(),
  /** One line for the owner. */
  summary: z.string(),
});
export type ExplainedRepair = z.infer<typeof ExplainedRepairSchema>;

/**
 * `repairChain` is required, so a step without repairs carries an empty array. `awaitingApproval`
 * is not tied to `status`: the schema accepts either without the other.
 */
const ExplainedStepSchema = z.object({
  stepId: z.string(),
  /** From 0. */
  ordinal: z.int().nonnegative(),
  goal: z.string(),
  toolName: z.string().optional(),
  status: z.enum(['pending', 'running', 'completed', 'failed', 'skipped', 'awaiting_approval', 'repaired']),
  repairChain: z.array(ExplainedRepairSchema),
  awaitingApproval: z.object({ reason: z.string(), requestedAt: z.string() }).optional(),
});
export type ExplainedStep = z.infer<typeof ExplainedStepSchema>;

/** How far a run has got, and which repairs that took. */
export const ExplainProgressSchema = z.object({
  wesVersion: WesVersionSchema,
  runId: z.string(),
  runStatus: RunStatusSchema,
  steps: z.array(ExplainedStepSchema),
  /** Also those of steps that are not listed. */
  totalRepairs: z.int().nonnegative(),
  successfulRepairs: z.int().nonnegative(),
  outstandingApprovals: z.int().nonnegative(),
  startedAt: z.string(),
  endedAt: z.string().optional(),
});
export type ExplainProgress = z.infer<typeof ExplainProgressSchema>;
