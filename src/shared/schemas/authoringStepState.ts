import { z } from 'zod';
import { AuthoringStepStateSchema } from './authoringState.ts';
import { FailureHistoryEntrySchema } from './failureHistory.ts';
import { ObservationEvidenceSchema } from './observationEvidence.ts';
import { PhysicalStepSchema } from './physicalStep.ts';
import { ValidationEvidenceSchema } from './validationEvidence.ts';
import { ValidationTierSchema } from './computeValidationTier.ts';

/** Why a step that passed its test may no longer do what it did. */
export const StaleReasonSchema = z.enum([
  'integration_health',
  'goal_edited',
  'requirements_edited',
  'compile_errors_appeared',
]);
export type StaleReason = z.infer<typeof StaleReasonSchema>;

/** How a step was last put to the test. */
export const ValidationModeSchema = z.enum([
  'none',
  'dispatch_only',
  'fixture_validated',
  'sandbox_validated',
  'mocked',
  'live_side_effect',
  'binding_validated',
  'failed',
]);
export type ValidationMode = z.infer<typeof ValidationModeSchema>;

/** The owner looked at the output of one test and found it right. */
export const UserConfirmationSchema = z.object({
  runId: z.string(),
  outputHash: z.string(),
  confirmedAt: z.string(),
  note: z.string().optional(),
  auto: z.literal(true).optional(),
});
export type UserConfirmation = z.infer<typeof UserConfirmationSchema>;

/** A tool that was replaced after a failed test. */
export const RepairTraceEntrySchema = z.object({
  originalTool: z.string(),
  replacedAt: z.string(),
  originalErrorCode: z.string().optional(),
  replacedBy: z.string().optional(),
});
export type RepairTraceEntry = z.infer<typeof RepairTraceEntrySchema>;

/** A repair that is offered for a failed step. Its fixed inputs are laid over the step's; the rest replaces. */
export const StepPatchSchema = PhysicalStepSchema.pick({
  toolName: true,
  connectionId: true,
  staticInputs: true,
  inputSources: true,
});
export type StepPatch = z.infer<typeof StepPatchSchema>;

export const AuthoringStepStateRecordSchema = z.object({
  authoringSessionId: z.string(),
  stepId: z.string(),
  ordinal: z.int().nonnegative(),
  state: AuthoringStepStateSchema,
  proposedBy: z.enum(['planner_agent', 'user_edit', 'auto_repair']),
  lastTestRunId: z.string().optional(),
  /** `acknowledged_skip`: the owner accepted a write step without trying it for real. */
  lastTestStatus: z.enum(['succeeded', 'failed', 'skipped', 'acknowledged_skip']).optional(),
  lastTestAt: z.string().optional(),
  /** Absent until the step is compiled. */
  physicalStepSnapshot: PhysicalStepSchema.optional(),
  blockingErrorIds: z.array(z.string()).default([]),
  staleReason: StaleReasonSchema.optional(),
  staleSince: z.string().optional(),
  consecutiveFailureCount: z.int().nonnegative().default(0),
  /** Automatic repair leaves the step alone. */
  userEdited: z.boolean().default(false),
  lastTestCostUsd: z.number().nonnegative().default(0),
  testCostHistory: z
    .array(z.object({ runId: z.string(), ts: z.string(), costUsd: z.number().nonnegative() }))
    .optional(),
  compileFixAttempts: z.int().nonnegative().default(0),
  validationMode: ValidationModeSchema.default('none'),
  /** Worked out whenever the row is read, never stored. */
  validationTier: ValidationTierSchema.default('untested'),
  validationEvidence: ValidationEvidenceSchema.optional(),
  /** The oldest comes first. */
  failureHistory: z.array(FailureHistoryEntrySchema).default([]),
  userConfirmation: UserConfirmationSchema.optional(),
  lastOutputHash: z.string().optional(),
  repairTrace: z.array(RepairTraceEntrySchema).default([]),
  observationEvidence: ObservationEvidenceSchema.optional(),
});
export type AuthoringStepStateRecord = z.infer<typeof AuthoringStepStateRecordSchema>;
