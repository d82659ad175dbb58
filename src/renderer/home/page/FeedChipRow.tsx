/*
 * Keeps a row of filter chips on one line and moves those without room into a menu. An invisible
 * copy of all chips, with the menu button at its end, stays rendered so that chips now in the menu
 * can still be measured. A layout effect reads those widths, fitChips turns them into a set of
 * keys, and that set divides the chips between row and menu. Row and copy must share their faces
 * and styles, or the measured widths would not be those on the screen.
 */
import { Ellipsis } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';

/** Between two chips. The row's own gap says the same. */
const GAP_PX = 6;
/**
 * Used only if there is no measured width for the menu button.
 */
const MORE_WIDTH_PX = 40;

export const chipStyles = (active: boolean): string =>
  cn(
    'inline-flex h-7 shrink-0 items-center gap-1.5 rounded-2 px-2.5 text-ui font-medium whitespace-nowrap',
    active ? 'bg-selected text-ink' : 'text-ink-2 hover:bg-hover',
  );

interface ChipFaceProps {
  label: string;
  count?: number;
  active: boolean;
}

const ChipFace = ({ label, count = 0, active }: ChipFaceProps) => (
  <>
    {label}
    {count > 0 && (
      <span className={cn('text-small', active ? 'text-accent-ink' : 'text-ink-3')}>{count}</span>
    )}
  </>
);

const FeedTypeChip = ({ onChoose, ...face }: ChipFaceProps & { onChoose: () => void }) => (
  <button type="button" aria-pressed={face.active} onClick={onChoose} className={chipStyles(face.active)}>
    <ChipFace {...face} />
  </button>
);

const MoreChipFace = ({ count }: { count: number }) => (
  <>
    <Ellipsis className="size-3.5!" />
    <span className="text-small">{count}</span>
  </>
);

interface ChipWidth {
  key: string;
  active: boolean;
  /** In pixels. */
  width: number;
}

/** The keys of the chips that have room. The active one always shows. */
export function fitChips(chips: readonly ChipWidth[], available: number, moreWidth: number): Set<string> {
  // Starts one gap below zero, because there is one gap fewer than there are chips: widths of 50,
  // 60 and 70 make 192, not 198.
  const total = chips.reduce((sum, { width }) => sum + width + GAP_PX, -GAP_PX);
  if (total <= available) return new Set(chips.map(({ key }) => key));
  const shown = new Set<string>();
  // Room for the menu button and its gap is set aside first. With those three chips, 150 available
  // and a button of 40, the budget is 104; the first chip leaves 48, the second needs 66, and so
  // one chip shows.
  let budget = available - moreWidth - GAP_PX;
  const active = chips.find((chip) => chip.active);
  // Taken without asking whether it fits. In a very narrow row the budget may fall below zero, and
  // then no other chip is added.
  if (active) {
    shown.add(active.key);
    budget -= active.width + GAP_PX;
  }
  for (const { key, width } of chips) {
    if (key === active?.key) continue;
    // Stops here and does not try narrower chips further on. Apart from the active one, the chips
    // shown are thus an unbroken start of the list.
    if (width + GAP_PX > budget) break;
    shown.add(key);
    budget -= width + GAP_PX;
  }
  return shown;
}

interface FilterChip {
  key: string;
  label: string;
  count?: number;
  active: boolean;
  onChoose: () => void;
}

/**
 * With equal sizes, looking one way is enough. Null has no size and so equals no set, which lets
 * the first fitting through.
 */
const isSameSet = (one: ReadonlySet<string> | null, other: ReadonlySet<string>) =>
  one?.size === other.size && [...other].every((key) => one.has(key));

/** The filters on one line. What has no room stands in a menu. */
export function FeedChipRow({ chips, children }: { chips: readonly FilterChip[]; children?: ReactNode }) {
  const row = useRef<HTMLDivElement>(null);
  const copy = useRef<HTMLDivElement>(null);
  // Null until the first measuring, and meanwhile all chips count as shown.
  const [fitting, setFitting] = useState<ReadonlySet<string> | null>(null);
  // A string is compared by value, so the effect does not start again when the parent passes a new
  // array with the same contents. The callbacks are left out, as they change no width.
  const contents = JSON.stringify(chips.map(({ key, label, count, active }) => [key, label, count, active]));
  // A layout effect runs before the browser paints, so the unfitted row is not seen first.
  useLayoutEffect(() => {
    const [area, faces] = [row.current, copy.current];
    if (!area || !faces) return undefined;
    const fit = () => {
      // In the order of the chips, with the menu button last. Its copy carries the count of all
      // chips, so the real count never has more digits than were measured.
      const widths = [...faces.children].map((face) => face.getBoundingClientRect().width);
      const keys = fitChips(
        (JSON.parse(contents) as [string, string, number | undefined, boolean][]).map(
          ([key, , , active], at) => ({
            key,
            active,
            width: widths[at] ?? 0,
          }),
        ),
        area.clientWidth,
        widths.at(-1) ?? MORE_WIDTH_PX,
      );
      // Giving back the old set lets React skip the render when a resize changes nothing.
      setFitting((last) => (isSameSet(last, keys) ? last : keys));
    };
    fit();
    // Refits when the row gets wider or narrower, which no change in the chips would announce.
    const observer = new ResizeObserver(fit);
    observer.observe(area);
    // The typeface may arrive after the first fitting.
    observer.observe(faces);
    return () => observer.disconnect();
  }, [contents]);

  const isShown = ({ key }: FilterChip) => fitting?.has(key) ?? true;
  const hidden = chips.filter((chip) => !isShown(chip));
  const moreLabel = `${hidden.length} more filters`;
  return (
    <div className="flex items-center gap-2">
      <div
        ref={row}
        className="relative flex min-w-0 flex-1 gap-1.5 overflow-clip [overflow-clip-margin:4px]"
      >
        {chips.filter(isShown).map(({ key, ...chip }) => (
          <FeedTypeChip key={key} {...chip} />
        ))}
        {hidden.length > 0 && (
          <Menu
            trigger={
              <Button
                size="sm"
                variant="quiet"
                title="More filters"
                aria-label={moreLabel}
                className={chipStyles(false)}
              >
                <MoreChipFace count={hidden.length} />
              </Button>
            }
          >
            {hidden.map(({ key, label, count = 0, onChoose }) => (
              <MenuItem key={key} onSelect={onChoose}>
                <span className="flex-1">{label}</span>
                {count > 0 && <span className="text-small text-ink-3">{count}</span>}
              </MenuItem>
            ))}
          </Menu>
        )}
        <div inert aria-hidden className="invisible absolute size-0 overflow-hidden">
          <div ref={copy} className="flex w-max">
            {chips.map(({ key, label, count, active }) => (
              <span key={key} className={chipStyles(active)}>
                <ChipFace {...{ label, active, ...(count !== undefined && { count }) }} />
              </span>
            ))}
            <span className={chipStyles(false)}>
              <MoreChipFace count={chips.length} />
            </span>
          </div>
        </div>
      </div>
      {children}
    </div>
  );
}
