import { Search } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react';
import { useNavigate } from 'react-router';
import type { NavGroup } from '#renderer/shell/navigation/items.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Kbd } from '#renderer/ui/Kbd.tsx';
import { raisedStyles, scrimStyles } from '#renderer/ui/layers.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import { matchPaletteEntries, type PaletteEntry } from './matchPaletteEntries.ts';
import { RESULT_GROUPS, type ResultTarget } from './searchResults.ts';
import { usePaletteEntries } from './usePaletteEntries.ts';
import { CHAT_PATH, usePaletteSearch } from './usePaletteSearch.ts';

interface CommandPaletteProps {
  /** What the rail lists. */
  places: readonly NavGroup[];
  onFind: () => void;
  onClose: () => void;
}

interface Group {
  heading: string;
  entries: readonly PaletteEntry[];
}

/** Commands, places and what the workspace holds, found by typing. */
export function CommandPalette({ places, onFind, onClose }: CommandPaletteProps) {
  const listId = useId();
  const entries = usePaletteEntries(places, onFind);
  const [typed, setTyped] = useState('');
  const [selected, setSelected] = useState(0);
  const openResult = useOpenResult();
  const found = usePaletteSearch(typed);
  const matched = matchPaletteEntries(typed, entries);
  const groups: Group[] = [
    ...(matched.length > 0 ? [{ heading: 'Commands', entries: matched }] : []),
    ...found.map(({ type, results }) => ({
      heading: RESULT_GROUPS[type].heading,
      entries: results.map(({ id, name, target }) => ({
        id: `${type}-${id}`,
        label: name,
        icon: RESULT_GROUPS[type].icon,
        run: () => openResult(target),
      })),
    })),
  ];
  const all = groups.flatMap((group) => group.entries);
  const current = all[Math.min(selected, all.length - 1)];
  const optionId = (entry: PaletteEntry) => `${listId}-${entry.id}`;

  const choose = (entry: PaletteEntry) => {
    onClose();
    entry.run();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && all.length > 0)
      setSelected((Math.min(selected, all.length - 1) + step + all.length) % all.length);
    else if (event.key === 'Enter' && current) choose(current);
    else return;
    event.preventDefault();
  };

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
          <Primitive.Description className="sr-only">
            Search for a command to run, or for something in this workspace.
          </Primitive.Description>
          <label className="flex h-12 shrink-0 items-center gap-2.5 border-b border-line px-4 text-ink-3">
            <Search />
            <input
              autoFocus
              role="combobox"
              aria-expanded
              aria-controls={listId}
              aria-activedescendant={current && optionId(current)}
              aria-label="Search"
              placeholder="Search, or go to…"
              value={typed}
              onChange={(event) => {
                setTyped(event.target.value);
                setSelected(0);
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
            {groups.map((group) => (
              <div key={group.heading} role="group" aria-label={group.heading}>
                <p className="px-2.5 pt-2 pb-1 text-small text-ink-3">{group.heading}</p>
                {group.entries.map((entry) => (
                  <Option
                    key={entry.id}
                    id={optionId(entry)}
                    entry={entry}
                    selected={entry === current}
                    onPoint={() => setSelected(all.indexOf(entry))}
                    onChoose={() => choose(entry)}
                  />
                ))}
              </div>
            ))}
            {all.length === 0 && (
              <p className="px-2.5 py-6 text-center text-ink-2">Nothing found for “{typed.trim()}”</p>
            )}
          </div>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

interface OptionProps {
  id: string;
  entry: PaletteEntry;
  selected: boolean;
  onPoint: () => void;
  onChoose: () => void;
}

function Option({ id, entry, selected, onPoint, onChoose }: OptionProps) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (selected) element.current?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  const { icon: Icon, label, keys } = entry;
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
      {keys && <Kbd keys={keys} />}
    </div>
  );
}

function useOpenResult(): (target: ResultTarget) => void {
  const navigate = useNavigate();
  return (target) => {
    if (target.kind === 'chat') useUIStore.getState().setActiveChatSessionId(target.sessionId);
    void navigate(target.kind === 'chat' ? CHAT_PATH : target.path);
  };
}
