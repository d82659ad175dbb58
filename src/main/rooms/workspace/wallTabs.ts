/*
 * Keeps the tabs pinned to a room's wall in its extras. Pinning checks the source, lists the tabs
 * and appends to that list, while unpinning filters first and lists afterwards, so both also drop
 * tabs whose source is gone. A tab's id is derived from its source, which is how a second pin of
 * the same source is recognised.
 */
import { timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  MAX_PINNED_WALL_TABS,
  objectTabParamsSchema,
  tabId,
  type RoomSourceRef,
  type WallIntent,
  type WallTab,
} from '#shared/rooms/index.ts';
import { requireProgram } from '../definitions/programs.ts';
import { changeExtras, readExtras } from './extrasRecord.ts';
import { findProgramSource, readProgramSource } from './roomSources.ts';

/** A room that is archived, or whose chat has drifted, fails every read: that must not cost the owner their pins. */
function isGone(workspaceId: string, programId: string, tab: WallTab): boolean {
  const params = objectTabParamsSchema.safeParse(tab.params).data;
  // Without a readable reference there is no source to look up, so such a tab is dropped as well.
  if (tab.kind !== 'object' || !params) return true;
  try {
    return findProgramSource(workspaceId, programId, params.ref) === undefined;
  } catch {
    return false;
  }
}

/** Drops the tabs whose source is gone. */
export function listWallTabs(workspaceId: string, programId: string): WallTab[] {
  const { wallTabs } = readExtras(workspaceId, programId);
  const live = wallTabs.filter((tab) => !isGone(workspaceId, programId, tab));
  // Stored only when a tab was dropped, so an ordinary listing writes nothing.
  if (live.length < wallTabs.length) changeExtras(workspaceId, programId, () => ({ wallTabs: live }));
  return live;
}

export function pinWallTab(
  workspaceId: string,
  programId: string,
  ref: RoomSourceRef,
  title: string,
): WallTab[] {
  requireProgram(workspaceId, programId);
  // Called for its error alone: a source that cannot be read must not be pinned.
  readProgramSource(workspaceId, programId, ref);
  const id = tabId('object', { ref });
  const live = listWallTabs(workspaceId, programId);
  // Tested before the limit, so pinning a source again succeeds on a full wall. The tab keeps its
  // first title.
  if (live.some((tab) => tab.id === id)) return live;
  if (live.length >= MAX_PINNED_WALL_TABS) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `You can pin up to ${MAX_PINNED_WALL_TABS} tabs. Close one before pinning another.`,
    );
  }
  const tab: WallTab = {
    id,
    kind: 'object',
    params: { ref },
    title,
    origin: 'user',
    pinned: true,
    createdAt: timestamp(),
  };
  return changeExtras(workspaceId, programId, () => ({ wallTabs: [...live, tab] })).wallTabs;
}

export function unpinWallTab(workspaceId: string, programId: string, id: string): WallTab[] {
  requireProgram(workspaceId, programId);
  // An id that matches no tab removes nothing and is no error.
  changeExtras(workspaceId, programId, ({ wallTabs }) => ({
    wallTabs: wallTabs.filter((tab) => tab.id !== id),
  }));
  return listWallTabs(workspaceId, programId);
}

/** The room's screen offers the tab when it next reads the extras. */
export function recordWallOpen(workspaceId: string, programId: string, lastWallIntent: WallIntent): void {
  // Each opening replaces the one before, so only the latest is kept.
  changeExtras(workspaceId, programId, () => ({ lastWallIntent }));
}
