/*
 * Gathers what is mounted once for all screens: hooks that run without drawing anything, two
 * shortcuts, and the dialogs, toasts and bars that lie over the page. Whether the palette is open
 * is decided by the parent, whose search button opens it too, while the find bar and the feedback
 * dialog are governed from here.
 */
import { lazy, Suspense, useState } from 'react';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import { useFeedbackDialog } from './feedback/useFeedbackDialog.ts';
import { FindBar } from './find/FindBar.tsx';
import type { NavGroup } from './navigation/items.ts';
import { CommandPalette } from './palette/CommandPalette.tsx';
import { useNotingPlaces } from './palette/lastUsed.ts';
import { RunToasts } from './runs/RunToasts.tsx';
import { useRuns } from './runs/useRuns.ts';
import { useShortcut } from './shortcuts.ts';
import { useNotingShown } from './shownPlaces.ts';
import { useUsageRecording } from './useUsageRecording.ts';
import { useFollowActiveProject } from './workspaces/useEnterWorkspace.ts';
import { WorkspaceDialogs } from './workspaces/WorkspaceDialogs.tsx';

/**
 * `lazy` wants a module with a default export, so the named one is wrapped.
 */
const PageTourHost = lazy(async () => ({
  default: (await import('./tours/PageTourHost.tsx')).PageTourHost,
}));

const FeedbackDialog = lazyPart(async () => (await import('./feedback/FeedbackDialog.tsx')).FeedbackDialog);

interface WindowToolsProps {
  /** What the rail lists. */
  places: readonly NavGroup[];
  paletteOpen: boolean;
  onPaletteOpenChange: (open: boolean) => void;
}

/** What opens over every screen, and what watches over all of them. */
export function WindowTools({ places, paletteOpen, onPaletteOpenChange }: WindowToolsProps) {
  const [isFinding, setIsFinding] = useState(false);
  const feedback = useFeedbackDialog();
  // The shortcut and the palette's own entry both open the find bar through this.
  const find = () => setIsFinding(true);
  useFollowActiveProject();
  useUsageRecording();
  useNotingPlaces(places);
  useNotingShown();
  // This shortcut toggles the palette, whereas the one for finding only opens: pressed again, it
  // leaves the bar where it is.
  useShortcut('k', () => onPaletteOpenChange(!paletteOpen));
  useShortcut('f', find);
  return (
    <>
      <RunToasts runs={useRuns()} />
      <WorkspaceDialogs />
      <Suspense>{feedback.isOpen && <FeedbackDialog onClose={() => feedback.setOpen(false)} />}</Suspense>
      {paletteOpen && (
        <CommandPalette places={places} onFind={find} onClose={() => onPaletteOpenChange(false)} />
      )}
      <Suspense>
        <PageTourHost />
      </Suspense>
      {isFinding && <FindBar onClose={() => setIsFinding(false)} />}
    </>
  );
}
