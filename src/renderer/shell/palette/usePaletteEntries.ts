/*
 * Builds the list of commands anew on each render: the places of the rail, finding in the page, a
 * switch to each other workspace, and then the dialogs, the theme and feedback. Each entry carries
 * its own `run`, so the palette needs to know nothing of navigation, workspaces or themes. The
 * order counts, since it is what shows while nothing is typed and what decides between equally
 * good matches.
 */
import { ArrowRightLeft, MessageSquareText, Moon, Pencil, Plus, Sun, TextSearch } from 'lucide-react';
import { useNavigate } from 'react-router';
import { useFeedbackDialog } from '#renderer/shell/feedback/useFeedbackDialog.ts';
import type { NavGroup } from '#renderer/shell/navigation/items.ts';
import { shortcutLabel } from '#renderer/shell/shortcuts.ts';
import { useTheme } from '#renderer/shell/theme.tsx';
import { useWorkspaces } from '#renderer/shell/workspaces/useWorkspaces.ts';
import { useWorkspaceDialog } from '#renderer/shell/workspaces/workspaceDialog.ts';
import { usePerformSwitch } from '../workspaces/useEnterWorkspace.ts';
import type { PaletteEntry } from './matchPaletteEntries.ts';

/**
 * Does nothing. It stands outside the hook so that every render passes on the same function.
 */
const isOpenAlready = () => {};

/** The places that the rail lists, then what can be done anywhere. */
export function usePaletteEntries(places: readonly NavGroup[], onFind: () => void): PaletteEntry[] {
  const navigate = useNavigate();
  const { theme, setTheme } = useTheme();
  const { workspaces, active } = useWorkspaces();
  const performSwitch = usePerformSwitch(isOpenAlready);
  // Only the action is selected, so the palette is not drawn again when other state of the dialog
  // changes.
  const showDialog = useWorkspaceDialog((state) => state.show);
  const openFeedback = useFeedbackDialog((state) => state.setOpen);
  // Any value but `dark` counts as light: the entry then reads "Dark theme" and sets `dark`.
  const isDark = theme === 'dark';
  return [
    ...places
      .flatMap((group) => group.items)
      .filter((item) => !item.sectionHeaderOnly)
      .map(({ id, label, keywords, icon, path }) => ({
        id,
        label,
        icon,
        ...(keywords && { keywords }),
        // The place keeps the rail's own id, because the list of what was used last finds its
        // entries by it. `void` drops what `navigate` returns, as `run` gives nothing back.
        run: () => void navigate(path),
      })),
    { id: 'find', label: 'Find in page', icon: TextSearch, keys: shortcutLabel('f'), run: onFind },
    ...workspaces
      .filter(({ id }) => id !== active?.id)
      .map(({ id, name }) => ({
        id: `workspace-${id}`,
        label: `Switch to ${name}`,
        keywords: ['workspace'],
        icon: ArrowRightLeft,
        // This is the bare id of the workspace. Only the entry's id has the prefix, which keeps it
        // apart from the ids of places.
        run: () => void performSwitch(id),
      })),
    { id: 'new-workspace', label: 'New workspace', icon: Plus, run: () => showDialog('new') },
    { id: 'edit-workspace', label: 'Edit workspace', icon: Pencil, run: () => showDialog('edit') },
    {
      id: 'theme',
      label: isDark ? 'Light theme' : 'Dark theme',
      keywords: ['appearance', 'colors'],
      icon: isDark ? Sun : Moon,
      run: () => setTheme(isDark ? 'light' : 'dark'),
    },
    {
      id: 'feedback',
      label: 'Send feedback',
      keywords: ['help', 'support', 'diagnostics'],
      icon: MessageSquareText,
      run: () => openFeedback(true),
    },
  ];
}
