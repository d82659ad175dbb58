/*
 * Runs one compile for a session that is still open, along one of two paths chosen by its
 * authoring mode. The semantic path recompiles the stored plan; the other repairs the step rows,
 * compiles them and stores the result, with questions in place of some errors when that flag is
 * on. Repairs and questions are extras: if either throws, the compile goes on with what it had.
 * The revision is passed along from repair to compile, so the result is tied to the steps it was
 * made from.
 */
import { timestamp } from '#main/db/index.ts';
import { getAuthoringFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  applyContextualDemotions,
  buildAvailableToolCatalog,
  runInvariants,
  type AvailableTools,
} from '#main/plans/index.ts';
import { OPEN_STATES, type AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import { WorkSpecSchema, type WorkSpec } from '#shared/schemas/workSpec.ts';
import { recordAndPublish, writeAndPublish } from '../events/eventLog.ts';
import { collectSessionObservations, runSemanticCompileAndMaterialize } from '../pipeline/semanticCompile.ts';
import { readDraftForEditing, setPlaybookDraft } from '../sessions/playbookDraft.ts';
import { getById } from '../sessions/sessionRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { compileStepSubgraph, type SubgraphCompileResult } from '../subgraph/compileStepSubgraph.ts';
import { isEmptyDiff, runAuthoringAutoRepairs, summarizeDiff, type AutoRepairDiff } from './autoRepairs.ts';
import { promoteUnwiredInputErrors } from './clarifications.ts';
import type { DispatchedCompile } from './compileCoalescer.ts';

const log = createLogger('compile-handler');

interface CompileContext extends AvailableTools {
  workSpec: WorkSpec;
  playbookName: string;
}

const isPromoteUnwiredEnabled = (workspaceId: string): boolean =>
  getAuthoringFlag(workspaceId, 'compile.promote_unwired');

function findOpenSession(sessionId: string): AuthoringSession | undefined {
  try {
    // The lookup throws for a session it cannot find, which can happen when one goes away while
    // its compile is waiting. Such a request is dropped quietly.
    const session = getById(sessionId);
    return OPEN_STATES.includes(session.state) ? session : undefined;
  } catch {
    return undefined;
  }
}

/** The samples of the session's inputs stand in for what a run will be given. */
function authoringWorkSpec({ id, intent, requirements }: AuthoringSession): WorkSpec {
  // An input without a sample is left out altogether, so it is no candidate for a binding by name.
  // A sample of 0 or false is kept.
  const samples = (requirements?.inputs ?? [])
    .filter(({ sampleValue }) => sampleValue !== undefined && sampleValue !== '')
    .map(({ name, sampleValue }) => [name, sampleValue]);
  return WorkSpecSchema.parse({
    wesVersion: WES_VERSION,
    id: `authoring-workspec-${id}`,
    createdAt: timestamp(),
    intent,
    successCriteria: [],
    context: { entities: [], runInputs: Object.fromEntries(samples) },
    constraints: { forbid: [] },
  });
}

/** One compile of a session. It never waits, so two of them never interleave. */
export function compileHandler(request: DispatchedCompile): void {
  const session = findOpenSession(request.sessionId);
  if (!session) return;
  if (session.authoringMode === 'semantic_ir') compileSemantically(session, request);
  else compileRows(session, request);
}

/**
 * The steps and diagnostics of such a session come from its plan alone. The edit of a step changes neither
 * the plan nor the answers, so there is nothing new to compile: its test and the promotion check it.
 */
function compileSemantically(session: AuthoringSession, { fullPlan }: DispatchedCompile): void {
  const { id: sessionId, workspaceId, semanticPlan: plan } = session;
  // A change of single steps stops here, and so does a session that has no plan or no requirements
  // yet.
  if (!fullPlan || !plan || !session.requirements) return;
  const requirements = compilerRequirementsOf(session.requirements);
  const outcome = runSemanticCompileAndMaterialize({ sessionId, workspaceId, plan, requirements });
  const failure = outcome.compileError ?? outcome.materializationError;
  // Thrown so that a caller who flushes learns of the failure; on the timer's path the coalescer
  // logs it.
  if (failure !== undefined) throw new Error(failure);
}

function compileRows(session: AuthoringSession, request: DispatchedCompile): void {
  const { id: sessionId, workspaceId } = session;
  // With no steps there is nothing to check, but a listener still gets the closing event, and a
  // good one.
  if (stepStateService.listPhysicalSteps(sessionId).length === 0) {
    recordAndPublish(sessionId, 'compile_complete', {
      ok: true,
      errors: [],
      advisories: [],
      outdated: false,
    });
    return;
  }
  // A full plan overrides any step ids that came with it: `['c']` with `fullPlan` true becomes an
  // empty list.
  const affectedStepIds = request.fullPlan ? [] : [...request.affectedStepIds];
  recordAndPublish(sessionId, 'compile_progress', { phase: 'finalizing', affectedStepIds, progress: 0.5 });

  const context: CompileContext = {
    ...buildAvailableToolCatalog(),
    workSpec: authoringWorkSpec(session),
    playbookName: session.playbookDraft?.name ?? '',
  };
  // Repairs must come before the steps are read for the compile, and their new revision has to go
  // with those steps.
  const revisionAtStart = repair(session, context, request.revision);
  const isGrounded = getAuthoringFlag(workspaceId, 'authoring.grounded_rebind');
  // The steps are read again because the repair may have added, moved or rewired some. Of several
  // changed steps, the first id alone is named as the changed one.
  const result = compileStepSubgraph({
    ...context,
    steps: stepStateService.listPhysicalSteps(sessionId),
    changedStepId: affectedStepIds[0] ?? null,
    revisionAtStart,
    bindPlannerIntent: true,
    observations: isGrounded ? collectSessionObservations(sessionId) : undefined,
  });
  stepStateService.applyCompileResult(
    sessionId,
    isPromoteUnwiredEnabled(workspaceId) ? withClarifications(result, context, workspaceId) : result,
  );
}

/** Answers the revision that the steps are of afterwards. */
function repair(session: AuthoringSession, context: CompileContext, revision: number): number {
  const { id: sessionId, requirements } = session;
  // A failed repair is reported but does not end the compile: the steps are then compiled under
  // the revision of the request.
  try {
    const diff = runAuthoringAutoRepairs({
      ...context,
      requirements,
      steps: stepStateService.listPhysicalSteps(sessionId),
      userEditedStepIds: stepStateService.getUserEditedStepIds(sessionId),
    });
    return isEmptyDiff(diff) ? revision : applyDiff(sessionId, diff, revision);
  } catch (err) {
    log.warn(
      { err, sessionId },
      'auto-repair pass threw; emitting compile_blocked and proceeding with raw snapshot',
    );
    reportBlocked(sessionId, err instanceof Error ? err.message : String(err));
    return revision;
  }
}

/** One transaction: no step may read an input that the draft lacks. */
function applyDiff(sessionId: string, diff: AutoRepairDiff, revisionAtStart: number): number {
  return writeAndPublish((_tx, queue) => {
    const { applied, newRevision } = stepStateService.applyAutoRepairs(
      sessionId,
      { steps: diff.steps, summary: summarizeDiff(diff) },
      { revisionAtStart, queue },
    );
    // A refused repair changed no steps, so the draft must not gain inputs for it, and the old
    // revision still holds.
    if (!applied) return revisionAtStart;
    if (diff.promotedInputs.length > 0) {
      const { inputs = [], ...draft } = readDraftForEditing(sessionId);
      // An input that the draft already has under the same id stays as it is, so a repeated repair
      // neither doubles nor overwrites it.
      const added = diff.promotedInputs
        .map(({ newInput }) => newInput)
        .filter(({ id }) => !inputs.some((input) => input.id === id));
      setPlaybookDraft(sessionId, { ...draft, inputs: [...inputs, ...added] });
    }
    return newRevision;
  });
}

function reportBlocked(sessionId: string, reason: string): void {
  // This runs inside the handling of another failure, so an error thrown here would end the
  // compile that is meant to go on.
  try {
    recordAndPublish(sessionId, 'compile_blocked', { phase: 'auto_repair', reason, recoverable: true });
  } catch (err) {
    log.warn({ err, sessionId }, 'compile_blocked event emit failed (non-fatal)');
  }
}

function withClarifications(result: SubgraphCompileResult, context: CompileContext, workspaceId: string) {
  try {
    const { logicalPlan, physicalPlan } = result;
    const { plan, promoted, promotedErrorIds } = promoteUnwiredInputErrors({
      ...context,
      logicalPlan,
      physicalPlan,
      workspaceId,
      runInputs: context.workSpec.context.runInputs,
    });
    // The errors in `result` describe the plan before the extra fills, so the invariants are
    // checked again on the new one.
    const found = runInvariants({ ...context, logicalPlan, physicalPlan: plan });
    // No invariant finds these, and no answer mends them.
    const ofDependencies = result.errors.filter(
      ({ code, errorId }) =>
        code.startsWith('dependency_') && !found.some((again) => again.errorId === errorId),
    );
    // Errors that became questions are taken out by id. This relies on a problem getting the same
    // id here as in the run that made the questions.
    const errors = [...ofDependencies, ...applyContextualDemotions(plan, found)].filter(
      ({ errorId }) => !promotedErrorIds.has(errorId),
    );
    return {
      ...result,
      physicalPlan: plan,
      errors,
      ...(promoted.length > 0 && { clarifications: promoted }),
    };
  } catch (err) {
    // Falls back to the result as compiled, with its own plan and errors, so that the two still
    // belong together.
    log.warn({ err }, 'promote-unwired: pass threw; using raw subgraph result');
    return result;
  }
}
