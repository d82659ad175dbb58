/*
 * Words the answers that the planner's tools give after a change to the draft, and holds the
 * settings those tools share. An edit runs inside `unlessClosed`, its compile outcome goes through
 * `reportCompile`, and the answer that results is what `endsOnceReady` reads to decide whether the
 * turn can end. The fields `readinessDecision`, `compileErrors`, `lintFindings` and `loopDetected`
 * are therefore a contract between the last two: renaming one in the report changes when a turn
 * ends.
 */
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ToolDefinition, ToolExecutionContext } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ReadinessDecision } from '#shared/schemas/promoteReadiness.ts';
import { compileQuestionAudience } from '#shared/schemas/compileQuestion.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import type { SemanticCompileOutcome } from '../pipeline/semanticCompile.ts';
import { buildPromoteReadiness } from '../rehearsal/readiness.ts';

const log = createLogger('planner-tools');

export const LOOP_ADVICE =
  ' The same problem has come back several times in a row. Stop changing the plan: tell the owner what stands in the way and ask how to go on.';

export const FOR_THE_PLANNER = {
  allowedAgentPrefixes: [PLANNER_ID_PREFIX],
  restrictedToAuthoringModes: ['semantic_ir'],
} as const satisfies Partial<ToolDefinition>;

export const WRITES_THE_DRAFT = {
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  complianceLevel: 'complete',
  userOnlyInputs: [],
} as const satisfies Partial<ToolDefinition>;

/**
 * The session named by the call itself comes before the one its task belongs to.
 */
export const sessionIdOf = (context: ToolExecutionContext): string | undefined =>
  context.authoringSessionId ?? context.task.authoringSessionId;

/**
 * The literal `false` lets TypeScript tell a refusal from the other answers by its `ok`.
 */
export const refusal = (error: string) => ({ ok: false as const, error });

/** A session that is being saved, or has ended, takes no edit: the planner is told so. */
export function unlessClosed<Result>(edit: () => Result): Result | ReturnType<typeof refusal> {
  try {
    // Runs synchronously. If `edit` returned a promise, its rejection would come after this `try`
    // and would not become a refusal.
    return edit();
  } catch (err) {
    if (err instanceof ServiceError && err.code === 'PRECONDITION_FAILED') return refusal(err.message);
    throw err;
  }
}

/**
 * A readiness that cannot be worked out costs the answer that one field, not the whole report.
 */
export function readinessOf(sessionId: string, warning: string): ReadinessDecision | undefined {
  try {
    return buildPromoteReadiness(sessionId).decision;
  } catch (err) {
    log.warn({ err, sessionId }, warning);
    return undefined;
  }
}

/** A text needs no tool, and no revision would give it one. */
const onlyWrites = ({ stepType, actionType }: SemanticCompileOutcome['stepVerdicts'][number]): boolean =>
  stepType !== 'tool_call' && actionType === 'draft';

function whatComesNext(outcome: SemanticCompileOutcome, readiness: ReadinessDecision | undefined): string {
  const { status, questions, stepVerdicts } = outcome;
  // The first match decides the message. Questions for the planner come before the status, since
  // they ask for changed operations and not for an answer to a question.
  if (questions.some((question) => compileQuestionAudience(question) === 'planner')) {
    return ', but not all of it can be done so: change the operations as openQuestions[] says.';
  }
  if (status === 'needs_input') {
    return `; compile needs ${questions.length} answer(s) — see openQuestions[] and call answer_compile_question for each.`;
  }
  // `failed` has its own answer in `reportCompile`, so what is left here is told as blocked.
  if (status !== 'compiled') {
    return ', but compile is blocked — see the Plan pane, then revise the offending op via revise_semantic_operation.';
  }
  // Text-only steps are not counted: the planner would be sent to revise a step that no revision
  // can bind.
  const unbound = stepVerdicts.filter(
    (verdict) => verdict.bindingStatus === 'unbound' && !onlyWrites(verdict),
  );
  if (unbound.length > 0) {
    return ` and recompiled; ${unbound.length} step(s) still unbound — revise those via revise_semantic_operation or surface to the user.`;
  }
  // A missing decision is worded as `start_build` here, whereas `endsOnceReady` insists on one
  // that exists.
  const { recommendedNextAction: next = 'start_build' } = readiness ?? {};
  return next === 'start_build'
    ? ' and recompiled. Its test begins by itself when you end your turn.'
    : ` and recompiled. Follow readinessDecision.recommendedNextAction (${next}).`;
}

const isAdvice = (finding: unknown): boolean =>
  isRecord(finding) && (finding.severity === 'advisory' || finding.severity === 'suggestion');

/**
 * A plan that has compiled, with no more than advice, needs no closing words: its test begins, and shows what the owner
 * will get.
 */
export function endsOnceReady(words: string, { output }: { output: unknown }): string | undefined {
  // A refusal has no `readinessDecision`, so it does not end the turn. Neither does a detected
  // loop, because the planner still has to speak to the owner.
  if (!isRecord(output) || !isRecord(output.readinessDecision) || output.loopDetected) return undefined;
  // The report leaves out empty lists, so an absent one counts as no findings.
  const findings = [output.compileErrors, output.lintFindings].flatMap((list) => list ?? []);
  const isReady = output.readinessDecision.recommendedNextAction === 'start_build';
  // One finding that is neither advisory nor a suggestion keeps the turn open. Otherwise the
  // planner's own words close it, or the fixed sentence when there are none.
  return isReady && findings.every(isAdvice) ? words || 'I am testing it now.' : undefined;
}

/** What the planner is told of a compile. `done` opens the message: what it did to the plan. */
export function reportCompile(sessionId: string, done: string, outcome: SemanticCompileOutcome) {
  if (outcome.pacedBlocked) {
    return {
      ...refusal(
        'Draft plan is not confirmed yet. Call ask_user with panelType: "confirmation", wait for the user, then retry.',
      ),
      awaitingConfirmation: true,
      message: `${done} in the draft, but the draft must be confirmed before it compiles. Use ask_user (confirmation panel), then retry.`,
    };
  }
  const { status: compileStatus, compileError, compileVerdict, materializationError } = outcome;
  // Worked out ahead of the status check, so that the answer to a failed compile carries it too.
  const readinessDecision = readinessOf(sessionId, 'readiness after a compile failed (non-fatal)');
  if (compileStatus === 'failed') {
    log.warn({ sessionId, compileError }, 'semantic patch: compile failed');
    // One closing full stop is cut off because the message adds its own: `No plan.` ends as
    // `failed: No plan.` and not with two.
    const message = `${done}, but the recompile failed: ${(compileError || 'unknown error').replace(/\.$/, '')}.`;
    return { ok: false, compileStatus, compileError, readinessDecision, message };
  }
  const { compileErrors, questions, stepVerdicts, lintFindings = [], loopDetected } = outcome;
  // `ok` is true for a blocked compile and for one with open questions as well: the edit was
  // stored, and the message says what is missing. Empty lists are left out, and so are the
  // verdicts of unbound text-only steps, in line with the count in `whatComesNext`.
  return {
    ok: true,
    compileStatus,
    compileVerdict,
    readinessDecision,
    message: done + whatComesNext(outcome, readinessDecision) + (loopDetected ? LOOP_ADVICE : ''),
    ...(loopDetected && { loopDetected }),
    ...(compileErrors.length > 0 && { compileErrors }),
    ...(questions.length > 0 && { openQuestions: questions }),
    ...(stepVerdicts.length > 0 && {
      stepVerdicts: stepVerdicts
        .filter((verdict) => verdict.bindingStatus !== 'unbound' || !onlyWrites(verdict))
        .map(({ stepId, bindingStatus, boundTools }) => ({ stepId, bindingStatus, boundTools })),
    }),
    ...(lintFindings.length > 0 && { lintFindings }),
    ...(materializationError && { materializationError }),
  };
}
