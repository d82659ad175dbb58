import { useState } from 'react';
import { useNavigate } from 'react-router';
import type { NavGroup } from '#renderer/shell/navigation/items.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { CommandDialog } from '#renderer/ui/CommandDialog.tsx';
import { matchPaletteEntries } from './matchPaletteEntries.ts';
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
  const found = usePaletteSearch(typed);
  const matched = matchPaletteEntries(typed, entries);
  const groups = [
    { heading: 'Commands', entries: matched },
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
  return (
    <CommandDialog
      {...{ typed, groups, onClose }}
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
    if (target.kind === 'chat') useUIStore.getState().setActiveChatSessionId(target.sessionId);
    void navigate(target.kind === 'chat' ? CHAT_PATH : target.path);
  };
}
