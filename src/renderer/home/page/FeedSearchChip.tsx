/*
 * A search in three shapes: a lone icon, a text field while editing, and a chip with the words and
 * the number found. The text belongs to the parent and is sent there at each keystroke, so closing
 * the field has nothing left to submit. Only whether the field is open is kept here.
 */
import { Search, X } from 'lucide-react';
import { useState } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { chipStyles } from './FeedChipRow.tsx';

interface FeedSearchChipProps {
  search: string;
  onChange: (search: string) => void;
  /** How many were found. */
  count: number;
}

/**
 * Stands outside the component so that it stays the same function. React would call a new one
 * after each render and take the focus again.
 */
const takeFocus = (field: HTMLInputElement | null) => field?.focus();

/** A search that takes no more room than it needs. */
export function FeedSearchChip({ search, onChange, count }: FeedSearchChipProps) {
  const [isEditing, setIsEditing] = useState(false);
  const applied = search.trim();

  function clear() {
    onChange('');
    setIsEditing(false);
  }
  function commit() {
    // Spaces alone count as no search here, so the parent is told to drop them too.
    if (!applied && search) onChange('');
    setIsEditing(false);
  }
  // Shared by the open field and the finished chip.
  const cross = (
    <button
      type="button"
      title="Clear search"
      aria-label="Clear search"
      // The field would commit first and take this button away.
      onMouseDown={(event) => event.preventDefault()}
      onClick={clear}
      className="-mr-1 grid size-5 place-items-center rounded-1 text-ink-2 hover:text-ink"
    >
      <X className="size-3.5!" />
    </button>
  );

  // Tested before the text is. Otherwise the first letter typed would turn the field into a chip.
  if (isEditing) {
    return (
      <span
        className={cn(
          chipStyles(false),
          'w-56 border border-edge bg-sheet outline-focus focus-within:outline-2 hover:bg-sheet',
        )}
      >
        <Search className="size-3.5!" />
        <input
          ref={takeFocus}
          value={search}
          placeholder="Search briefings…"
          aria-label="Search briefings"
          onChange={({ target }) => onChange(target.value)}
          onBlur={commit}
          onKeyDown={(event) => {
            // Escape empties the search. It cannot bring back the words from before the edit, as
            // they were replaced while typing.
            if (event.key === 'Escape') clear();
            if (event.key === 'Enter') commit();
          }}
          className="min-w-0 flex-1 bg-transparent text-ink outline-none"
        />
        {cross}
      </span>
    );
  }
  if (!applied) {
    return (
      <button
        type="button"
        title="Search briefings"
        aria-label="Search briefings"
        onClick={() => setIsEditing(true)}
        className={chipStyles(false)}
      >
        <Search />
      </button>
    );
  }
  return (
    <span className={chipStyles(true)}>
      <button
        type="button"
        title="Edit search"
        aria-label={`Edit search "${applied}"`}
        onClick={() => setIsEditing(true)}
        className="flex items-center gap-1.5 rounded-1"
      >
        <Search className="size-3.5!" />
        <span className="max-w-40 truncate">{applied}</span>
        <span className="rounded-full bg-sheet px-1.5 text-small text-ink-2">{count}</span>
      </button>
      {cross}
    </span>
  );
}
