/*
 * Draws the small pieces that a sender card and its lines are put together from. Nothing here
 * fetches or saves: data comes in as props, and a press goes back out through a callback whose
 * owner does the work and hands down the busy flag. The rank arrows go through `LineButton`, which
 * ignores presses while busy, whereas the menu disables its own items. The one state held here is
 * whether a long summary is unfolded.
 */
import { ArrowDown, ArrowUp, ChevronDown } from 'lucide-react';
import { Fragment, useState, type ReactNode } from 'react';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Menu, MenuItem, MenuLabel, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import type { OwnerRank, SenderLineMenuItem } from '#shared/rooms/index.ts';
import { avatarInitials, avatarTone } from './senderDisplay.ts';

/**
 * Measured on the text's length, not on drawn lines: 120 gets no fold button, 121 does.
 */
const SUMMARY_FOLD_CHARS = 120;

export const RANK_WORD: Record<OwnerRank, string> = { raise: 'higher', lower: 'lower' };

export function InitialsAvatar({
  name,
  toneKey = name,
  size = 32,
}: {
  name: string;
  /**
   * Decides the background colour. Give a key that stays the same for one sender where the shown
   * name can vary.
   */
  toneKey?: string;
  /**
   * In pixels; below 26 the initials switch to smaller lettering.
   */
  size?: number;
}) {
  return (
    <span
      aria-hidden
      style={{ width: size, height: size }}
      className={cn(
        'grid shrink-0 place-items-center rounded-full font-semibold text-ink',
        size < 26 ? 'text-[0.625rem]' : 'text-micro',
        avatarTone(toneKey),
      )}
    >
      {avatarInitials(name)}
    </span>
  );
}

/**
 * A button that rests while any action of its list runs, and keeps the focus meanwhile. The second half of
 * a double click is dropped: by then the next line's button may stand under the pointer.
 */
export function LineButton({ busy, onPress, ...rest }: ButtonProps & { busy: boolean; onPress: () => void }) {
  // `rest` is spread before `aria-disabled` and `onClick`, so a caller can restyle the button but
  // not replace the guard. A native `disabled` would take the button out of the focus order.
  return (
    <Button
      size="sm"
      {...rest}
      aria-disabled={busy || undefined}
      onClick={({ detail }) => {
        // `detail` is the click count: 1 for a single click, 2 for the second of a double click,
        // and 0 for Enter or Space, so the keyboard passes.
        if (!busy && detail < 2) onPress();
      }}
    />
  );
}

interface RankArrowsProps {
  what: string;
  /**
   * Null while the owner has set no rank; then neither arrow is on.
   */
  rank: OwnerRank | null;
  onRank: (rank: OwnerRank | null) => void;
  disabled: boolean;
  small?: boolean;
}

export function RankArrows({ what, rank, onRank, disabled, small = false }: RankArrowsProps) {
  return (['raise', 'lower'] as const).map((to) => {
    const label = `Rank ${what} ${RANK_WORD[to]}`;
    // With `rank` at 'raise', the up arrow is on and sends null when pressed, while the down arrow
    // sends 'lower' at once, with no clearing in between.
    const isOn = rank === to;
    return (
      <Tooltip key={to} text={isOn ? `${label} (on; click to clear)` : label}>
        <LineButton
          variant="quiet"
          aria-label={label}
          aria-pressed={isOn}
          busy={disabled}
          onPress={() => onRank(isOn ? null : to)}
          className={cn('px-0', small ? 'size-5' : 'w-7', isOn && 'border-edge bg-selected text-ink')}
        >
          {to === 'raise' ? <ArrowUp /> : <ArrowDown />}
        </LineButton>
      </Tooltip>
    );
  });
}

export function LineSummary({ text, onOpen }: { text: string; onOpen?: () => void }) {
  // Unfolding only lifts the two-line clamp. The button stands outside the clickable text, so
  // pressing it does not also call `onOpen`.
  const [whole, setWhole] = useState(false);
  return (
    <div className="flex items-end gap-2 text-ui text-ink-2">
      {/* The keyboard opens the line by its title. */}
      <div
        role="presentation"
        onClick={onOpen}
        className={cn('min-w-0 wrap-anywhere', !whole && 'line-clamp-2', onOpen && 'cursor-pointer')}
      >
        {text}
      </div>
      {text.length > SUMMARY_FOLD_CHARS && (
        <button
          type="button"
          aria-expanded={whole}
          className="rounded-1 text-small font-medium text-ink hover:underline"
          onClick={() => setWhole(!whole)}
        >
          {whole ? 'less' : 'more'}
        </button>
      )}
    </div>
  );
}

/** A link's label may be a model's words about a stranger's mail; where it leads is not. Never cut short. */
export function LinkHost({ href, className }: { href: string | undefined; className?: string }) {
  const host = href && URL.parse(href)?.host;
  return host && <span className={cn('text-small font-normal wrap-anywhere', className)}>{host}</span>;
}

interface RowMoreProps {
  items: readonly SenderLineMenuItem[];
  disabled: boolean;
  onChoose: (action: string) => void;
}

export function RowMore({ items, disabled, onChoose }: RowMoreProps) {
  // Without items the trigger would open an empty menu.
  if (items.length === 0) return null;
  return (
    <Menu
      className="max-w-96"
      trigger={
        <Button size="sm" variant="quiet" data-quiet="">
          More
          <ChevronDown />
        </Button>
      }
    >
      {items.map(({ action, label, href, hint, group, divider }, at) => {
        // Undefined for the first item. For groups A, A, none: the label A stands above the first
        // item only, and a separator comes before the third. Items of one group must be
        // neighbours, or their label is drawn again.
        const groupBefore = items[at - 1]?.group;
        return (
          <Fragment key={action}>
            {at > 0 && (divider || (groupBefore && !group)) && <MenuSeparator />}
            {group && group !== groupBefore && <MenuLabel>{group}</MenuLabel>}
            <MenuItem disabled={disabled} onSelect={() => onChoose(action)}>
              <span className="flex-1">{label}</span>
              <LinkHost href={href} className="text-ink-3" />
              {hint && <span className="text-small wrap-anywhere text-ink-3">{hint}</span>}
            </MenuItem>
          </Fragment>
        );
      })}
    </Menu>
  );
}

export function SenderSection({
  title,
  count,
  children,
}: {
  title: string;
  count: number;
  children: ReactNode;
}) {
  // The `has-` class hides the heading too when the element right after it is empty and the last
  // one. It needs an element to match, so children that render nothing at all leave the heading
  // standing.
  return (
    // What it was opened for may not be there yet, or not any more.
    <section className="border-t border-line first:border-t-0 has-[>h3+:empty:last-child]:hidden [&>h3+*]:border-t-0">
      <h3 className="-mb-1 px-4 pt-3 text-small font-semibold text-ink-2">
        {title}
        {count > 0 && ` · ${count}`}
      </h3>
      {children}
    </section>
  );
}
