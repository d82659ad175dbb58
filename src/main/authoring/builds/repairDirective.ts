/*
 * Orders the planner to repair chosen compile errors and keeps a record of the attempt. The
 * requested ids are matched with the errors that the session holds now, an attempt is created, and
 * a markdown directive is put together from the errors, the plan's operations and the current
 * steps. tellPlanner delivers it; if that does not work, the attempt is marked as failed and the
 * caller gets an error. The numbering of directives is held in memory for each session until
 * clearSession.
 */
import { ServiceError } from '#main/lib/index.ts';
import { FRIENDLY_SUMMARY } from '#shared/compileErrorGuidance.ts';
import { countOf } from '#shared/countOf.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { createRepairAttempt, failAttempt, type CompileRepairAttempt } from '../steps/repairAttempts.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { log } from './buildRun.ts';
import { tellPlanner } from './plannerChat.ts';

type Operation = SemanticPlan['operations'][number];

const RULES = [
  '1. Fix each error above by re-emitting `propose_semantic_plan` with corrected requirements or operations.',
  '2. After the revised plan is submitted, call `compile_plan` to verify that the errors clear.',
  '3. Do not ask the owner for input unless a product requirement is genuinely missing: compile errors are structural problems that the error codes diagnose.',
  '4. Do not claim the fix is done by narrating it. The repair is complete only when a later compile clears the targeted error ids.',
  '5. When an error cannot be fixed without the owner (for example a missing data source with no fallback), explain the specific blocker in one sentence and ask one targeted question.',
];

/** How often the owner has asked for a repair, by session. */
const attemptNumbers = new Map<string, number>();

/**
 * Restarts the numbering, so the next directive of this session is attempt 1 again. The stored
 * attempts are not touched.
 */
export const clearSession = (sessionId: string): void => void attemptNumbers.delete(sessionId);

const code = (text: string) => `\`${text}\``;
/**
 * Leaves out false, undefined and empty lines, which lets the callers write an optional line as a
 * condition followed by its text.
 */
const block = (...lines: (string | false | undefined)[]) => lines.filter(Boolean).join('\n');
/**
 * Heading and blocks stay separate items, so that the final join puts a blank line between them.
 * With no blocks the heading disappears too.
 */
const section = (heading: string, blocks: string[]) => (blocks.length > 0 ? [heading, ...blocks] : []);

/**
 * Missing source references are stated, with a hint to bind one. A missing output contract, or an
 * onEmpty of "continue", simply has no line.
 */
function operationBlock(operation: Operation, errors: readonly CompilationError[]): string {
  const { id, type, title, goal, sourceRefs, outputContract, onEmpty } = operation;
  const shape = outputContract?.recordShape ? ` (recordShape: ${outputContract.recordShape})` : '';
  return block(
    `### Op ${code(id)} (type: ${code(type)}) — ${countOf(errors.length, 'error')}`,
    `- title: ${title}`,
    `- goal: ${goal}`,
    sourceRefs.length > 0
      ? `- sourceRefs: [${sourceRefs.map((ref) => `"${ref}"`).join(', ')}]`
      : '- sourceRefs: (none — consider binding to a requirements.sources[] entry)',
    outputContract && `- outputContract.produces: ${outputContract.produces}${shape}`,
    onEmpty && onEmpty !== 'continue' && `- onEmpty: ${onEmpty}`,
    `- error codes: ${errors.map((error) => code(error.code)).join(', ')}`,
  );
}

function errorBlock(error: CompilationError): string {
  // Looked up by code; a code without a summary loses only its guidance line.
  const guidance = FRIENDLY_SUMMARY[error.code];
  return block(
    `### [${error.code}]${error.stepId ? ` · step ${code(error.stepId)}` : ''}`,
    `**Error ID:** ${code(error.errorId)}`,
    `**Message:** ${error.message}`,
    error.predictedConsequence && `**Consequence:** ${error.predictedConsequence}`,
    guidance && `**Fix guidance:** ${guidance}`,
  );
}

function buildRepairDirective(input: {
  scope: string;
  attemptId: string;
  attemptNumber: number;
  targetErrors: readonly CompilationError[];
  stepSnapshots: ReadonlyMap<string, PhysicalStep>;
  operationsByOpId: ReadonlyMap<string, Operation>;
}): string {
  // Groups come in the order in which their steps first appear: errors on s1, s2 and s1 again give
  // two groups, with two errors under s1. Errors without a step share one group. An id with no
  // operation or snapshot adds no block for it, but its errors are still listed under "Errors to
  // fix".
  const byStep = [...Map.groupBy(input.targetErrors, ({ stepId = '' }) => stepId)];
  const operations = byStep.flatMap(([id, errors]) => {
    // The id of a step is used here as the id of its operation. A step that no operation shares
    // its id with therefore appears only among the errors and snapshots.
    const operation = input.operationsByOpId.get(id);
    return operation ? operationBlock(operation, errors) : [];
  });
  const snapshots = byStep.flatMap(([id]) => {
    const step = input.stepSnapshots.get(id);
    return step ? block(`### Step ${code(id)}`, '```json', JSON.stringify(step, null, 2), '```') : [];
  });
  return [
    `# Compile Repair Directive (attempt ${input.attemptNumber})`,
    block(
      `Attempt ID: ${code(input.attemptId)}`,
      input.scope === 'step' ? 'Scope: single-step repair' : 'Scope: all planner-fixable errors',
    ),
    ...section('## Affected operations', operations),
    ...section('## Errors to fix', input.targetErrors.map(errorBlock)),
    ...section('## Current step snapshots', snapshots),
    '## Repair rules (binding)',
    `${RULES.join('\n')}\n`,
  ].join('\n\n');
}

/** The owner asks the planner to remove compile errors. The next compile settles the attempt, not what it says. */
export async function requestCompileRepair(request: {
  authoringSessionId: string;
  scope: string;
  errorIds: readonly string[];
}): Promise<CompileRepairAttempt> {
  const { authoringSessionId, scope, errorIds } = request;
  const session = authoringSessionService.touchActivity(authoringSessionId);
  // The semantic errors stand first, so if an error id occurs in both lists, the semantic one is
  // used.
  const known = [
    ...(session.semanticCompileResult?.errors ?? []),
    ...(session.compileDiagnostics?.compilationErrors ?? []),
  ];
  // Keeps the order of the request, takes each id once and drops unknown ones: "e2", "e2", "gone"
  // with only "e2" known gives a single error.
  const targetErrors = [...new Set(errorIds)].flatMap(
    (id) => known.find(({ errorId }) => errorId === id) ?? [],
  );
  // Checked before anything is created, so a request about errors that have gone leaves no attempt
  // behind and uses up no number.
  if (targetErrors.length === 0) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'These errors are no longer in the plan. Look at the step again.',
    );
  }
  // Created before the message is written, because the directive quotes the attempt's id. Errors
  // without a step add nothing to targetStepIds.
  const attempt = createRepairAttempt(authoringSessionId, {
    scope,
    targetErrorIds: targetErrors.map(({ errorId }) => errorId),
    targetStepIds: [...new Set(targetErrors.flatMap(({ stepId }) => stepId ?? []))],
  });
  const { attemptId } = attempt;
  // The number is spent even if the planner is then not reached. The count lives in memory and
  // begins again at 1 after a restart.
  const attemptNumber = (attemptNumbers.get(authoringSessionId) ?? 0) + 1;
  attemptNumbers.set(authoringSessionId, attemptNumber);
  const directive = buildRepairDirective({
    scope,
    attemptId,
    attemptNumber,
    targetErrors,
    stepSnapshots: new Map(
      stepStateService.listPhysicalSteps(authoringSessionId).map((step) => [step.id, step]),
    ),
    operationsByOpId: new Map(session.semanticPlan?.operations.map((operation) => [operation.id, operation])),
  });
  // Holds when tellPlanner returns false, which means that the chat has no agent. An exception
  // replaces it with its own message.
  let failure = 'The chat has no planner.';
  try {
    // The await has to stand inside the try, or a rejected send would pass by the catch and leave
    // the attempt open.
    if (await tellPlanner({ ...session, authoringSessionId }, directive)) return attempt;
  } catch (err) {
    log.warn({ err, attemptId }, 'the repair directive did not reach the planner');
    failure = messageOf(err);
  }
  // Reached both when there is no planner and when sending threw. The attempt keeps the exact
  // reason, while the caller gets a general message with something to do next.
  failAttempt(authoringSessionId, attemptId, failure);
  throw new ServiceError(
    'PRECONDITION_FAILED',
    'The planner could not be asked. Describe the problem in the chat.',
  );
}
