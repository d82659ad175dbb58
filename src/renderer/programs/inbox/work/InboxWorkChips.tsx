/*
 * Draws the filters of Work as one row of chips and moves those that do not fit into a menu. An
 * invisible copy of the chips is measured first; its widths and the width of the row go to
 * `fitChips`, which answers with the positions to show. Both the row and its copy come from the
 * same `draw`, so a change to a chip reaches its measurement too. The chosen filter belongs to the
 * parent and changes only through `onFilter`.
 */
import { X } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { RankArrows } from '#renderer/cards/senders/SenderPieces.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import type { OwnerRank } from '#shared/rooms/index.ts';
import { fitChips, type WorkChip, type WorkFilter } from './workChips.ts';

/**
 * In pixels, and it must agree with the `gap-0.5` of the row, or the sum of the chips will differ
 * from what is drawn.
 */
const GAP = 2;
/** No row is wider than this many chips, and a mailbox may have hundreds of topics. */
const MOST_ON_ROW = 24;

/**
 * A key is unique only within its group, so both make the identity of a chip.
 */
const idOf = ({ group, key }: WorkFilter) => `${group}:${key}`;

interface InboxWorkChipsProps {
  /** The first is the chip for all. */
  chips: readonly WorkChip[];
  /**
   * Null stands for no filter, and then the first chip is drawn as the chosen one.
   */
  chosen: WorkFilter | null;
  busy: boolean;
  onRankTopic: (word: string, rank: OwnerRank | null) => void;
  onFilter: (filter: WorkFilter | null) => void;
  strip: ReactNode;
}

/** Follows the width of the row and of every chip in its hidden copy, whose last child stands for the control. */
function useWidths(chipIds: string) {
  const row = useRef<HTMLDivElement>(null);
  const copy = useRef<HTMLDivElement>(null);
  const [measured, setMeasured] = useState({ available: 0, widths: [] as number[] });
  // A layout effect measures before the browser paints, so the first state with no widths is not
  // seen. It runs again when the ids change, since other chips stand in the copy then.
  useLayoutEffect(() => {
    if (!row.current || !copy.current) return undefined;
    const [outer, inner] = [row.current, copy.current];
    const measure = () =>
      setMeasured({
        available: outer.clientWidth,
        widths: [...inner.children].map((child) => child.getBoundingClientRect().width),
      });
    // Measured here once directly, because the observer reports only later, after layout.
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(outer);
    observer.observe(inner);
    return () => observer.disconnect();
  }, [chipIds]);
  return { row, copy, ...measured };
}

export function InboxWorkChips({ chips, chosen, busy, onRankTopic, onFilter, strip }: InboxWorkChipsProps) {
  // If the chosen filter is no longer among the chips, the first chip is current instead.
  const current = chips.find((chip) => chosen && idOf(chip) === idOf(chosen)) ?? chips[0];
  // The chosen chip is kept even past the limit: with chip 40 chosen, it follows the first 24 as
  // candidate 24, counted from 0. Positions from here on are those in `candidates`, not in
  // `chips`.
  const candidates = chips.filter((chip, at) => at < MOST_ON_ROW || chip === current);
  // The current id is added once more at the end so that the string changes with the choice alone.
  // A chosen chip is wider by its arrows and clear button and has to be measured anew.
  const { row, copy, available, widths } = useWidths(
    [...candidates, ...(current ? [current] : [])].map(idOf).join(),
  );
  const active = candidates.findIndex((chip) => chip === current);
  // A chip that is not measured yet counts as 0 wide. The last width is that of the control for
  // the rest, which the copy draws after its chips.
  const fit = fitChips(
    candidates.map((_, at) => widths[at] ?? 0),
    available,
    widths.at(-1) ?? 0,
    GAP,
    active,
  );
  const shown = fit.shown.flatMap((at) => candidates[at] ?? []);
  // Taken from all chips, not from the candidates, so those past the limit can still be reached in
  // the menu.
  const hidden = chips.filter((chip) => !shown.includes(chip));
  // The strip gives way to what always shows: the first chip, the chosen one and the control for the rest.
  const always = new Set([0, active, widths.length - 1]);
  // For widths 40, 60, 90 and a control of 30, with the third chip chosen, this is 40 + 90 + 30
  // plus three gaps of 2, so 166. The set keeps the first chip from counting twice when it is also
  // the chosen one.
  const minWidth = [...always].reduce((sum, at) => sum + (widths[at] ?? 0) + GAP, 0);
  // A click on the chip that is already chosen clears the filter, as does the chip for all.
  const choose = (chip: WorkChip) => onFilter(chip.group === 'all' || chip === current ? null : chip);

  // In the copy the arrows and the clear button are left out, but their boxes of fixed width stay,
  // so both drawings are equally wide. Whoever resizes these controls must resize the boxes.
  function draw(chip: WorkChip, isCopy: boolean) {
    const isOn = chip === current;
    const clears = isOn && chip.group !== 'all';
    const ranks = isOn && chip.group === 'topic';
    return (
      <span
        key={idOf(chip)}
        className={cn('flex shrink-0 items-center rounded-2', clears && 'bg-selected pr-1.5')}
      >
        <Chip on={isOn} count={chip.count} onClick={() => choose(chip)}>
          <span className="max-w-40 truncate first-letter:uppercase">{chip.label}</span>
        </Chip>
        {ranks && (
          <span className="flex w-10">
            {!isCopy && (
              <RankArrows
                small
                what={`“${chip.label}”`}
                rank={chip.rank ?? null}
                disabled={busy}
                onRank={(rank) => onRankTopic(chip.key, rank)}
              />
            )}
          </span>
        )}
        {clears && (
          <span className="flex w-4">
            {!isCopy && (
              <button
                type="button"
                title="Clear"
                aria-label={`Clear “${chip.label}”`}
                className="rounded-1 text-ink-2 hover:text-ink"
                onClick={() => onFilter(null)}
              >
                <X />
              </button>
            )}
          </span>
        )}
      </span>
    );
  }

  // The copy is inert, hidden and without size, so it takes neither focus nor room, while `w-max`
  // inside lets its chips keep their natural width. Its control shows the count of all chips,
  // which the real one cannot exceed, so the width kept for it is enough.
  return (
    <div className="flex h-8 items-center gap-2">
      <div
        ref={row}
        role="group"
        aria-label="Filter Work"
        className="relative flex flex-1 basis-0 items-center gap-0.5"
        style={{ minWidth }}
      >
        {shown.map((chip) => draw(chip, false))}
        {hidden.length > 0 && (
          <Menu
            trigger={
              <Button size="sm" variant="quiet" aria-label={`+${hidden.length} more filters`}>
                +{hidden.length}
              </Button>
            }
          >
            {hidden.map((chip) => (
              <MenuItem key={idOf(chip)} onSelect={() => choose(chip)}>
                <span className="flex-1 first-letter:uppercase">{chip.label}</span>
                <span className="text-small text-ink-3">{chip.count}</span>
              </MenuItem>
            ))}
          </Menu>
        )}
        <div inert aria-hidden className="invisible absolute size-0 overflow-hidden">
          <div ref={copy} className="flex w-max">
            {candidates.map((chip) => draw(chip, true))}
            <Button size="sm" variant="quiet">
              +{chips.length}
            </Button>
          </div>
        </div>
      </div>
      {strip}
    </div>
  );
}
