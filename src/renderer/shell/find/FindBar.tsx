/*
 * Shows the search field, the place among the matches and the buttons to move between them. The
 * searching is done by `searchPage`: each change of the query stops the running search and starts
 * another, which reports its place back into the state here. Keys and buttons move through the
 * search held in a ref, so a step reaches the one that belongs to the latest query.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import { useShortcut } from '#renderer/shell/shortcuts.ts';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { raisedStyles } from '#renderer/ui/layers.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import './find.css';
import { FIND_BAR_CLASS } from './highlightMatches.ts';
import { searchPage, type FindPlace } from './searchPage.ts';

interface FindBarProps {
  onClose: () => void;
}

/** Finds a text in the page: Enter goes on, Shift and Enter back, Escape ends it. */
export function FindBar({ onClose }: FindBarProps) {
  const [query, setQuery] = useState('');
  // `current` counts from 0 and is shown plus one: 0 with a count of 3 reads "1 of 3".
  const [{ current, count }, setPlace] = useState<FindPlace>({ current: 0, count: 0 });
  const search = useRef<ReturnType<typeof searchPage> | null>(null);
  const input = useRef<HTMLInputElement>(null);
  // With the bar already open, the shortcut selects the text in the field, so that typing replaces
  // it.
  useShortcut('f', () => input.current?.select());
  // The effect does nothing but hand back a cleanup, which gives the focus back when the bar goes
  // away.
  useEffect(() => () => returnToPage(), []);

  useEffect(() => {
    const started = searchPage(query, setPlace);
    search.current = started;
    // React runs this before the effect for the next query and on unmount, so old marks are
    // cleared before new ones are made.
    return started.stop;
  }, [query]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') onClose();
    else if (event.key === 'Enter') search.current?.step(event.shiftKey ? -1 : 1);
    else return;
    // Only Escape and Enter come this far. Other keys have returned, as preventing them would stop
    // the typing.
    event.preventDefault();
  };

  return (
    <search
      aria-label="Find in page"
      onKeyDown={onKeyDown}
      className={cn(
        FIND_BAR_CLASS,
        raisedStyles,
        'rise fixed top-13 right-4 flex items-center gap-1 p-1.5 shadow-2',
      )}
    >
      <Input
        ref={input}
        autoFocus
        size="sm"
        type="text"
        aria-label="Find in page"
        placeholder="Find in page"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        className="w-52"
      />
      <output className="min-w-16 px-1 text-center text-small text-ink-2">
        {query && (count === 0 ? 'Not found' : `${current + 1} of ${count}`)}
      </output>
      <IconButton
        icon={ChevronUp}
        label="Previous match"
        disabled={count === 0}
        onClick={() => search.current?.step(-1)}
      />
      <IconButton
        icon={ChevronDown}
        label="Next match"
        disabled={count === 0}
        onClick={() => search.current?.step(1)}
      />
      <IconButton icon={X} label="Close" onClick={onClose} />
    </search>
  );
}
