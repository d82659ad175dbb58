/*
 * Offers to hand a step's problems to the planner, from a button beside the step and from another
 * under its list of errors. Both read `fixState`, so they agree on whether a request can be sent,
 * is running for this step or another, or has used up its attempts. A step names its errors by id,
 * and the errors themselves are looked up in `track.compilationErrors`. The components keep no
 * state of their own: progress shows when the track changes.
 */
import { CircleX, MessageSquare, TriangleAlert, Wrench } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { countOf } from '#shared/countOf.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { CompilationError, CompilationErrorCode } from '#shared/schemas/compilationError.ts';
import type { JobStepTrack } from '../stepTrack.ts';

/**
 * Compared with `compileFixAttempts` and also written into the button titles, so the limit and its
 * wording change together.
 */
const MAX_FIX_ATTEMPTS = 3;
const CAPPED_TITLE = `Planner couldn't fix this in ${MAX_FIX_ATTEMPTS} attempts. Try editing the step inline or rephrasing the goal in chat.`;

/** No change of the plan mends these: they lie in the owner's policy or in Tavrin itself. */
const BEYOND_THE_PLANNER: ReadonlySet<CompilationErrorCode> = new Set([
  'side_effect_policy_violation',
  'wes_version_mismatch',
  'compile_llm_failed',
]);

/**
 * Works by exclusion: a code that is not in the set, including one added later, is offered to the
 * planner.
 */
const isPlannerFixableError = ({ code }: CompilationError): boolean => !BEYOND_THE_PLANNER.has(code);

/**
 * Keeps the order of `errors`. Ids without a matching error drop out, so the result can be shorter
 * than `blockingErrorIds`; an undefined step gives an empty list.
 */
export const errorsOfStep = (step: AuthoringStepStateRecord | undefined, errors: CompilationError[]) =>
  errors.filter(({ errorId }) => step?.blockingErrorIds.includes(errorId));

interface FixProps {
  step: AuthoringStepStateRecord;
  track: JobStepTrack;
}

function fixState({ step, track }: FixProps) {
  const fixable = errorsOfStep(step, track.compilationErrors).filter(isPlannerFixableError);
  // Needs a fixable error, so a step that merely failed its test is never capped. The cap also
  // outranks a pending repair.
  const isCapped = fixable.length > 0 && step.compileFixAttempts >= MAX_FIX_ATTEMPTS;
  // A pending repair without a target counts as this step's own, so each step with such a button
  // then shows it as being fixed.
  const isMine = (track.repairTargetStepId ?? step.stepId) === step.stepId;
  const pending = isMine ? 'mine' : 'other';
  const idle = track.isRepairPending ? pending : 'idle';
  // With 0 recorded attempts the text reads "Attempt 1 of 3."; it appears just in idle titles for
  // fixable errors, which the cap rules out from 3 on. `as const` keeps `state` a union of
  // literals that can index the title tables.
  return {
    fixable,
    state: isCapped ? 'capped' : idle,
    issues: countOf(fixable.length, 'issue'),
    attempt: `Attempt ${step.compileFixAttempts + 1} of ${MAX_FIX_ATTEMPTS}.`,
  } as const;
}

function FixInChatButton({ step, track }: FixProps) {
  const { fixable, state, issues, attempt } = fixState({ step, track });
  // Also hides the button when the step's sole errors are beyond the planner, such as
  // `compile_llm_failed`.
  if (fixable.length === 0) return null;
  const titles = {
    capped: CAPPED_TITLE,
    mine: 'Repair request sent — planner is working on this step…',
    other: 'Another repair is already in progress — wait for the planner to respond.',
    idle: `Ask the planner to fix these ${issues}. ${attempt}`,
  };
  const label = state === 'capped' ? 'Fix limit reached' : 'Ask planner to fix';
  return (
    <Button
      size="sm"
      variant={state === 'capped' ? 'quiet' : 'outline'}
      title={titles[state]}
      disabled={state !== 'idle'}
      onClick={() => track.onFixInChat(step.stepId, fixable)}
    >
      {state === 'mine' ? <Spinner /> : <MessageSquare />}
      {state === 'mine' ? 'Fixing…' : label}
    </Button>
  );
}

/** For the compile problems that the planner can mend, else for a failed test. */
export function InlineFixButton({ step, track }: FixProps) {
  const { fixable, state, issues, attempt } = fixState({ step, track });
  const hasErrors = fixable.length > 0;
  if (!hasErrors && step.state !== 'failed') return null;
  const { stepId, lastTestRunId } = step;
  const titles = {
    capped: CAPPED_TITLE,
    mine: 'Repair in progress — planner is working on this step…',
    other: 'Another repair is already in progress.',
    idle: hasErrors
      ? `Ask the planner to fix ${issues} on this step. ${attempt}`
      : 'Send the test failure to the planner for review and repair.',
  };
  const labels = { capped: 'Fix limit reached', mine: 'Fixing…', other: 'Fix it', idle: 'Fix it' };
  // Compile errors take precedence: a failed step that also has fixable errors sends those, and
  // the test failure goes out when none are left.
  const fix = () =>
    hasErrors
      ? track.onFixInChat(stepId, fixable)
      : track.onFixStepFailure({ stepId, toolName: step.physicalStepSnapshot?.toolName, lastTestRunId });
  return (
    <Button
      size="sm"
      variant={state === 'capped' ? 'quiet' : 'accent'}
      title={titles[state]}
      disabled={state !== 'idle'}
      onClick={fix}
    >
      {state === 'mine' ? <Spinner /> : state !== 'capped' && <Wrench />}
      {labels[state]}
    </Button>
  );
}

export function StepErrorsBlock({ step, track }: FixProps) {
  // Counted from the ids, not from the errors found. Two ids without a match still read as two
  // problems, and the list then falls back to its notice.
  const count = step.blockingErrorIds.length;
  if (count === 0) return null;
  const errors = errorsOfStep(step, track.compilationErrors);
  // On a step that is validated or repaired the same entries are called remarks and lose the
  // failure colour.
  const isAdvisory = step.state === 'validated' || step.state === 'repaired';
  const label = isAdvisory ? (
    <span className="flex items-center gap-1.5 font-medium text-needs-ink">
      <TriangleAlert className="size-3.5" />
      {countOf(count, 'remark')}
    </span>
  ) : (
    <span className="flex items-center gap-1.5 font-medium text-failed-ink">
      <CircleX className="size-3.5" />
      {countOf(count, 'problem')}
    </span>
  );
  return (
    <Disclosure label={label} contentClassName="grid justify-items-start gap-2">
      <ul className="grid gap-2 text-ui wrap-anywhere">
        {errors.map(({ errorId, message, predictedConsequence }) => (
          <li key={errorId}>
            <p>{message}</p>
            {predictedConsequence && <p className="text-ink-2">{predictedConsequence}</p>}
          </li>
        ))}
        {errors.length === 0 && (
          <li>
            Error details unavailable for this step (id mismatch). Check the chat for the latest compile
            message.
          </li>
        )}
      </ul>
      {track.isTestable && <FixInChatButton step={step} track={track} />}
    </Disclosure>
  );
}
