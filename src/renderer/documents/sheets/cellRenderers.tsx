/** Cells that show more than their text. */
import type { CustomCellRendererProps } from 'ag-grid-react';
import { Database, TriangleAlert } from 'lucide-react';
import type { ComponentType } from 'react';
import type { SourcedClaimCell } from '#shared/spreadsheets/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { useEnsureClaimLoaded } from '../claims/ClaimContainer.tsx';
import { ClaimPopover } from '../claims/ClaimPopover.tsx';
import { useSourcedClaim } from '../claims/claimStore.ts';
import { MissingClaimPill } from '../claims/MissingClaimPill.tsx';
import { textOf } from './cellText.ts';

/**
 * Shared by several statuses below, so a change of tint here reaches all of them at once.
 */
const AMBER = 'bg-needs-tint text-needs-ink';
const EMERALD = 'bg-done-tint text-done-ink';
/**
 * Keys stand in lower case because the text is lowered before the lookup: "Draft Ready" finds
 * "draft ready". A status that is not listed still gets a pill, in plain ink.
 */
const STATUS_STYLES = new Map([
  ['new', 'bg-running-tint text-running-ink'],
  ['contacted', AMBER],
  ['qualified', 'bg-accent-tint text-accent-ink'],
  ['proposal', EMERALD],
  ['closed', 'text-ink-2'],
  ['enriched', EMERALD],
  ['draft', AMBER],
  ['draft ready', AMBER],
]);

type CellProps = Pick<CustomCellRendererProps<unknown, unknown>, 'value'>;

const Empty = () => <span className="text-ink-3">—</span>;

/**
 * 0 and false come out of `textOf` as "0" and "FALSE", so they get a pill; the dash is left for
 * values without text.
 */
function SelectCellRenderer({ value }: CellProps) {
  const text = textOf(value);
  return text ? <Pill className="border border-line-2 bg-transparent text-ink">{text}</Pill> : <Empty />;
}

function StatusCellRenderer({ value }: CellProps) {
  const text = textOf(value);
  return text ? (
    <Pill className={STATUS_STYLES.get(text.toLowerCase()) ?? 'text-ink'}>{text}</Pill>
  ) : (
    <Empty />
  );
}

/**
 * Joins the first character of the first and last words: "Ada King Lovelace" gives AL. A single
 * word gives its first two, so "Ada" becomes AD. `Array.from` splits by code point, which keeps
 * surrogate pairs whole.
 */
function initials(name: string): string {
  const [first, ...others] = name
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => Array.from(word));
  // Nothing but spaces leaves no words.
  if (!first) return '?';
  return [first[0], others.at(-1)?.[0] ?? first[1]].join('').toUpperCase();
}

function PersonCellRenderer({ value }: CellProps) {
  const name = textOf(value);
  if (!name) return <Empty />;
  return (
    <span className="flex items-center gap-1.5">
      <span
        aria-hidden
        className="grid size-5 shrink-0 place-items-center rounded-full bg-accent-tint text-[9px] leading-none font-semibold text-accent-ink"
      >
        {initials(name)}
      </span>
      <span className="truncate">{name}</span>
    </span>
  );
}

/**
 * The key may be undefined, so a column without a type can be looked up as it is and finds no
 * renderer.
 */
export const TYPED_RENDERERS = new Map<string | undefined, ComponentType<CellProps>>([
  ['select', SelectCellRenderer],
  ['status', StatusCellRenderer],
  ['person', PersonCellRenderer],
]);

/**
 * Rounds to two decimals and groups by the runtime's own locale: 1234.567 reads 1,234.57 in US
 * English. An empty string gets no dash.
 */
export function formatCellValue(value: unknown): string {
  if (value === null || value === undefined) return '—';
  return typeof value === 'number'
    ? value.toLocaleString(undefined, { maximumFractionDigits: 2 })
    : textOf(value);
}

export function SourcedClaimCellRenderer({
  cell,
  onUnbind,
}: {
  cell: SourcedClaimCell;
  onUnbind: () => void;
}) {
  const { sourcedClaimId: claimId, cachedValue } = cell;
  const claim = useSourcedClaim(claimId);
  // Both hooks stand above the early returns, since React needs the same hooks in each render.
  const { retriesExhausted, retry } = useEnsureClaimLoaded(claimId, claim);
  const layout = 'flex w-full items-center justify-between gap-1.5';
  if (!claim && retriesExhausted) return <MissingClaimPill claimId={claimId} onRetry={retry} />;
  // The cached value stays readable beside the spinner until the claim arrives.
  if (!claim) {
    return (
      <span title="Loading claim…" className={layout}>
        <Spinner className="size-3.5" />
        {formatCellValue(cachedValue)}
      </span>
    );
  }
  // A failed claim shows "error" in place of its number; a stale one keeps the number and only
  // changes colour.
  const hasFailed = claim.status === 'error';
  return (
    <ClaimPopover
      claim={claim}
      onRemove={onUnbind}
      trigger={
        <button
          type="button"
          tabIndex={-1}
          data-claim-id={claimId}
          data-claim-status={claim.status}
          className={cn(layout, hasFailed && 'text-failed-ink', claim.status === 'stale' && 'text-needs-ink')}
        >
          {hasFailed ? <TriangleAlert className="size-3.5" /> : <Database className="size-3.5 opacity-70" />}
          <span className="truncate">
            {hasFailed ? 'error' : formatCellValue(claim.computedValuePayload?.lastValue ?? cachedValue)}
          </span>
        </button>
      }
    />
  );
}
