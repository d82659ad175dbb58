import { Check, Info, MessageSquarePlus, ShieldAlert, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { countOf } from '#shared/countOf.ts';

const CONFIRMING_MS = 2000;

/** A finding about the plan that does not keep it from running. */
export interface CompileAdvisory {
  id: string;
  code: string;
  /** Anything but `caution` and `heads_up` is information. */
  severity?: string;
  message: string;
  /** For the owner, where the message is written for the planner. */
  plain?: string | undefined;
  stepId?: string | undefined;
  suggestion?: string | undefined;
}

export interface AdvisoryHandlers {
  onLocateStep?: (stepId: string) => void;
  onAskPlanner?: (text: string) => void;
}

const SEVERITY_META = {
  caution: { title: 'Worth a look before you Run', Icon: ShieldAlert, tone: 'text-needs-ink' },
  heads_up: { title: 'Heads up', Icon: TriangleAlert, tone: 'text-needs-ink' },
  info: { title: 'For your information', Icon: Info, tone: 'text-ink-2' },
};

export const deriveAdvisoryPartition = (advisories: readonly CompileAdvisory[] = []) => ({
  caution: advisories.filter(({ severity }) => severity === 'caution'),
  headsUp: advisories.filter(({ severity }) => severity === 'heads_up'),
  info: advisories.filter(({ severity }) => severity !== 'caution' && severity !== 'heads_up'),
});

const buildAdvisoryQuestion = ({ stepId, message, suggestion }: CompileAdvisory): string =>
  [
    `The check of the plan found${stepId ? ` (step ${stepId})` : ''}: ${message}`,
    ...(suggestion ? [`Its suggestion: ${suggestion}`] : []),
    'Can you fix this?',
  ].join('\n\n');

export function AdvisoriesCard({
  advisories,
  ...handlers
}: AdvisoryHandlers & { advisories: readonly CompileAdvisory[] }) {
  const { caution, headsUp, info } = deriveAdvisoryPartition(advisories);
  if (advisories.length === 0) return null;
  return (
    <div className="grid grid-cols-1 gap-1">
      <SeverityBucket {...handlers} severity="caution" advisories={caution} defaultOpen />
      <SeverityBucket {...handlers} severity="heads_up" advisories={headsUp} defaultOpen />
      <SeverityBucket {...handlers} severity="info" advisories={info} defaultOpen={false} />
    </div>
  );
}

interface SeverityBucketProps extends AdvisoryHandlers {
  severity: keyof typeof SEVERITY_META;
  advisories: CompileAdvisory[];
  defaultOpen: boolean;
}

function SeverityBucket({ severity, advisories, defaultOpen, ...handlers }: SeverityBucketProps) {
  const { title, Icon, tone } = SEVERITY_META[severity];
  if (advisories.length === 0) return null;
  const label = (
    <>
      <span className={cn('flex items-center gap-1.5 font-medium', tone)}>
        <Icon className="size-3.5!" />
        {title}
      </span>{' '}
      <span className="text-small whitespace-nowrap">{countOf(advisories.length, 'item')}</span>
    </>
  );
  return (
    <Disclosure label={label} defaultOpen={defaultOpen}>
      <ul className="divide-y divide-line">
        {advisories.map((advisory) => (
          <AdvisoryRow key={advisory.id} advisory={advisory} {...handlers} />
        ))}
      </ul>
    </Disclosure>
  );
}

function AdvisoryRow({
  advisory,
  onLocateStep,
  onAskPlanner,
}: AdvisoryHandlers & { advisory: CompileAdvisory }) {
  const { message, plain = message, stepId, suggestion } = advisory;
  return (
    <li className="grid grid-cols-1 gap-1 py-2 wrap-anywhere">
      <p>{plain}</p>
      {suggestion && <p className="text-ink-2">{suggestion}</p>}
      <div className="flex flex-wrap gap-1">
        {onAskPlanner && <AskPlannerCTA advisory={advisory} onAskPlanner={onAskPlanner} />}
        {stepId && (
          <Button size="sm" variant="quiet" className="max-w-full" onClick={() => onLocateStep?.(stepId)}>
            <span className="truncate">Step {stepId}</span>
          </Button>
        )}
      </div>
    </li>
  );
}

function AskPlannerCTA(props: { advisory: CompileAdvisory; onAskPlanner: (text: string) => void }) {
  const { advisory, onAskPlanner } = props;
  const [isConfirming, setConfirming] = useState(false);
  useEffect(() => {
    if (!isConfirming) return undefined;
    const timer = setTimeout(setConfirming, CONFIRMING_MS, false);
    return () => clearTimeout(timer);
  }, [isConfirming]);
  return (
    <Button
      size="sm"
      title={`Ask the planner about: ${advisory.code}`}
      onClick={() => {
        onAskPlanner(buildAdvisoryQuestion(advisory));
        setConfirming(true);
      }}
    >
      {isConfirming ? <Check /> : <MessageSquarePlus />}
      {isConfirming ? 'Drafted into chat' : 'Ask planner'}
    </Button>
  );
}
