/*
 * Shows a modal search box whose focus stays in the input while a highlight moves through the list
 * below it. The caller owns the typed text and supplies the matching groups; the dialog keeps only
 * the highlighted id and whether Enter is waiting for a search. Arrow keys and pointer movement
 * set the highlight, and without one the first entry counts as current. Enter or a click closes
 * the dialog and runs the entry, though Enter may first wait until the search has answered.
 */
import { Search, type LucideIcon } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import {
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { cn } from './cn.ts';
import { Kbd } from './Kbd.tsx';
import { raisedStyles, scrimStyles } from './layers.ts';
import { returnToPage } from './pageFocus.ts';

interface CommandEntry {
  id: string;
  label: string;
  icon: LucideIcon;
  /** Stands at the right, muted. */
  hint?: string | null;
  /** The keys that do the same. */
  keys?: string;
  /** A search found it, which may still answer to an earlier text. */
  isFound?: boolean;
  /**
   * Called after `onClose`, so it must not count on the dialog still being wanted open.
   */
  run: () => void;
}

interface CommandDialogProps {
  /** For screen readers. */
  description: string;
  placeholder: string;
  typed: string;
  onType: (typed: string) => void;
  /** What matches the typed text. A group without entries is left out. */
  groups: readonly { heading: string; entries: readonly CommandEntry[] }[];
  /** The search has yet to answer to the typed text. */
  isSearching?: boolean;
  emptyText: string;
  footer?: ReactNode;
  onClose: () => void;
}

/** A search box over a list, of which one entry is chosen by keys or pointer. */
export function CommandDialog({
  description,
  placeholder,
  typed,
  onType,
  groups,
  isSearching = false,
  emptyText,
  footer,
  onClose,
}: CommandDialogProps) {
  const listId = useId();
  /** What the owner has gone to. It stays chosen while others come and go around it. */
  const [selectedId, setSelectedId] = useState<string>();
  // Enter was pressed while the search was still running, and the choice is due when it ends.
  const [isEntered, setIsEntered] = useState(false);
  const all = groups.flatMap((group) => group.entries);
  // The id is looked up anew in each render. If its entry has left the list, the first one becomes
  // current, but the id is kept, so the entry is highlighted again should it return.
  const selected = all.find(({ id }) => id === selectedId);
  const current = selected ?? all[0];
  // The input's `aria-activedescendant` and the option's own id both come from here and have to
  // agree, or screen readers lose track of the highlight.
  const optionId = (entry: CommandEntry) => `${listId}-${entry.id}`;

  const choose = (entry: CommandEntry) => {
    onClose();
    entry.run();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Undefined for every key but the two arrows, which lets the other branches have their turn.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Adding the length keeps the remainder from going negative, so the ends join up: with 5
    // entries, up from index 0 gives (0 - 1 + 5) % 5 = 4, and down from index 4 gives (4 + 1 + 5)
    // % 5 = 0.
    if (step && current) setSelectedId(all[(all.indexOf(current) + step + all.length) % all.length]?.id);
    else if (event.key === 'Enter' && isSearching && !selected && (!current || current.isFound))
      setIsEntered(true);
    else if (event.key === 'Enter' && current) choose(current);
    else return;
    // Reached only by keys that were handled, which keeps the arrows from moving the text cursor.
    // Other keys have returned by now and type as usual.
    event.preventDefault();
  };
  // Whoever types and presses Enter at once means what they typed, not what was found for its beginning.
  const chooseFound = useEffectEvent(() => current && choose(current));
  // Turns true in the render where the search has ended after an early Enter.
  const canChoose = isEntered && !isSearching;
  useEffect(() => {
    // The effect event reads the entries of the latest render, so the first result of the finished
    // search is taken, or nothing if there is none. As the effect depends on `canChoose` alone, a
    // later change of the list does not choose again.
    if (canChoose) chooseFound();
  }, [canChoose]);

  return (
    <Primitive.Root open onOpenChange={(open) => !open && onClose()}>
      <Primitive.Portal>
        <Primitive.Overlay data-scrim className={scrimStyles} />
        <Primitive.Content
          onCloseAutoFocus={returnToPage}
          className={cn(
            raisedStyles,
            'rise fixed inset-x-0 top-[12vh] mx-auto flex max-h-[min(30rem,76vh)] w-[calc(100vw-4rem)] max-w-140 flex-col overflow-hidden shadow-3',
          )}
        >
          <Primitive.Title className="sr-only">Command Palette</Primitive.Title>
          <Primitive.Description className="sr-only">{description}</Primitive.Description>
          <label className="flex h-12 shrink-0 items-center gap-2.5 border-b border-line px-4 text-ink-3">
            <Search />
            <input
              autoFocus
              role="combobox"
              aria-expanded
              aria-controls={listId}
              aria-activedescendant={current && optionId(current)}
              aria-label="Search"
              placeholder={placeholder}
              value={typed}
              onChange={(event) => {
                onType(event.target.value);
                // New text drops the highlight, so the first match is current again, and the next
                // line withdraws a waiting Enter, which was meant for the earlier text.
                setSelectedId(undefined);
                setIsEntered(false);
              }}
              onKeyDown={onKeyDown}
              className="h-full min-w-0 flex-1 bg-transparent text-body text-ink outline-none"
            />
          </label>
          <div
            id={listId}
            role="listbox"
            aria-label="Results"
            className="min-h-0 overflow-auto p-1.5 text-ui"
          >
            {groups
              .filter((group) => group.entries.length > 0)
              .map((group) => (
                <div key={group.heading} role="group" aria-label={group.heading}>
                  <p className="px-2.5 pt-2 pb-1 text-small text-ink-3">{group.heading}</p>
                  {group.entries.map((entry) => (
                    <Option
                      key={entry.id}
                      id={optionId(entry)}
                      entry={entry}
                      selected={entry === current}
                      onPoint={() => setSelectedId(entry.id)}
                      onChoose={() => choose(entry)}
                    />
                  ))}
                </div>
              ))}
            {all.length === 0 && !isSearching && (
              <p className="px-2.5 py-6 text-center text-ink-2">{emptyText}</p>
            )}
          </div>
          {footer && (
            <footer className="flex shrink-0 items-center gap-4 border-t border-line px-4 py-2 text-small text-ink-2">
              {footer}
            </footer>
          )}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

interface OptionProps {
  id: string;
  entry: CommandEntry;
  selected: boolean;
  onPoint: () => void;
  onChoose: () => void;
}

/**
 * Takes no focus of its own when highlighted; it only scrolls into view, and with `nearest` the
 * list stays put if the option is already visible. It answers to pointer movement, so options that
 * scroll past a resting pointer do not take the highlight from the arrow keys.
 */
function Option({ id, entry, selected, onPoint, onChoose }: OptionProps) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (selected) element.current?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  const { icon: Icon, label, hint, keys } = entry;
  return (
    <div
      ref={element}
      id={id}
      role="option"
      aria-selected={selected}
      onPointerMove={() => !selected && onPoint()}
      onClick={onChoose}
      className={cn('flex min-h-8 items-center gap-2.5 rounded-2 px-2.5 select-none', selected && 'bg-hover')}
    >
      <Icon />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {hint && <span className="max-w-2/5 truncate text-small text-ink-2">{hint}</span>}
      {keys && <Kbd keys={keys} />}
    </div>
  );
}
