/*
 * Wraps a trigger in a popover that shows a claim's value or type, its status, sources, query and
 * evidence. The outer component holds the open state and decides which actions are possible; the
 * inner one only draws, and leaves out the button of an action it is not given. Refreshing goes
 * through the store, which brings the new record back as the claim prop, while removing changes
 * both the store and the document.
 */
import { RefreshCw } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { formatValue } from '#shared/documents/claimValue.ts';
import { COMPUTED_VALUE, type SourcedClaimRecord } from '#shared/schemas/sourcedClaim.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { timeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Popover } from '#renderer/ui/Popover.tsx';
import { useSourcedClaimContainerInfo } from './ClaimContainer.tsx';
import { refreshClaim, removeClaim } from './claimStore.ts';
import { useRefreshing } from './useRefreshing.ts';

interface ClaimPopoverProps {
  claim: SourcedClaimRecord;
  /** One button. */
  trigger: ReactNode;
  /** Takes the claim out of the document. Without it, removing is not offered. */
  onRemove?: () => void;
}

/** Opens where a claim comes from, and what can be done with it. */
export function ClaimPopover({ claim, trigger, onRemove }: ClaimPopoverProps) {
  const [isOpen, setIsOpen] = useState(false);
  const { refreshing, refresh } = useRefreshing(() => refreshClaim(claim.id));
  // Needs both an editable container and a handler. Outside a container the info is undefined, and
  // removing is not offered.
  const canRemove = useSourcedClaimContainerInfo()?.isEditable && onRemove;
  // A click into a passage also sets the cursor. The next key is for the text, and must not press a button here.
  const [isTyping, setIsTyping] = useState(false);
  const changeOpen = (open: boolean) => {
    // Read at the moment of opening, while the focus is still where the click left it. Closing
    // does not change the answer.
    if (open) setIsTyping(document.activeElement?.getAttribute('contenteditable') === 'true');
    setIsOpen(open);
  };
  useEffect(() => {
    if (!isOpen || !isTyping) return;
    const close = () => setIsOpen(false);
    // Listens in the capture phase, so the popover closes before an element further in can handle
    // the key or stop it. The event is not cancelled and goes on to the text.
    document.addEventListener('keydown', close, true);
    // The capture flag must match the one used for adding, or the listener would stay on the
    // document.
    return () => document.removeEventListener('keydown', close, true);
  }, [isOpen, isTyping]);
  // Both halves are needed: the store forgets the record, and onRemove takes the node out of the
  // text. A node left behind would find its claim absent and start to reload the container.
  const remove = () => {
    setIsOpen(false);
    removeClaim(claim.id);
    onRemove?.();
  };
  // Only a computed value can be refreshed. For the other claim types the handler is undefined,
  // which hides the button.
  return (
    <Popover
      label="Sourced claim"
      trigger={trigger}
      open={isOpen}
      onOpenChange={changeOpen}
      leavesFocus={isTyping}
      className="w-88"
    >
      <EvidenceInspectorPopoverContent
        claim={claim}
        refreshing={refreshing}
        onRefresh={claim.claimType === COMPUTED_VALUE ? refresh : undefined}
        onRemove={canRemove ? remove : undefined}
      />
    </Popover>
  );
}

const NEEDS = 'bg-needs-tint text-needs-ink';
/**
 * A status without an entry here is shown by its raw name in a neutral tone.
 */
const STATUSES = new Map([
  ['verified', { label: 'Verified', tone: 'bg-done-tint text-done-ink' }],
  ['stale', { label: 'Out of date', tone: NEEDS }],
  ['error', { label: 'Failed', tone: 'bg-failed-tint text-failed-ink' }],
  ['assumption', { label: 'Assumed', tone: NEEDS }],
  ['inferred', { label: 'Inferred', tone: 'bg-well text-ink-2' }],
]);

interface InspectorProps {
  claim: SourcedClaimRecord;
  refreshing: boolean;
  /**
   * Leaving out a handler hides its button.
   */
  onRefresh?: () => void;
  onRemove?: () => void;
}

function EvidenceInspectorPopoverContent({ claim, refreshing, onRefresh, onRemove }: InspectorProps) {
  const { computedValuePayload: payload, claimType, sourceRefs, evidence, lastVerifiedAt } = claim;
  const { label, tone } = STATUSES.get(claim.status) ?? { label: claim.status, tone: 'bg-well text-ink-2' };
  const isComputed = claimType === COMPUTED_VALUE;
  const isTable = claim.renderKind === 'block_table';
  // Compares with undefined and null because a prior value of 0 is a real one and must be shown.
  const prior = payload?.comparison && payload.priorValue !== undefined && payload.priorValue !== null;
  // The heading is the formatted value for a computed claim, "Table" for a table, and otherwise
  // the claim type with spaces for underscores. The prior value is formatted through a copy of the
  // payload in which it takes the place of lastValue: with lastValue 120 and priorValue 100,
  // formatValue gets 100 and the same other fields. The list of facts is hidden when none of them
  // applies, so that it leaves no gap.
  return (
    <div className="grid grid-cols-1 gap-3 wrap-anywhere">
      <header className="flex items-center justify-between gap-3">
        <p className="text-head first-letter:uppercase">
          {isComputed && !isTable ? formatValue(claim) : isTable ? 'Table' : claimType.replaceAll('_', ' ')}
        </p>
        <span className={cn('shrink-0 rounded-1 px-1.5 py-0.5 text-small font-medium', tone)}>{label}</span>
      </header>
      {claim.reasoningSummary && <p className="text-ink-2">{claim.reasoningSummary}</p>}
      {claim.status === 'stale' && (
        <p className="text-needs-ink">The dataset has changed since this was computed. Refresh it.</p>
      )}
      {claim.status === 'error' && <p className="text-failed-ink">{claim.lastError}</p>}
      <dl className="grid grid-cols-1 gap-3 empty:hidden">
        {!isComputed && claim.textSnapshot && <Fact name="Statement">{claim.textSnapshot}</Fact>}
        {prior && (
          <Fact name={payload.comparison?.window || 'Prior period'}>
            {formatValue({
              textSnapshot: '',
              computedValuePayload: { ...payload, lastValue: payload.priorValue },
            })}
          </Fact>
        )}
        {sourceRefs.length > 0 && (
          <Fact name="Source">{sourceRefs.map((source) => source.label).join(', ')}</Fact>
        )}
        {payload?.querySql && (
          <Fact name="Query">
            <code className="block rounded-1 bg-well p-2 font-mono text-small whitespace-pre-wrap">
              {payload.querySql}
            </code>
          </Fact>
        )}
        {evidence.length > 0 && (
          <Fact name="Evidence">
            {evidence.map(({ quote, source }) => (
              <blockquote key={`${source}:${quote}`} className="mt-1 border-l-2 border-line-2 pl-2">
                {quote}
                <cite className="block text-small text-ink-2 not-italic">{source}</cite>
              </blockquote>
            ))}
          </Fact>
        )}
      </dl>
      <footer className="flex items-center gap-2">
        {onRefresh && (
          <Button size="sm" pending={refreshing} onClick={onRefresh}>
            {!refreshing && <RefreshCw />}
            Refresh
          </Button>
        )}
        {onRemove && (
          <Button size="sm" variant="quiet" onClick={onRemove}>
            Remove
          </Button>
        )}
        <p className="ml-auto text-small text-ink-2">
          {lastVerifiedAt ? `verified ${timeAgo(lastVerifiedAt)}` : 'never verified'}
        </p>
      </footer>
    </div>
  );
}

/**
 * The div makes a name and its value one cell of the grid; a description list allows such a
 * wrapper.
 */
const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt className="kind mb-0.5">{name}</dt>
    <dd>{children}</dd>
  </div>
);
