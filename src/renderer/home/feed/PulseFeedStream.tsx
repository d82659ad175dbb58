/*
 * Draws one place per slot, whether its row is still there or has left. A live row becomes a
 * decision, through the caller's `drawDecision`, or a feed card; a gone one becomes a single line
 * with its title and, where known, the choice made. Each place measures itself while its card is
 * there, so that the height can be held afterwards. Which rows are gone and which card is open is
 * for the caller to say.
 */
import { Check, X } from 'lucide-react';
import { Suspense, useEffect, useLayoutEffect, useRef, type ReactNode } from 'react';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { cn } from '#renderer/ui/cn.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import type { DecisionCard } from '#shared/feed/index.ts';
import type { HomeEntry } from '#shared/home/index.ts';
import { decisionKey, useDecisionStates } from '../decisions/heldDecisions.ts';
import { PublisherBandHeader } from './listFurniture.tsx';
import { PublisherFeedCard } from './PublisherFeedCard.tsx';
import { titleOf, type Slot, type StreamRow } from './streamEntries.ts';

interface PulseFeedStreamProps {
  slots: readonly Slot[];
  /** Headings part the list by what matters how much. */
  hasBands?: boolean;
  /** `position`: among the decisions shown, from 1. */
  drawDecision: (card: DecisionCard, position: number, count: number) => ReactNode;
  openKey: string | null;
  onOpen: (key: string) => void;
}

/** Home's entries, one after another, in the order given. */
export function PulseFeedStream({
  slots,
  hasBands = false,
  drawDecision,
  openKey,
  onOpen,
}: PulseFeedStreamProps) {
  // Gone decisions are not counted: when the first of three leaves, the next is drawn as 1 of 2.
  const decisions = slots.flatMap(({ row, isGone }) =>
    row.entry.type === 'decision' && !isGone ? row.key : [],
  );
  // With no row left there is none that could move up under the pointer.
  const isEmptied = slots.every(({ isGone }) => isGone);
  // New on every render and filled as the rows are drawn from top to bottom. The first live card
  // of a run claims it, later ones find it taken: two cards of one run with a `runSiblingCount` of
  // 2 get `tied` true, then false. If the first leaves, the second takes over the mark.
  const tiedRuns = new Set<string>();

  function draw({ key, entry }: StreamRow): ReactNode {
    if (entry.type === 'decision') {
      return drawDecision(entry.card, Math.max(decisions.indexOf(key), 0) + 1, decisions.length);
    }
    const { item } = entry;
    const tied = item.runId !== null && item.runSiblingCount > 1 && !tiedRuns.has(item.runId);
    if (tied && item.runId) tiedRuns.add(item.runId);
    return (
      <PublisherFeedCard
        item={item}
        surface="home"
        selected={key === openKey}
        onClick={() => onOpen(key)}
        tied={tied}
      />
    );
  }

  return slots.map((slot, at) => {
    const { row, isGone } = slot;
    // The first row has none before it, so it starts a band. Gone rows count here too, which keeps
    // a heading at its place when the row below it leaves. Rows of one band must be adjacent, or
    // its heading comes twice.
    const startsBand = hasBands && row.band !== slots[at - 1]?.row.band;
    return (
      <StreamPlace
        key={row.key}
        entry={row.entry}
        isGone={isGone}
        keepsHeight={isGone && !isEmptied}
        hasLine={at > 0 && !startsBand}
      >
        {startsBand && (
          <PublisherBandHeader
            band={row.band}
            count={slots.filter((other) => !other.isGone && other.row.band === row.band).length}
          />
        )}
        {!isGone && <Suspense fallback={<LoadingRows rows={1} />}>{draw(row)}</Suspense>}
      </StreamPlace>
    );
  });
}

interface StreamPlaceProps {
  entry: HomeEntry;
  isGone: boolean;
  keepsHeight: boolean;
  hasLine: boolean;
  children: ReactNode;
}

/** Knows its own height, so that it can keep it when its card has left. */
function StreamPlace({ entry, isGone, keepsHeight, hasLine, children }: StreamPlaceProps) {
  const place = useRef<HTMLDivElement>(null);
  const hadFocus = useRef(false);
  // Observing reports the size once at the start, so `--height` is set before any change. It has
  // to stop when the card goes, or the height of the short line would overwrite the one to keep.
  useEffect(() => {
    const box = place.current;
    if (!box || isGone) return undefined;
    const observer = new ResizeObserver(() => box.style.setProperty('--height', `${box.offsetHeight}px`));
    observer.observe(box);
    return () => observer.disconnect();
  }, [isGone]);
  // Focus events bubble in React, so a button within the card sets `hadFocus` as well. The box
  // takes the focus over before the next paint, and the keyboard's place in the list is not lost.
  useLayoutEffect(() => {
    // A button that goes takes the focus with it.
    if (isGone && hadFocus.current) place.current?.focus({ preventScroll: true });
  }, [isGone]);
  return (
    <div
      ref={place}
      tabIndex={-1}
      data-gone={isGone || undefined}
      onFocus={() => (hadFocus.current = true)}
      onBlur={() => (hadFocus.current = false)}
      className={cn(
        '-outline-offset-2 *:border-t-0 first:*:rounded-t-3 last:*:rounded-b-3',
        hasLine && 'border-t border-line',
        keepsHeight && 'h-(--height)',
      )}
    >
      {children}
      {isGone && <Settled entry={entry} />}
    </div>
  );
}

/** What has become of a card that has left. One that went by itself was not decided here. */
function Settled({ entry }: { entry: HomeEntry }) {
  const workspaceId = useActiveProjectId();
  const state = useDecisionStates((states) =>
    entry.type === 'decision' ? states[decisionKey(workspaceId, entry.card)] : undefined,
  );
  // In any other phase, and for feed cards, only the title is shown, without an icon.
  const choice = state?.phase === 'done' ? state.choice : undefined;
  const Icon = choice?.isNo ? X : choice ? Check : undefined;
  return (
    <p className="fade flex items-center gap-2 py-3.5 pr-4 pl-(--margin) text-ui text-ink-3">
      {Icon && <Icon className="size-3.5!" />}
      <span className="truncate">
        {choice && `${choice.done}: `}
        {titleOf(entry)}
      </span>
    </p>
  );
}
