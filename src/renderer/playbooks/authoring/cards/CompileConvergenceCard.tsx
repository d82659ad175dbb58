import { OctagonX, Pencil, RotateCw, SkipForward, TriangleAlert } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { countOf } from '#shared/countOf.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import type { PendingInputEntry } from '#shared/schemas/planView.ts';
import { CardActions, StopCard } from './StopCard.tsx';

type Halt = Pick<
  Extract<PendingInputEntry, { kind: 'convergence' }>,
  'reason' | 'costUsd' | 'attempts' | 'recentFailureClasses'
>;

const ACTIONS = [
  { decision: 'keep_trying', label: 'Try again', Icon: RotateCw },
  { decision: 'edit', label: 'Edit step', Icon: Pencil },
  { decision: 'skip', label: 'Skip this step', Icon: SkipForward },
  { decision: 'cancel', label: 'Stop build', Icon: OctagonX },
] as const;
type ConvergenceDecision = (typeof ACTIONS)[number]['decision'];

interface ConvergenceRecommendation {
  recommended: Exclude<ConvergenceDecision, 'cancel'>;
  headline: string;
  rationale: string;
}

const FAILURE_PHRASES = new Map([
  ['compile_miss', 'an input is missing or wrong'],
  ['runtime_auth', 'the connection needs signing in'],
  ['runtime_quota', 'a quota is used up'],
  ['runtime_rate_limit', 'too many requests'],
  ['runtime_external', 'the service answers with an error'],
]);

export const humanizeStepId = (stepId: string): string =>
  stepId.replace(/[_-]+/g, ' ').replace(/^./, (first) => first.toUpperCase());
const formatSpend = (costUsd = 0): string => (costUsd > 0 ? formatCredits(costUsd) : '');
const describeFailureClass = ([latest = '']: string[] = []): string =>
  FAILURE_PHRASES.get(latest) ?? latest.replaceAll('_', ' ');

function recommendConvergenceAction(halt: Halt & { stepLabel: string }): ConvergenceRecommendation {
  const step = `"${halt.stepLabel.trim() || 'This step'}"`;
  const spend = formatSpend(halt.costUsd);
  const times = halt.attempts ? countOf(halt.attempts, 'time') : 'several times';
  const tried = `Tavrin tried ${times}${spend && ` (about ${spend} so far)`}`;
  switch (halt.reason) {
    case 'repeated_failure_class': {
      const problem = describeFailureClass(halt.recentFailureClasses);
      const failed = problem ? `failed on the same problem (${problem})` : 'failed the same way';
      return {
        recommended: 'edit',
        headline: `${step} keeps hitting the same problem`,
        rationale: `${tried} and each attempt ${failed}, so another try will most likely fail the same way too.`,
      };
    }
    case 'max_cost':
      return {
        recommended: 'skip',
        headline: `${step} has used up its budget`,
        rationale: `${tried} without getting this step working, and it has now used up the budget set aside for it. Continuing is a spending decision only you can make.`,
      };
    case 'max_escalations':
      return {
        recommended: 'keep_trying',
        headline: `${step} ran out of attempts`,
        rationale: `${tried} and ran out of attempts for this step — not out of ideas. Giving it a fresh set of attempts is often enough.`,
      };
    default:
      return {
        recommended: 'keep_trying',
        headline: `${step} is stuck`,
        rationale: `${tried} but couldn't get this step working on its own. You can let it keep trying, change how the step is set up, skip it, or stop the build.`,
      };
  }
}

interface CompileConvergenceCardProps {
  halt: Halt;
  stepLabel: string;
  /** A step that only reads has to be tested. */
  canSkip: boolean;
  isResolving: boolean;
  onDecide: (decision: ConvergenceDecision) => void;
}

/** The build keeps failing on one step, and the owner decides how it goes on. */
export function CompileConvergenceCard({
  halt,
  stepLabel,
  canSkip,
  isResolving,
  onDecide,
}: CompileConvergenceCardProps) {
  const { headline, rationale, ...advice } = recommendConvergenceAction({ ...halt, stepLabel });
  const recommended = advice.recommended === 'skip' && !canSkip ? 'edit' : advice.recommended;
  const spend = formatSpend(halt.costUsd);
  const actions = ACTIONS.filter(({ decision }) => canSkip || decision !== 'skip').toSorted(
    (a, b) => Number(b.decision === recommended) - Number(a.decision === recommended),
  );
  return (
    <StopCard icon={TriangleAlert} title={headline} tone="needs">
      <p>{rationale}</p>
      {spend && (
        <p>
          Spent on this step so far: <b className="font-semibold">{spend}</b>
        </p>
      )}
      {halt.reason === 'max_cost' && (
        <p>Trying again does not renew the budget: if the step fails once more, you are asked again.</p>
      )}
      {isResolving && (
        <p role="status" className="flex items-center gap-1.5">
          <Spinner />
          Applying your choice…
        </p>
      )}
      <CardActions>
        {actions.map(({ decision, label, Icon }) => (
          <Button
            key={decision}
            size="sm"
            variant={decision === recommended ? 'accent' : 'outline'}
            className={decision === 'cancel' ? 'text-failed-ink' : undefined}
            disabled={isResolving}
            onClick={() => onDecide(decision)}
          >
            <Icon />
            {label} {decision === recommended && <span className="text-micro">Recommended</span>}
          </Button>
        ))}
      </CardActions>
    </StopCard>
  );
}
