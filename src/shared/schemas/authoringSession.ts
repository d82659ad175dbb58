import { z } from 'zod';
import { ApprovalPolicySchema } from './approvalPolicy.ts';
import { AuthoringStateSchema, type AuthoringState } from './authoringState.ts';
import { ChainRehearsalStatusSchema, ChainRehearsalSummarySchema } from './chainRehearsal.ts';
import { AuthoringCompileDiagnosticsSchema } from './compileDiagnostics.ts';
import { DraftPlanSchema } from './draftPlan.ts';
import { FailureContextSchema } from './failureContext.ts';
import { LogicalPlanSchema } from './logicalPlan.ts';
import { _OutputJudgeVerdictInlineSchema } from './outputJudgeVerdict.ts';
import { PhysicalPlanSchema } from './physicalPlan.ts';
import { PlaybookDraftSchema } from './playbookDraft.ts';
import { SemanticCompileResultSchema } from './semanticCompileResult.ts';
import { SemanticPlanSchema } from './semanticPlan.ts';
import { SessionRequirementsSchema } from './sessionRequirements.ts';
import { WorkSpecSchema } from './workSpec.ts';

/** In characters; the whole goal stays in the intent's `raw`. */
export const AUTHORING_INTENT_OBJECTIVE_MAX_LEN = 2000;

/** It counts the characters of the title in the header of the authoring screen. */
export const AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN = 80;

/** The states in which a session can still be worked on. */
export const OPEN_STATES: readonly AuthoringState[] = ['drafting', 'awaiting_repair', 'ready'];

export const StageGateSchema = z.enum(['draft', 'compiled']);
export type StageGate = z.infer<typeof StageGateSchema>;

/** One playbook being drafted from the owner's words. */
export const AuthoringSessionSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  createdBy: z.string(),
  createdAt: z.string(),
  lastActivityAt: z.string(),
  state: AuthoringStateSchema,
  /** Its `sessionId` is that of the planner's chat. */
  intent: WorkSpecSchema.shape.intent.extend({
    playbookDisplayTitle: z.string().optional(),
    /** Of a forked playbook: a fingerprint of each field that its owner may change while the session is open. */
    editedFrom: z.record(z.string(), z.string()).optional(),
  }),
  workSpec: WorkSpecSchema.optional(),
  logicalPlan: LogicalPlanSchema.optional(),
  physicalPlanSnapshot: PhysicalPlanSchema.optional(),
  compileDiagnostics: AuthoringCompileDiagnosticsSchema.optional(),
  chatSessionId: z.string(),
  /** The playbook that the session made, or was forked from. */
  promotedPlaybookId: z.string().optional(),
  promotedAt: z.string().optional(),
  intendedApprovalPolicy: ApprovalPolicySchema.default('interactive'),
  promoteLeaseOwner: z.string().optional(),
  promoteLeaseExpiresAt: z.string().optional(),
  /** -1 before the first event. */
  lastEventSequence: z.int().min(-1),
  /** Every edit names the revision that its author saw, and raises it. */
  revision: z.int().nonnegative(),
  playbookDraft: PlaybookDraftSchema.optional(),
  requirements: SessionRequirementsSchema.optional(),
  draftPlan: DraftPlanSchema.optional(),
  /** Turns of the planner in a row that ended without a usable plan. */
  draftAttemptCount: z.int().nonnegative().default(0),
  chainRehearsalRunId: z.string().optional(),
  chainRehearsalRevision: z.int().nonnegative().optional(),
  chainRehearsalStatus: ChainRehearsalStatusSchema.optional(),
  chainRehearsalSummary: ChainRehearsalSummarySchema.optional(),
  chainRehearsalCompletedAt: z.string().optional(),
  outputJudgeVerdict: _OutputJudgeVerdictInlineSchema.optional(),
  outputJudgeRunId: z.string().optional(),
  sourceRunId: z.string().optional(),
  failureContext: FailureContextSchema.optional(),
  pinnedFailureStepId: z.string().optional(),
  semanticPlan: SemanticPlanSchema.optional(),
  semanticCompileResult: SemanticCompileResultSchema.optional(),
  readinessRuleVersion: z.string(),
  authoringMode: z.enum(['semantic_ir', 'legacy']),
  activeCompileSessionId: z.string().nullable().default(null),
  /** The owner confirms the draft before anything is compiled. */
  pacedAuthoring: z.boolean().default(false),
  pendingStageGate: StageGateSchema.optional(),
});
export type AuthoringSession = z.infer<typeof AuthoringSessionSchema>;

/** A session in a list: without its plans, which are most of its size. */
export type ListedAuthoringSession = Omit<
  AuthoringSession,
  'logicalPlan' | 'physicalPlanSnapshot' | 'semanticPlan' | 'semanticCompileResult' | 'compileDiagnostics'
>;
