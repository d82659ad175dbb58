import { getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  compileSemanticPlan,
  deriveCompileVerdict,
  synthesizeLogicalPlan,
  type CompileVerdict,
  type Observations,
} from '#main/plans/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import type { SemanticCompileResult } from '#shared/schemas/semanticCompileResult.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { getCompileSession } from '../buildState/compileSessions.ts';
import { wakeCompileAfterPlanner } from '../buildState/gates.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { proposeSemanticPlanLint } from '../review/semanticPlanLint.ts';
import { setSemanticCompileResult } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { writeDiagnosticsInTx } from '../steps/diagnostics.ts';
import { reconcileAttempts } from '../steps/repairAttempts.ts';
import { assertOpen, raiseRevision } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { maybeEmitCompileStartSuggested } from './compileCallToAction.ts';
import { offerValues } from './compileQuestions.ts';
import { recordSemanticCompileAttempt } from './loopBreaker.ts';
import { materializeSemanticPhysicalPlan } from './materialize.ts';

const log = createLogger('semantic-compile');

interface SemanticCompile {
  sessionId: string;
  workspaceId: string;
  plan: SemanticPlan;
  requirements: AuthoringRequirements;
  /** The owner asked for this compile, so it does not wait for their confirmation. */
  ignorePacing?: boolean;
}

export interface SemanticCompileOutcome {
  status: SemanticCompileResult['status'] | 'failed';
  compileVerdict?: CompileVerdict;
  compileErrors: CompilationError[];
  questions: CompileQuestion[];
  stepVerdicts: StepVerdict[];
  lintFindings?: SemanticCompileResult['lintFindings'];
  materializationError?: string;
  /** Why the status is `failed`. */
  compileError?: string;
  /** Nothing was compiled: the draft waits for the owner. */
  pacedBlocked: boolean;
  /** The same errors or questions have come back too often. */
  loopDetected?: boolean;
}

export const isCompileBlockedByDraft = ({ pacedAuthoring, pendingStageGate }: AuthoringSession): boolean =>
  pacedAuthoring && pendingStageGate === 'draft';

/** Compiles the session's plan, stores the result and writes its steps. Refuses a session that is not open. */
export function runSemanticCompileAndMaterialize(request: SemanticCompile): SemanticCompileOutcome {
  const { sessionId } = request;
  const session = getById(sessionId);
  assertOpen(getDb(), sessionId);
  const nothing = { compileErrors: [], questions: [], stepVerdicts: [], pacedBlocked: false };
  if (isCompileBlockedByDraft(session) && !request.ignorePacing) {
    return { ...nothing, status: 'blocked', pacedBlocked: true };
  }

  let result: SemanticCompileResult;
  try {
    result = compileForSession(session, request);
  } catch (err) {
    log.warn({ err, sessionId }, 'the semantic compile failed');
    return { ...nothing, status: 'failed', compileError: messageOf(err) };
  }
  const { status, errors, questions, physicalPlan, compileVerdict, lintFindings } = result;
  const materializationError = store(session, result);

  // A compile that stopped at a question has not looked at the errors that a repair was to remove.
  const stillOpen = physicalPlan ? errors : [...errors, ...(session.semanticCompileResult?.errors ?? [])];
  reconcileAttempts(
    sessionId,
    stillOpen.map(({ errorId }) => errorId),
    new Set(questions.flatMap(({ target }) => target?.operationId ?? [])),
  );
  if (physicalPlan && !materializationError) wakeWaitingBuild(session);
  if (status === 'compiled' && !materializationError) {
    maybeEmitCompileStartSuggested({ authoringSessionId: sessionId, compileErrorCount: errors.length });
  }
  return {
    status,
    compileVerdict,
    compileErrors: errors,
    questions,
    stepVerdicts: deriveStepVerdicts(physicalPlan),
    lintFindings,
    materializationError,
    pacedBlocked: false,
    loopDetected: recordSemanticCompileAttempt(sessionId, errors, questions).loopDetected,
  };
}

/** Compiles the plan that the session has, such as with a new answer. Throws why it could not. */
export function recompileStoredPlan(sessionId: string): void {
  const { workspaceId, semanticPlan: plan, requirements } = getById(sessionId);
  if (!plan || !requirements) return;
  const compile = { sessionId, workspaceId, plan, requirements: compilerRequirementsOf(requirements) };
  const { compileError, materializationError } = runSemanticCompileAndMaterialize(compile);
  const failure = compileError ?? materializationError;
  if (failure !== undefined) throw new Error(failure);
}

type BindingStatus = 'tool_bound' | 'judgment_bound' | 'unbound';

interface StepVerdict extends Pick<PhysicalStep, 'stepType'> {
  stepId: string;
  bindingStatus: BindingStatus;
  boundTools: string[];
  goal?: string;
  actionType?: PhysicalStep['actionType'];
}

function deriveStepBinding({ stepType, toolName, allowedTools = [] }: PhysicalStep): BindingStatus {
  if (stepType === 'tool_call') return toolName ? 'tool_bound' : 'unbound';
  return toolName || allowedTools.length > 0 ? 'judgment_bound' : 'unbound';
}

/** Whether and how each step of a compiled plan is bound to tools. */
const deriveStepVerdicts = (plan: { steps: readonly PhysicalStep[] } | undefined): StepVerdict[] =>
  (plan?.steps ?? []).map((step) => ({
    stepId: step.id,
    stepType: step.stepType,
    bindingStatus: deriveStepBinding(step),
    boundTools: [...new Set([...(step.toolName ? [step.toolName] : []), ...(step.allowedTools ?? [])])],
    ...(step.goal && { goal: step.goal }),
    ...(step.actionType && { actionType: step.actionType }),
  }));

/** With the session's saved answers and what its tests saw. Stores nothing. */
export function compileForSession(
  { id, semanticCompileResult }: AuthoringSession,
  { plan, requirements, workspaceId }: SemanticCompile,
): SemanticCompileResult {
  const observations = collectSessionObservations(id);
  const answers = semanticCompileResult?.fieldMappings ?? [];
  const result = compileSemanticPlan(plan, requirements, answers, { workspaceId, observations });
  return {
    ...result,
    questions: offerValues(workspaceId, result.questions),
    lintFindings: proposeSemanticPlanLint(plan, workspaceId),
    criticFindings: [],
    compileVerdict: deriveCompileVerdict(result.errors),
  };
}

/** One transaction. Answers why the steps could not be written, in which case the result is stored without them. */
function store(session: AuthoringSession, result: SemanticCompileResult): string | undefined {
  const { id: sessionId, revision } = session;
  const { physicalPlan, errors } = result;
  return writeAndPublish((tx, queue) => {
    let failure: string | undefined;
    try {
      const written =
        physicalPlan?.steps[0] &&
        materializeSemanticPhysicalPlan({
          sessionId,
          physicalPlan,
          logicalPlan: synthesizeLogicalPlan(physicalPlan.steps),
          expectedRevisionAtStart: revision,
          previousSteps: session.semanticCompileResult?.physicalPlan?.steps,
          queue,
        });
      // An answer or a connection can change the steps of an unchanged plan: its rehearsal is then of other steps.
      const hasChanged = written && [written.inserted, written.updated, written.demoted].flat().length > 0;
      if (hasChanged && session.chainRehearsalRevision === revision) raiseRevision(tx, sessionId);
    } catch (err) {
      log.error({ err, sessionId }, 'the compiled steps could not be written');
      failure = messageOf(err);
    }
    setSemanticCompileResult(sessionId, result, queue);
    writeDiagnosticsInTx(tx, sessionId, { errors });
    return failure;
  });
}

function wakeWaitingBuild({ activeCompileSessionId }: AuthoringSession): void {
  if (!activeCompileSessionId) return;
  try {
    const stepId = getCompileSession(activeCompileSessionId)?.currentStepId;
    if (stepId)
      wakeCompileAfterPlanner(
        activeCompileSessionId,
        stepId,
        'The planner revised the plan, and it was compiled again.',
      );
  } catch (err) {
    log.warn({ err, activeCompileSessionId }, 'the build could not be woken (non-fatal)');
  }
}

/** What the tests of the session's steps have seen them produce. */
function collectSessionObservations(sessionId: string): Observations {
  return new Map(
    stepStateService
      .list(sessionId)
      .flatMap(({ stepId, state, observationEvidence }) =>
        observationEvidence && state !== 'demoted' ? [[stepId, observationEvidence] as const] : [],
      ),
  );
}
