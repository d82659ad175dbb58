/*
 * Shows a session's semantic plan as a graph and applies edits to it. An edit is tried on the plan
 * in memory and compiled first; only an accepted result is written, together with its compile
 * result and steps, and then the stored plan is compiled once more. graphOf serves both the view
 * and the edit, so an edit is judged by the same revision, fingerprint and editable flag that a
 * reader is given. Removing a step takes a path of its own, because sessions without a matching
 * operation have only the step to remove.
 */
import { randomUUID } from 'node:crypto';
import { ServiceError } from '#main/lib/index.ts';
import { synthesizeLogicalPlan } from '#main/plans/index.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import type { SemanticCompileResult } from '#shared/schemas/semanticCompileResult.ts';
import { withoutOperation } from '#shared/schemas/semanticPlan.ts';
import type {
  WorkflowGraph,
  WorkflowGraphCommand,
  WorkflowGraphEditResult,
} from '#shared/schemas/workflowGraph.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { materializeSemanticPhysicalPlan } from '../pipeline/materialize.ts';
import {
  compileForSession,
  isCompileBlockedByDraft,
  runSemanticCompileAndMaterialize,
  type SemanticCompileOutcome,
} from '../pipeline/semanticCompile.ts';
import {
  PLAN_CHANGED_MESSAGE,
  semanticPlanFingerprint,
  setSemanticCompileResult,
  setSemanticPlan,
  withEditedFields,
} from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { readSessionHead } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { readEditedDraft, refusingErrors, type EditedDraft } from './editedDraft.ts';
import { applyWorkflowGraphCommand } from './graphCommands.ts';

/**
 * Gives the first reason that applies, or undefined when the graph can be edited. The first check
 * also establishes that a plan exists, which the archetype check below it needs.
 */
function readOnlyReason({ session, isClosed, isBusy }: EditedDraft): string | undefined {
  if (session.authoringMode !== 'semantic_ir' || !session.semanticPlan) {
    return 'This workflow is edited through the Plan or conversation.';
  }
  if (session.semanticPlan.archetype === 'evidence_document') {
    return 'This workflow uses managed stage definitions. Edit its stages through the Plan or conversation.';
  }
  if (!session.requirements)
    return 'Complete the task requirements in Plan before adding or connecting steps.';
  if (isCompileBlockedByDraft(session)) return 'Confirm the draft in Plan before adding or connecting steps.';
  if (isClosed) return 'Edit the saved workflow as a draft first.';
  return isBusy ? 'Finish or cancel the active build before changing the workflow.' : undefined;
}

/**
 * Bindings and output fields come from the steps' physical snapshots, not from the plan. A step
 * without a snapshot gets an empty binding list and no output field.
 */
function graphOf(draft: EditedDraft): WorkflowGraph {
  const { revision, semanticPlan } = draft.session;
  const reason = readOnlyReason(draft);
  return {
    revision,
    fingerprint: semanticPlan && semanticPlanFingerprint(semanticPlan),
    operations: semanticPlan?.operations ?? [],
    editable: reason === undefined,
    reason,
    bindings: Object.fromEntries(
      draft.steps.map(({ stepId, physicalStepSnapshot: step }) => [stepId, step?.inputSources ?? []]),
    ),
    outputFields: Object.fromEntries(
      draft.steps.flatMap(({ stepId, physicalStepSnapshot: step }) =>
        step?.outputKey ? [[stepId, step.outputKey]] : [],
      ),
    ),
  };
}

export const workflowGraph = (sessionId: string, workspaceId: string): WorkflowGraph =>
  graphOf(readEditedDraft(sessionId, workspaceId));

/**
 * Throws unless the trial compile fully carries the command, and otherwise returns a physical plan
 * that is certain to be there. It runs before anything is written, so a refusal leaves the session
 * as it was.
 */
function acceptedPlan(preflight: SemanticCompileResult, command: WorkflowGraphCommand, newId: string) {
  const { physicalPlan, status, errors, questions } = preflight;
  // A lenient compiler passes over an operation that it cannot bind.
  const isPassedOver = command.kind === 'add_step' && !physicalPlan?.steps.some(({ id }) => id === newId);
  if (
    !physicalPlan ||
    isPassedOver ||
    status !== 'compiled' ||
    errors.some(({ severity }) => severity === 'hard')
  ) {
    // A hard error is preferred to whichever came first. In the message a question outranks both,
    // since it tells the user what to answer.
    const error = errors.find(({ severity }) => severity === 'hard') ?? errors[0];
    throw new ServiceError(
      'BAD_REQUEST',
      questions[0]?.prompt ??
        error?.message ??
        'This step is not supported by the current plan. Ask Tavrin to finish its configuration first.',
    );
  }
  // The command took the edge out of the plan, yet the compiled step may still depend on the
  // source. Saving would then report a disconnect that the workflow does not show, so it is
  // refused.
  if (
    command.kind === 'disconnect' &&
    physicalPlan.steps.find(({ id }) => id === command.targetId)?.dependsOn?.includes(command.sourceId)
  ) {
    throw new ServiceError(
      'BAD_REQUEST',
      'This prerequisite is required by the compiler for this operation. Change the operation in Plan or ask Tavrin to revise it.',
    );
  }
  return physicalPlan;
}

/**
 * The materialization error comes first, then the compile error, and a draft that still awaits
 * confirmation is named before the status is looked at.
 */
function messageAfter({ status, pacedBlocked, ...outcome }: SemanticCompileOutcome): string {
  const failure = outcome.materializationError ?? outcome.compileError;
  if (failure) return failure;
  if (pacedBlocked) return 'Saved to the draft. Confirm the draft before compiling.';
  return status === 'compiled'
    ? 'Workflow saved and recompiled. Changed steps need another test.'
    : 'Saved to the draft. Review the Plan tab to finish configuration.';
}

/** Nothing is awaited from the checks to the end of the recompile, so no other edit can come between. */
export function editWorkflowGraph(edit: {
  workspaceId: string;
  authoringSessionId: string;
  expectedRevision: number;
  expectedPlanFingerprint: string;
  command: WorkflowGraphCommand;
}): WorkflowGraphEditResult {
  const {
    workspaceId,
    authoringSessionId: sessionId,
    expectedRevision,
    expectedPlanFingerprint,
    command,
  } = edit;
  const draft = readEditedDraft(sessionId, workspaceId);
  const { session } = draft;
  const { semanticPlan } = session;
  // The reason is empty only when the graph is editable. The plan and requirements tests in the
  // next condition repeat what readOnlyReason has checked, so that the types below are known to be
  // present.
  const { reason = '', editable, revision, fingerprint, bindings, outputFields } = graphOf(draft);
  if (!editable || !semanticPlan || !session.requirements)
    throw new ServiceError('PRECONDITION_FAILED', reason);
  // Both must match what the caller last saw: the revision stands for the session, the fingerprint
  // for the content of the plan.
  if (revision !== expectedRevision || fingerprint !== expectedPlanFingerprint) {
    throw new ServiceError('CONFLICT', PLAN_CHANGED_MESSAGE);
  }

  // Made before the command is applied, because acceptedPlan later looks for this id among the
  // compiled steps to tell whether an added step was passed over.
  const newId = `manual_${randomUUID()}`;
  const change = refusingErrors('Invalid workflow change', () =>
    applyWorkflowGraphCommand(semanticPlan, command, newId, bindings, outputFields),
  );
  const compile = { sessionId, workspaceId, requirements: compilerRequirementsOf(session.requirements) };
  // A trial compile on the changed plan, which is not stored yet. Its result is kept and written
  // below.
  const preflight = refusingErrors('The compiler could not apply this change.', () =>
    compileForSession(session, { ...compile, plan: withEditedFields(change.plan, change) }),
  );
  const physicalPlan = acceptedPlan(preflight, command, newId);

  // The plan, its compile result and the steps are written in one callback and share one queue.
  // The expected revision and fingerprint go along to setSemanticPlan as well.
  const plan = writeAndPublish((tx, queue) => {
    const seen = { expectedRevision, expectedPlanFingerprint };
    const stored = setSemanticPlan(sessionId, change.plan, { ...change, ...seen }, queue);
    setSemanticCompileResult(sessionId, preflight, queue);
    // The head revision is read here, after the two writes above, so that it takes in any change
    // they made to it. The previous steps come from the session as it was read before the edit.
    materializeSemanticPhysicalPlan({
      sessionId,
      physicalPlan,
      logicalPlan: synthesizeLogicalPlan(physicalPlan.steps),
      expectedRevisionAtStart: readSessionHead(tx, sessionId).revision,
      previousSteps: session.semanticCompileResult?.physicalPlan?.steps,
      queue,
    });
    return stored;
  });
  // Works from the stored plan, after the write has ended. A failure it reports becomes the
  // message while `saved` stays true, since the edit itself is already kept.
  const outcome = runSemanticCompileAndMaterialize({ ...compile, plan });
  return {
    saved: true,
    compileStatus: outcome.status,
    message: messageAfter(outcome),
    revision: getById(sessionId).revision,
  };
}

/** The step's operation leaves the plan with it: else the next compile would bring the step back. */
export function removeStepFromDraft(edit: {
  authoringSessionId: string;
  stepId: string;
  expectedRevision: number;
}) {
  const { authoringSessionId: sessionId, stepId } = edit;
  const { authoringMode, semanticPlan, requirements, workspaceId } = getById(sessionId);
  // A step counts as planned only when an operation of the semantic plan has the same id. All
  // others are handled by the step service alone.
  const isPlanned =
    authoringMode === 'semantic_ir' && semanticPlan?.operations.some(({ id }) => id === stepId);
  if (!isPlanned || !semanticPlan || !requirements)
    return stepStateService.removeStep(sessionId, stepId, edit);
  // Worked out before the removal, so that taking away the last operation is refused while the
  // step is still there.
  const rest = withoutOperation(semanticPlan, stepId);
  if (rest.operations.length === 0) {
    throw new ServiceError(
      'BAD_REQUEST',
      'A workflow needs at least one step. Change this one, or discard the setup.',
    );
  }
  // The step goes first because this call carries the caller's expected revision. If it throws,
  // the plan has not been touched; the plan write after it is given no expected revision.
  const result = stepStateService.removeStep(sessionId, stepId, edit);
  const plan = setSemanticPlan(sessionId, rest);
  runSemanticCompileAndMaterialize({
    sessionId,
    workspaceId,
    plan,
    requirements: compilerRequirementsOf(requirements),
  });
  // The revision in result dates from the removal, before the plan write and the recompile, so it
  // is read afresh for the caller's next edit.
  return { ...result, revision: getById(sessionId).revision };
}
