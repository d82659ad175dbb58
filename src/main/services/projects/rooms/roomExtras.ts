/*
 * Names the setting that holds a room's extras and counts the wall tabs in it, giving 0 for
 * whatever cannot be read.
 */
import { getSetting } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** The workspace setting with what the owner has added to a room. */
export const roomExtrasKey = (programId: string): string => `program.extras.${programId}`;

export function extrasCounts(workspaceId: string, programId: string): { wallTabs: number } {
  const extras = parse(getSetting(workspaceId, roomExtrasKey(programId)));
  const wallTabs = isRecord(extras) ? extras.wallTabs : undefined;
  return { wallTabs: Array.isArray(wallTabs) ? wallTabs.length : 0 };
}

function parse(json: string | null): unknown {
  try {
    // A missing setting parses as null and so counts like broken JSON.
    return JSON.parse(json ?? 'null');
  } catch {
    return null;
  }
}
