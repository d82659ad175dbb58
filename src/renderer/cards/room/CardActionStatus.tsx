import { Check, TriangleAlert } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import type { ButtonSize } from '#renderer/ui/buttonStyles.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { CardActionProgress } from '#shared/rooms/index.ts';
import { CardActionGate } from './CardActionGate.tsx';
import { compactDate } from './cardPresentation.ts';

interface CardActionStatusProps {
  progress: CardActionProgress;
  workspaceId: string;
  onTryAgain?: () => void;
  onChanged: () => void;
  size?: ButtonSize;
}

/** What became of the last button pressed on a card. */
export function CardActionStatus({
  progress,
  workspaceId,
  onTryAgain,
  onChanged,
  size = 'sm',
}: CardActionStatusProps) {
  const { state, runId, summary, finishedAt } = progress;
  const label = <span className="font-medium text-ink">{progress.label}</span>;
  const forms = {
    queued: [<Spinner key="mark" />, <>Queued · {label} · starts when the room is free</>],
    working: [<Spinner key="mark" />, <>Working on it · {label}</>],
    done: [
      <Check key="mark" className="text-done-ink" />,
      [summary, finishedAt && compactDate(finishedAt)].filter(Boolean).join(' · '),
    ],
    not_done: [<TriangleAlert key="mark" className="text-failed-ink" />, <>Couldn't do it: {summary}</>],
    unconfirmed: [
      <TriangleAlert key="mark" className="text-needs-ink" />,
      <>Couldn't confirm {label} finished. Check the room's reply before trying again.</>,
    ],
  };
  return (
    <div role="status" data-state={state} className="flex items-start gap-2 text-ui text-ink-2">
      {state === 'needs_ok' ? (
        <CardActionGate {...{ runId, workspaceId, onChanged, size }} label={progress.label} />
      ) : (
        <>
          <span className="flex h-[1lh] items-center">{forms[state][0]}</span>
          <p className="min-w-0 flex-1 wrap-anywhere">{forms[state][1]}</p>
        </>
      )}
      {state === 'not_done' && onTryAgain && (
        <Button size={size} onClick={onTryAgain}>
          Try again
        </Button>
      )}
    </div>
  );
}
