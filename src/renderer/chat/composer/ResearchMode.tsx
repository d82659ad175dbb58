/*
 * Holds two small pieces around the research mode: a tooltip wrapped around its switch, and a hint
 * that offers to turn it on. Neither keeps state, so the caller owns the mode and decides when the
 * hint appears.
 */
import { Compass } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';

/** Explains the switch for thorough research. */
export const ResearchModeTooltip = ({
  researchMode,
  children,
}: {
  /**
   * Changes only the wording of the tooltip; the switch itself comes in as children.
   */
  researchMode: boolean;
  children: ReactNode;
}) => (
  <Tooltip
    text={`Research ${researchMode ? 'on' : 'off'}`}
    description="Searches more sources, works longer, and ends with a coverage report. Slower and uses more credits."
    delayMs={300}
  >
    {children}
  </Tooltip>
);

/** Offers thorough research for a message that reads like it. */
export function ResearchModeHint({ show, onEnable }: { show: boolean; onEnable: () => void }) {
  // The caller can keep this mounted and steer it through show alone.
  if (!show) return null;
  return (
    <div className="rise flex items-center gap-2 rounded-3 border border-line-2 bg-sheet py-1.5 pr-1.5 pl-3 text-ui">
      <Compass className="size-3.5! text-ink-2" />
      <span className="min-w-0 flex-1">Looks like a research task — run a thorough multi-source sweep?</span>
      <Button size="sm" onClick={onEnable}>
        Enable
      </Button>
    </div>
  );
}
