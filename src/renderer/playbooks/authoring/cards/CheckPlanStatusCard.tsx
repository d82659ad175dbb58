import { Check, CircleAlert } from 'lucide-react';
import { cn } from '#renderer/ui/cn.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { FRIENDLY_SUMMARY } from '#shared/compileErrorGuidance.ts';
import { countOf } from '#shared/countOf.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';

const AT_WORK = { rule: 'border-accent', icon: <Spinner className="text-ink-3" /> };
const CLEAN = { rule: 'border-done', icon: <Check className="text-done-ink" /> };
const LOOKS = {
  saving: AT_WORK,
  compiling: AT_WORK,
  critiquing: AT_WORK,
  done_clean: CLEAN,
  done_with_suggestions: CLEAN,
  done_errors: { rule: 'border-needs', icon: <CircleAlert className="text-needs-ink" /> },
  max_attempts: { rule: 'border-failed', icon: <CircleAlert className="text-failed-ink" /> },
};

export interface CheckPlanStatus {
  phase: keyof typeof LOOKS;
  attempt: number;
  maxAttempts: number;
  errors?: CompilationError[];
  critique?: { skipped?: 'budget'; suggestions: unknown[] };
}

function headlineOf({ phase, attempt, maxAttempts, errors = [], critique }: CheckPlanStatus): string {
  const tries = `(attempt ${attempt} of ${maxAttempts})`;
  return {
    saving: 'Saving plan…',
    compiling: `Checking the plan ${tries}…`,
    critiquing: 'Looking for what could go wrong…',
    done_clean: critique?.skipped
      ? 'The plan holds together. The second look was left out, since the monthly budget is used up.'
      : 'The plan holds together.',
    done_with_suggestions: `The plan holds together, with ${countOf(critique?.suggestions.length ?? 0, 'suggestion')} to look at.`,
    done_errors: `Found ${countOf(errors.length, 'issue')} ${tries}.`,
    max_attempts: `${maxAttempts} tries did not mend it. Say in the chat what should change.`,
  }[phase];
}

export function CheckPlanStatusCard({ status }: { status: CheckPlanStatus }) {
  const { rule, icon } = LOOKS[status.phase];
  const { errors = [] } = status;
  return (
    <div role="status" className={cn('grid grid-cols-1 gap-1 border-l-2 pl-2.5 wrap-anywhere', rule)}>
      <p className="flex gap-1.5 [&>svg]:mt-0.5">
        {icon}
        {headlineOf(status)}
      </p>
      {errors.length > 0 && (
        <ul className="grid gap-1">
          {errors.map(({ errorId, code, message }) => (
            <li key={errorId}>
              {message}
              <span className="block text-ink-2">{FRIENDLY_SUMMARY[code]}</span>
            </li>
          ))}
        </ul>
      )}
      {status.phase === 'done_errors' && <p className="text-ink-2 italic">The planner is mending it.</p>}
    </div>
  );
}
