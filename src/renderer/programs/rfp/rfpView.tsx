/*
 * Gives the room its components and slots for bids. The email pilot is fetched when Channels is
 * first drawn, with a loading pane until then, so the other views do not wait for its code.
 */
import { lazy, Suspense } from 'react';
import { PaneLoading } from '#renderer/rooms/details/paneParts.tsx';
import type { ProgramView } from '#renderer/rooms/programViews.ts';
import { RfpWall } from './opportunities/RfpWall.tsx';
import { RfpRoomSearches } from './scans/RfpRoomSearches.tsx';
import { RfpScanControl } from './scans/RfpScanControl.tsx';
import { useRfpRoomSlots } from './useRfpRoomSlots.tsx';

/**
 * React's lazy expects a default export, so the named one is passed on under that key.
 */
const RfpEmailPilot = lazy(async () => ({
  default: (await import('./pilot/RfpEmailPilot.tsx')).RfpEmailPilot,
}));

/** What the program for bids adds to its room. */
export const rfpView: ProgramView = {
  Pipeline: RfpWall,
  Actions: RfpScanControl,
  ActivityLead: RfpRoomSearches,
  Channels: () => (
    <Suspense fallback={<PaneLoading />}>
      <RfpEmailPilot />
    </Suspense>
  ),
  useSlots: useRfpRoomSlots,
};
