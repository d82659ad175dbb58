/*
 * Draws a citation number in one of three ways, depending on what the surrounding provider knows.
 * Without a provider the marker stays as plain text.
 */
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { useCitationContext } from './citationContext.ts';

interface CitationBadgeProps {
  index: number;
  /** The message that it stands in. */
  scopeId?: string;
}

/** The small number behind a statement that opens its source. */
export function CitationBadge({ index, scopeId }: CitationBadgeProps) {
  const context = useCitationContext();
  if (!context) return `[cite:${index}]`;
  // A number without a matching source, for example 4 where only 1 to 3 exist, stays visible but
  // is no button, as there is nothing to open.
  if (!context.citations.some((citation) => citation.index === index)) {
    return <sup className="ml-px text-[10px] leading-none text-ink-3">[{index}]</sup>;
  }
  return (
    <Tooltip text={`View source [${index}]`}>
      <button
        type="button"
        aria-label={`View source [${index}]`}
        onClick={() => context.openCitation(index, scopeId)}
        className="ml-px rounded-1 px-px align-super text-[10px] leading-none font-bold text-accent-ink hover:bg-accent-tint"
      >
        {index}
      </button>
    </Tooltip>
  );
}
