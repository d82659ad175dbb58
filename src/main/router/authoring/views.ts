/*
 * Lets a page read and change an authoring session: its plan, steps, workflow graph, requirements
 * and output preview. Input is checked against the schemas first, then the handler makes one call
 * into the authoring module and passes its result back, so no state is kept here between calls.
 * The graph and the step configuration build on `ofEditor`, the rest on `ofSession`. Many edits
 * carry an expected revision, and those of the graph and the configuration a fingerprint too, so a
 * caller needs these values before it can write.
 */
import { z } from 'zod';
import {
  answerCompileQuestion,
  authoringSessionService,
  editWorkflowGraph,
  generateRealOutputPreview,
  getOutputPreview,
  planView,
  recompileSemantic,
  removeStepFromDraft,
  rethinkPlan,
  stepConfiguration,
  stepStateService,
  updateStepConfiguration,
  workflowGraph,
} from '#main/authoring/index.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { SessionRequirementsSchema } from '#shared/schemas/sessionRequirements.ts';
import { StepConfigurationPatchSchema } from '#shared/schemas/stepConfiguration.ts';
import { WorkflowGraphCommandSchema } from '#shared/schemas/workflowGraph.ts';
import { inWorkspace } from '../procedure.ts';
import { ofSession } from './guards.ts';

/**
 * Extended by the edits that depend on a known state of the session. The number is mandatory and
 * must be whole and not negative: 0 and 7 pass, -1 and 1.5 are refused before the handler runs.
 * The comparison with the session itself isn't made here.
 */
const Guarded = z.object({ expectedRevision: z.int().nonnegative() });

/** The two editors check the workspace themselves. */
const ofEditor = inWorkspace.input(z.object({ authoringSessionId: z.string() }));
/**
 * Inputs add up along the chain, so a handler built on this gets `workspaceId`,
 * `authoringSessionId` and `operationId` in one object.
 */
const ofOperation = ofEditor.input(z.object({ operationId: z.string() }));

/**
 * Built once because `viewProcedures` lists it under two names. Both keys hold the same procedure,
 * so a change to its input or handler reaches the callers of either.
 */
const saveStepConfiguration = ofOperation
  .input(Guarded.extend({ expectedOperationFingerprint: z.string(), patch: StepConfigurationPatchSchema }))
  .mutation(({ input }) => updateStepConfiguration(input));

/**
 * The keys are the names that callers use. `touch`, `recordFixAttempt`, `answerCompileQuestion`,
 * `recompileSemantic` and `generateOutputPreview` ask for no expected revision. In `proposeStep`,
 * `proposedBy` may be left out, and any value but 'user_edit' is refused.
 */
export const viewProcedures = {
  planView: ofSession.query(({ input }) => planView(input.authoringSessionId)),

  listSteps: ofSession.query(({ input }) => stepStateService.list(input.authoringSessionId)),

  getWorkflowGraph: ofEditor.query(({ input }) => workflowGraph(input.authoringSessionId, input.workspaceId)),

  editWorkflowGraph: ofEditor
    .input(Guarded.extend({ expectedPlanFingerprint: z.string(), command: WorkflowGraphCommandSchema }))
    .mutation(({ input }) => editWorkflowGraph(input)),

  getStepConfigurationSchema: ofOperation.query(({ input }) =>
    stepConfiguration(input.authoringSessionId, input.workspaceId, input.operationId),
  ),

  saveStepConfiguration,
  updateStepConfiguration: saveStepConfiguration,

  setRequirements: ofSession
    .input(Guarded.extend({ requirements: SessionRequirementsSchema }))
    .mutation(({ input: { authoringSessionId, requirements, expectedRevision } }) =>
      authoringSessionService.setRequirements(authoringSessionId, requirements, expectedRevision),
    ),

  updatePlaybookDisplayTitle: ofSession
    .input(Guarded.extend({ playbookDisplayTitle: z.string() }))
    .mutation(({ input: { authoringSessionId, playbookDisplayTitle, expectedRevision } }) =>
      authoringSessionService.updatePlaybookDisplayTitle(
        authoringSessionId,
        playbookDisplayTitle,
        expectedRevision,
      ),
    ),

  touch: ofSession.mutation(({ input }) => authoringSessionService.touchActivity(input.authoringSessionId)),

  proposeStep: ofSession
    .input(
      Guarded.extend({ step: PhysicalStepSchema, proposedBy: z.literal('user_edit').default('user_edit') }),
    )
    .mutation(({ input: { authoringSessionId, step, expectedRevision, proposedBy } }) =>
      stepStateService.proposeStep(authoringSessionId, step, { expectedRevision, proposedBy }),
    ),

  removeStep: ofSession
    .input(Guarded.extend({ stepId: z.string() }))
    .mutation(({ input }) => removeStepFromDraft(input)),

  recordFixAttempt: ofSession
    .input(z.object({ stepId: z.string() }))
    .mutation(({ input }) => stepStateService.recordFixAttempt(input.authoringSessionId, input.stepId)),

  answerCompileQuestion: ofSession
    .input(z.object({ questionId: z.string(), toolName: z.string(), field: z.string(), value: z.json() }))
    .mutation(({ input }) => answerCompileQuestion(input.authoringSessionId, input)),

  recompileSemantic: ofSession.mutation(({ input }) => recompileSemantic(input.authoringSessionId)),

  rethinkPlan: ofSession
    .input(Guarded.extend({ reason: z.string().optional() }))
    .mutation(({ input }) => rethinkPlan(input)),

  generateOutputPreview: ofSession.mutation(({ input: { authoringSessionId, workspaceId } }) =>
    generateRealOutputPreview({ sessionId: authoringSessionId, workspaceId }),
  ),

  getOutputPreview: ofSession.query(({ input }) => getOutputPreview(input.authoringSessionId)),
};
