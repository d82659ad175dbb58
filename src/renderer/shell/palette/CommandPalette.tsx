/*
 * Merges three sources into one list for a dialog: the commands and places of the rail, what was
 * used last in this workspace, and the results of a search for the typed text. The typed text is
 * the state that drives it: each change filters the commands at once, while the search results
 * follow by themselves. A result that is chosen is noted as used and then opened, so it can come
 * back under "Last used" when the palette opens again.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import type { NavGroup } from '#renderer/shell/navigation/items.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { CommandDialog } from '#renderer/ui/CommandDialog.tsx';
import { noteUse, readLastUsed, usePlaceId, type FoundThing } from './lastUsed.ts';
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

/** Commands, places and what the workspace holds, found by typing. */
export function CommandPalette({ places, onFind, onClose }: CommandPaletteProps) {
  const entries = usePaletteEntries(places, onFind);
  const [typed, setTyped] = useState('');
  const openResult = useOpenResult();
  const { groups: found, isSearching } = usePaletteSearch(typed);
  const matched = matchPaletteEntries(typed, entries);
  const workspaceId = useActiveProjectId();
  // Read once, when the palette mounts, so that what is noted while it is open does not reorder
  // the list under the owner's hand.
  const [lastUsed] = useState(() => readLastUsed(workspaceId));
  const here = usePlaceId(places);

  // Serves fresh results and remembered ones alike. The id is built from the kind and the target,
  // so two results of the same name stay apart.
  const entryOf = ({ type, name, target }: FoundThing): PaletteEntry => ({
    id: `${type}-${JSON.stringify(target)}`,
    label: name,
    icon: RESULT_GROUPS[type].icon,
    run() {
      noteUse(workspaceId, { found: { type, name, target } });
      openResult(target);
    },
  });
  const recent = typed.trim()
    ? []
    : lastUsed.flatMap((used) => {
        if ('found' in used) return entryOf(used.found);
        // Returns the very object that `matched` also holds, which is what lets `includes` below
        // leave it out of "Commands". A place that the rail no longer lists, or the one that is
        // open, yields an empty array, and `flatMap` drops it.
        return entries.find(({ id }) => id === used.place && id !== here) ?? [];
      });
  const groups = [
    { heading: 'Last used', entries: recent },
    { heading: 'Commands', entries: matched.filter((entry) => !recent.includes(entry)) },
    ...found.map(({ type, results }) => ({
      heading: RESULT_GROUPS[type].heading,
      entries: results.map(({ name, target }) => ({ ...entryOf({ type, name, target }), isFound: true })),
    })),
  ];
  return (
    <CommandDialog
      {...{ typed, groups, isSearching, onClose }}
      onType={setTyped}
      description="Search for a command to run, or for something in this workspace."
      placeholder="Search, or go to…"
      emptyText={`Nothing found for “${typed.trim()}”`}
    />
  );
}

function useOpenResult(): (target: ResultTarget) => void {
  const navigate = useNavigate();
  return (target) => {
    // All chats open at the same path, so the path cannot tell which one is meant: the session
    // goes into the store first, before the navigation.
    if (target.kind === 'chat') useUIStore.getState().setActiveChatSessionId(target.sessionId);
    void navigate(target.kind === 'chat' ? CHAT_PATH : target.path);
  };
}
