/** How a sourced claim looks inside a text. */
import { ArrowDown, ArrowUp, Database, Minus, TriangleAlert } from 'lucide-react';
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { countOf } from '#shared/countOf.ts';
import { computeDelta, formatTable, formatValue } from '#shared/documents/claimValue.ts';
import type { SourcedClaimRecord } from '#shared/schemas/sourcedClaim.ts';
import { cn } from '#renderer/ui/cn.ts';
import { timeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { Td, Th } from '#renderer/ui/Table.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { useEnsureClaimLoaded } from './ClaimContainer.tsx';
import { ClaimPopover } from './ClaimPopover.tsx';
import { useSourcedClaim } from './claimStore.ts';
import { MissingClaimPill } from './MissingClaimPill.tsx';

interface SurfaceProps {
  claimId: string;
  onDelete?: () => void;
}

const PILL =
  'inline-flex items-baseline gap-1 rounded-1 px-1.5 py-1 font-sans text-body/none whitespace-nowrap';
const ICON = 'size-3 self-center';
/**
 * Keyed by the direction that computeDelta gives.
 */
const TREND_MARKS = { up: ArrowUp, down: ArrowDown, flat: Minus };

/**
 * "missing" and "loading" are states of the display, used while there is no record. A status that
 * is not listed gets a neutral line.
 */
const STATUS_UNDERLINE = new Map([
  ['verified', 'decoration-done-ink'],
  ['stale', 'decoration-needs-ink'],
  ['assumption', 'decoration-needs-ink'],
  ['missing', 'decoration-needs-ink'],
  ['error', 'decoration-failed-ink'],
  ['loading', 'decoration-line-2'],
]);

/**
 * Joins the live record to the search for it. While the record is absent the search runs; when it
 * arrives, the surface renders with it and the timers are cleared.
 */
function useClaim(claimId: string) {
  const claim = useSourcedClaim(claimId);
  return { claim, ...useEnsureClaimLoaded(claimId, claim) };
}

const LoadingPill = () => (
  <span className={cn(PILL, 'border border-dashed border-edge text-small/none text-ink-2')}>
    <Spinner className={ICON} />
    loading claim…
  </span>
);

/**
 * The button that opens the popover, shared by single values and the caption of a table. A failed
 * claim shows "error" in place of its children, so a value that cannot be relied on is not
 * displayed. Staleness is otherwise told by colour alone, hence the hidden words for screen
 * readers.
 */
function StatusChip({
  claim,
  onDelete,
  children,
}: {
  claim: SourcedClaimRecord;
  onDelete?: () => void;
  children: ReactNode;
}) {
  const { id, status } = claim;
  const Icon = status === 'error' ? TriangleAlert : Database;
  const chip = (
    <button
      type="button"
      data-claim-id={id}
      data-claim-status={status}
      className={cn(
        PILL,
        'bg-money-tint font-semibold text-money-ink',
        status === 'stale' && 'bg-needs-tint text-needs-ink',
        status === 'error' && 'bg-failed-tint text-failed-ink',
      )}
    >
      <Icon className={ICON} />
      {status === 'error' ? 'error' : children}
      {status === 'stale' && <span className="sr-only">(out of date)</span>}
    </button>
  );
  return <ClaimPopover claim={claim} trigger={chip} onRemove={onDelete} />;
}

export function SourcedClaimInlineChip({ claimId, onDelete }: SurfaceProps) {
  const { claim, retriesExhausted, retry } = useClaim(claimId);
  // Loading is shown until the search is exhausted. A retry clears that flag, so the loading pill
  // comes back.
  if (!claim)
    return retriesExhausted ? <MissingClaimPill claimId={claimId} onRetry={retry} /> : <LoadingPill />;
  return (
    <StatusChip claim={claim} onDelete={onDelete}>
      {formatValue(claim)}
      <TrendBadge claim={claim} />
    </StatusChip>
  );
}

function TrendBadge({ claim }: { claim: SourcedClaimRecord }) {
  const trend = computeDelta(claim);
  if (!trend) return null;
  const Mark = TREND_MARKS[trend.dir];
  // The arrow carries the direction and the number has no sign: a pct of -0.124 reads as a down
  // arrow with 12%. The colour follows trend.good, which is separate from the direction, so a fall
  // can be shown as good.
  return (
    <span
      title={`vs prior period: ${claim.computedValuePayload?.comparison?.window ?? ''}`}
      className={cn(
        'inline-flex items-baseline text-small/none',
        trend.good ? 'text-done-ink' : 'text-failed-ink',
        trend.dir === 'flat' && 'text-ink-2',
      )}
    >
      <Mark role="img" aria-label={trend.dir} className={ICON} />
      {`${(Math.abs(trend.pct) * 100).toFixed(0)}%`}
    </span>
  );
}

export function SourcedClaimBlockTable({ claimId, onDelete }: SurfaceProps) {
  const { claim, retriesExhausted, retry } = useClaim(claimId);
  // Stands before the early returns, because hooks must run in the same order at each render.
  useMinute();
  if (!claim) {
    return retriesExhausted ? (
      <MissingClaimPill as="div" label="table" claimId={claimId} onRetry={retry} />
    ) : (
      <LoadingPill />
    );
  }
  const { lastRefreshedAt, truncated } = claim.computedValuePayload ?? {};
  // An agent may have given a single value a line of its own.
  if (claim.renderKind !== 'block_table')
    return <SourcedClaimInlineChip claimId={claimId} onDelete={onDelete} />;
  const columns = formatTable(claim.computedValuePayload);
  // The table is held by column, so the first column's texts give the number of rows. Without
  // columns there are 0 rows, and the caption stands alone.
  const rows = columns[0]?.texts ?? [];
  // The figure is drawn from the claim and is not text of the document, so it is closed to
  // editing. Row n takes texts[n] from each column. The scrolling area can take the focus, so that
  // the keyboard can scroll it.
  return (
    <figure
      contentEditable={false}
      className="my-1 w-full min-w-0 rounded-2 border border-line font-sans text-ui"
    >
      <figcaption className="flex flex-wrap items-center justify-between gap-2 px-3 py-2">
        <StatusChip claim={claim} onDelete={onDelete}>
          {claim.sourceRefs[0]?.label ?? 'Source'}
        </StatusChip>
        <span className="text-small text-ink-2">
          {`${truncated ? 'first ' : ''}${countOf(rows.length, 'row')} · `}
          {lastRefreshedAt ? `refreshed ${timeAgo(lastRefreshedAt)}` : 'never refreshed'}
        </span>
      </figcaption>
      {rows.length > 0 && (
        <div role="group" aria-label="Sourced table" tabIndex={0} className="max-h-96 overflow-auto">
          <table className="w-full whitespace-nowrap [&_td]:align-middle! [&_th]:align-middle!">
            <thead>
              <tr>
                {columns.map(({ name, figures }) => (
                  <Th key={name} figures={figures}>
                    {name}
                  </Th>
                ))}
              </tr>
            </thead>
            <tbody>
              {rows.map((_, place) => (
                // oxlint-disable-next-line react/no-array-index-key -- rows have no id, and may be equal
                <tr key={place}>
                  {columns.map(({ name, figures, texts }) => (
                    <Td key={name} figures={figures}>
                      {texts[place]}
                    </Td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
    </figure>
  );
}

export function SourcedClaimNarrativeSpan({
  claimId,
  onDelete,
  words,
  children,
}: SurfaceProps & { words: string; children: ReactNode }) {
  const { claim, retriesExhausted, retry } = useClaim(claimId);
  // The record's own status wins; without a record the state of the search decides.
  const status = claim?.status ?? (retriesExhausted ? 'missing' : 'loading');
  // Shared by the three forms below, so the words keep the same look and attributes while the
  // claim loads, is found or is missing.
  const underlined = {
    'data-claim-id': claimId,
    'data-claim-status': status,
    className: cn(
      'underline decoration-dotted decoration-[1.5px] underline-offset-4',
      STATUS_UNDERLINE.get(status) ?? 'decoration-ink-3',
    ),
  };
  if (claim) {
    // A name is read out in place of the passage, so it begins with it.
    const name = `${words}: Inspect ${claim.claimType} provenance`;
    // A span in the role of a button, since the words inside remain text of the editor. It lacks a
    // button's own keyboard handling, which clickOnEnter supplies.
    const text = (
      <span
        {...underlined}
        role="button"
        tabIndex={0}
        aria-label={name}
        onKeyDown={clickOnEnter}
        onMouseDown={leaveFocusToEditor}
      >
        {children}
      </span>
    );
    return <ClaimPopover claim={claim} trigger={text} onRemove={onDelete} />;
  }
  // The words can be read while the claim is looked for; there is nothing to open yet.
  if (!retriesExhausted) return <span {...underlined}>{children}</span>;
  // The retry button sits inside the passage but is closed to editing, so that it does not become
  // part of the words. Its click is stopped there and does not reach the elements around it.
  return (
    <span {...underlined} title={`Claim id ${claimId} was not found in this container. Click to retry.`}>
      {children}
      <button
        type="button"
        contentEditable={false}
        aria-label="Claim not found — retry"
        className="ml-0.5 text-needs-ink"
        onClick={(event) => {
          event.stopPropagation();
          retry();
        }}
      >
        <TriangleAlert className="size-3" />
      </button>
    </span>
  );
}

/** The editor follows the cursor only while it has the focus itself. */
function leaveFocusToEditor({ currentTarget: passage }: MouseEvent<HTMLElement>): void {
  // Without a tabindex the passage cannot take the focus from the mouse press, which then goes to
  // the editable text around it. ClaimPopover relies on this when it opens: it finds the editor
  // focused and lets the next key close it.
  passage.removeAttribute('tabindex');
  // Put back after the browser has dealt with the press, so that the passage can still be reached
  // with Tab.
  setTimeout(() => passage.setAttribute('tabindex', '0'));
}

/** Not on Space, which is a character of the text. */
function clickOnEnter(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Enter') return;
  // Stops the key's own effect, such as a line break; the click then opens the popover as the
  // mouse would. While the cursor is in the text the key goes to the editor's element and not to
  // this span.
  event.preventDefault();
  event.currentTarget.click();
}
