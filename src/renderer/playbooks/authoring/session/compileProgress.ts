/*
 * Derives what the build and compile cards show from the event log and the latest compile result,
 * keeping no state of its own. Compile errors are split by severity: hard ones decide the status
 * of the plan check, while the others join the critic's findings as advisories. The functions rely
 * on events being ordered from oldest to newest, since they cut the log at a start or a clean
 * compile and look only at what follows.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { CompileAdvisory } from '../cards/advisories.tsx';
import { humanizeStepId } from '../cards/CompileConvergenceCard.tsx';
import type { CheckPlanStatus } from '../cards/CheckPlanStatusCard.tsx';
import type { CompileProgressState } from '../cards/compileChat.tsx';
import { BUILD_ENDINGS, newestOf, type Events } from './derivations.ts';
import type { OpenSession } from './useAuthoringSession.ts';

/**
 * Serves both as the ceiling of the attempt that is shown and as the number of requests after
 * which the check gives up.
 */
const MAX_REPAIR_ATTEMPTS = 3;

type Compiled = Pick<OpenSession, 'compileDiagnostics' | 'semanticCompileResult'>;

/** The latest build, until the plan that it built is changed. */
export function deriveCompileProgress(events: Events, activeBuildId: string | null): CompileProgressState {
  // Everything below is read from the newest start onwards, so the ending of an earlier build
  // cannot pass for the end of this one.
  const started = newestOf(events, 'compile_session_started');
  const since = started ? events.slice(events.indexOf(started)) : [];
  const ended = newestOf(since, ...BUILD_ENDINGS);
  // Only a plan change after the ending makes the build outdated. One that comes while it still
  // runs does not.
  const isOutdated = ended && newestOf(events.slice(events.indexOf(ended)), 'semantic_plan_changed');
  const reactTurns = since.flatMap(({ type, payload }) =>
    type === 'compile_step_awaiting_review' ? (payload.reactTurns ?? []) : [],
  );
  // A build that was cancelled or timed out counts as failed. Without an ending this value is not
  // used.
  const terminal = ended?.type === 'compile_session_completed' ? 'completed' : 'failed';
  return {
    hasStarted: started !== undefined && !isOutdated && (ended !== undefined || activeBuildId !== null),
    terminal: ended ? terminal : null,
    stepCount: started?.payload.stepIds.length ?? null,
    milestones: [{ phase: 'agent_transcript', details: { reactTurns } }],
  };
}

/**
 * Fields of a finding may hold anything. An empty text becomes undefined, so that the fallbacks
 * after it apply.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** The planner needs the operations and fields by name; the owner needs to know what could go wrong. */
const PLAIN_FINDINGS = new Map([
  ['semantic-conflated-search-fetch', 'may look in the wrong place. Its test shows what it finds.'],
  [
    'semantic-missing-source-ref',
    'does not say clearly which of your sources it reads. Its test shows where it looks.',
  ],
  [
    'semantic-missing-field-shape',
    'does not say which details to keep of each entry, so the result may hold little more than titles.',
  ],
]);

/**
 * Unknown codes give undefined, and the advisory then has no plain wording. Without an operation
 * the sentence is about the plan as a whole.
 */
function inPlainWords(code: string | undefined, operationId: string | undefined): string | undefined {
  const finding = PLAIN_FINDINGS.get(code ?? '');
  return finding && `${operationId ? `The step “${humanizeStepId(operationId)}”` : 'The plan'} ${finding}`;
}

/** What the compiler and the critic have found that stops nothing. */
export function collectAdvisories({
  compileDiagnostics,
  semanticCompileResult,
}: Compiled): CompileAdvisory[] {
  const errors = (compileDiagnostics?.compilationErrors ?? [])
    .filter(({ severity }) => severity !== 'hard')
    .map(({ code, message, stepId, severity }) => ({
      code,
      message,
      stepId,
      severity: severity === 'likely_fail' ? 'caution' : 'info',
    }));
  // The target is checked to be a record before its ids are read, so a finding without a usable
  // target still becomes an advisory.
  const criticised = (semanticCompileResult?.criticFindings ?? []).map((finding) => ({
    code: textOf(finding.code) ?? 'critique',
    message: textOf(finding.message) ?? '',
    plain: inPlainWords(
      textOf(finding.code),
      isRecord(finding.target) ? textOf(finding.target.operationId) : undefined,
    ),
    stepId: isRecord(finding.target) ? textOf(finding.target.stepId) : undefined,
    suggestion: textOf(finding.rationale),
    severity: 'heads_up',
  }));
  // The order matters: of several entries with the same message the first is kept, so a compile
  // error wins over a critic's finding.
  const found = [...errors, ...criticised, ...(compileDiagnostics?.advisories ?? [])];
  // Entries without a message are dropped. The index in the id is taken after filtering, so two
  // findings that fall back to the code critique become critique-0 and critique-1.
  return found
    .filter(({ message }, at) => message && found.findIndex((other) => other.message === message) === at)
    .map((advisory, at) => ({ ...advisory, id: `${advisory.code}-${at}` }));
}

/** Where the compile of the plan stands, with the repairs that the planner was asked for since it was last clean. */
export function deriveCheckPlanStatus(
  events: Events,
  { compileDiagnostics, semanticCompileResult: result }: Compiled,
  isCompiling: boolean,
): CheckPlanStatus | undefined {
  // Without a clean compile the search gives -1, and adding 1 makes the slice begin at the start
  // of the log.
  const since = events.slice(
    events.findLastIndex(({ type, payload }) => type === 'compile_complete' && payload.ok) + 1,
  );
  const asked = since.filter(({ type }) => type === 'compile_repair_requested').length;
  // Keeps the attempt between 1 and 3: no request yet shows as 1, and five requests show as 3.
  const tries = {
    attempt: Math.min(Math.max(asked, 1), MAX_REPAIR_ATTEMPTS),
    maxAttempts: MAX_REPAIR_ATTEMPTS,
  };
  // A running compile comes before any result, as the errors at hand belong to an earlier one.
  if (isCompiling) return { ...tries, phase: 'compiling' };

  const errors = (compileDiagnostics?.compilationErrors ?? []).filter(({ severity }) => severity === 'hard');
  if (errors.length > 0) {
    // If the newest of the two is a request, that repair is still open and the errors are shown
    // with it, even at the last attempt.
    const repair = newestOf(since, 'compile_repair_requested', 'compile_repair_resolved');
    if (repair?.type === 'compile_repair_requested') return { ...tries, errors, phase: 'done_errors' };
    // With the last repair resolved and errors left, two requests give no status, while three give
    // max_attempts.
    return asked >= MAX_REPAIR_ATTEMPTS ? { ...tries, errors, phase: 'max_attempts' } : undefined;
  }
  if (result?.status !== 'compiled') return undefined;
  const suggestions = result.criticFindings ?? [];
  return {
    ...tries,
    critique: { suggestions },
    phase: suggestions.length ? 'done_with_suggestions' : 'done_clean',
  };
}
