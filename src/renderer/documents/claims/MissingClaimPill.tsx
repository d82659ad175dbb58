/*
 * Stands in for a claim that could not be found, showing a shortened id and a button that calls
 * back to the owner, which does the actual search.
 */
import { TriangleAlert } from 'lucide-react';
import { cn } from '#renderer/ui/cn.ts';

const SHOWN_ID_CHARS = 8;

/**
 * Eight characters stay as they are; "abcdefghi" becomes "abcdefgh…". The title and the data
 * attribute keep the full id.
 */
const truncateId = (id: string) => (id.length > SHOWN_ID_CHARS ? `${id.slice(0, SHOWN_ID_CHARS)}…` : id);

interface MissingClaimPillProps {
  claimId: string;
  onRetry: () => void;
  label?: string;
  /**
   * A table's place takes a div, a place within a line the default span.
   */
  as?: 'span' | 'div';
  className?: string;
}

export function MissingClaimPill({
  claimId,
  onRetry,
  label = 'claim',
  as: Element = 'span',
  className,
}: MissingClaimPillProps) {
  return (
    <Element
      data-claim-id={claimId}
      data-claim-status="missing"
      title={`Claim id ${claimId} was not found in this container. The agent may have written a stale or truncated id, or the claim was deleted. Click Retry to refetch.`}
      className={cn(
        'inline-flex items-baseline gap-1 rounded-1 bg-needs-tint px-1.5 py-0.5 font-sans text-small whitespace-nowrap text-needs-ink',
        className,
      )}
    >
      <TriangleAlert className="size-3 self-center" />
      {`${truncateId(claimId)} — ${label} not found`}
      <button
        type="button"
        aria-label="Retry loading claim"
        className="font-semibold underline"
        onClick={(event) => {
          // Keeps the click from handlers on the elements around the pill.
          event.stopPropagation();
          onRetry();
        }}
      >
        Retry
      </button>
    </Element>
  );
}
