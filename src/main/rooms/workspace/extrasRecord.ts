import { getSetting, upsertSetting } from '#main/db/index.ts';
import { keptUntilWrite } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { WallIntent, WallTab } from '#shared/rooms/index.ts';

export interface StandingRule {
  id: string;
  text: string;
  at: string;
}

/** What a room keeps beside its cards and requests. */
export interface RoomExtras {
  materials: { artifactId: string; addedAt: string }[];
  /** An echo for the timeline: the rules themselves stand in the guideline, where the owner edits them. */
  standingRules: StandingRule[];
  wallTabs: WallTab[];
  lastWallIntent?: WallIntent;
  guidelineDocId?: string;
  /** The agents that the owner added to the crew. */
  crewAgentIds?: string[];
}

export const roomExtrasKey = (programId: string): string => `program.extras.${programId}`;

function parse(text: string | null | undefined): Partial<RoomExtras> {
  try {
    const stored: unknown = JSON.parse(text ?? '{}');
    return isRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}

const recordsIn = <Entry>(list: Entry[] | undefined): Entry[] =>
  Array.isArray(list) ? list.filter((entry) => isRecord(entry)) : [];

const storedTexts = keptUntilWrite<string | null>();

/** A damaged record reads as an empty one. */
export function readExtras(workspaceId: string, programId: string): RoomExtras {
  const key = roomExtrasKey(programId);
  const stored = parse(storedTexts([workspaceId, key], () => getSetting(workspaceId, key)));
  const { lastWallIntent, guidelineDocId, crewAgentIds } = stored;
  return {
    materials: recordsIn(stored.materials),
    standingRules: recordsIn(stored.standingRules),
    wallTabs: recordsIn(stored.wallTabs),
    ...(lastWallIntent && { lastWallIntent }),
    ...(guidelineDocId && { guidelineDocId }),
    ...(Array.isArray(crewAgentIds) && { crewAgentIds }),
  };
}

const writeExtras = (workspaceId: string, programId: string, extras: RoomExtras): void =>
  upsertSetting(workspaceId, roomExtrasKey(programId), JSON.stringify(extras));

/** Replaces the fields that `change` returns, in the record as it stands now. */
export function changeExtras(
  workspaceId: string,
  programId: string,
  change: (extras: RoomExtras) => Partial<RoomExtras>,
): RoomExtras {
  const current = readExtras(workspaceId, programId);
  const next = { ...current, ...change(current) };
  writeExtras(workspaceId, programId, next);
  return next;
}

/** Forgets what the room's work left; what the owner set up stays. */
export function clearRoomExtrasProduced(workspaceId: string, programId: string): void {
  const { lastWallIntent: _forgotten, ...extras } = readExtras(workspaceId, programId);
  writeExtras(workspaceId, programId, { ...extras, standingRules: [], wallTabs: [] });
}

export const listAddedCrewAgentIds = (workspaceId: string, programId: string): string[] =>
  readExtras(workspaceId, programId).crewAgentIds ?? [];

export function setAddedCrewAgentIds(
  workspaceId: string,
  programId: string,
  agentIds: readonly string[],
): void {
  changeExtras(workspaceId, programId, () => ({ crewAgentIds: [...agentIds] }));
}
