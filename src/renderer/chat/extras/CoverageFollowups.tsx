import { Compass, X } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import type { CoverageFollowup } from '../session/liveTurn.ts';

interface CoverageFollowupsProps {
  followups: readonly CoverageFollowup[];
  onPick: (query: string) => void;
  onDismiss: () => void;
}

/** Offers to look into what a research reply left open. */
export function CoverageFollowups({ followups, onPick, onDismiss }: CoverageFollowupsProps) {
  if (followups.length === 0) return null;
  return (
    <section className="rounded-3 border border-line-2 bg-sheet py-2 pr-2 pl-3">
      <header className="flex items-center gap-2 text-ui font-medium">
        <Compass className="size-3.5! text-ink-2" />
        Coverage gaps — dig deeper
        <Tooltip text="Dismiss">
          <Button
            variant="quiet"
            size="sm"
            aria-label="Dismiss coverage follow-ups"
            onClick={onDismiss}
            className="ml-auto w-7 px-0"
          >
            <X />
          </Button>
        </Tooltip>
      </header>
      <div className="flex flex-wrap gap-2 pb-1">
        {followups.map(({ label, prefilledQuery }) => (
          <Tooltip key={prefilledQuery} text={prefilledQuery}>
            <Button size="sm" onClick={() => onPick(prefilledQuery)}>
              {label}
            </Button>
          </Tooltip>
        ))}
      </div>
    </section>
  );
}
