import { hash } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import {
  getDb,
  programRoomGoalTasks as goalTasks,
  programRoomNextActions as nextActions,
} from '#main/db/index.ts';
import type { ProgramDefinition, RoomBackgroundPolicy } from '#shared/rooms/index.ts';
import { isProgramPaused, readProgramCharterRow } from '../../definitions/charterRow.ts';
import { localProgramDefinition, programRow } from '../../definitions/programs.ts';
import { getProgramSourceBinding, isProgramSourceReady } from '../../setup/sources.ts';
import {
  INBOX_NOT_READY,
  ROOM_ARCHIVED,
  ROOM_PAUSED_REASON,
  roomState,
  writePolicy,
  type RoomKey,
} from './policy.ts';

/** What the owner accepts with background work: the room's goal, guardrails, definition and source. */

export const searchesGmail = (program: ProgramDefinition | undefined): boolean =>
  program?.workContract?.sourceAdapter?.searchTool === 'gmail_search';

function scopeOf(workspaceId: string, programId: string) {
  const charter = readProgramCharterRow(workspaceId, programId);
  const definition = localProgramDefinition(workspaceId, programId);
  const sourceKey = definition?.workContract?.sourceKey;
  const binding = sourceKey ? getProgramSourceBinding(workspaceId, programId, sourceKey) : null;
  // Blank counts as absent: pausing a room gives it an empty charter, which changes nothing.
  return {
    goal: charter?.goalText || undefined,
    guardrails: charter?.guardrailsText || undefined,
    controls: Object.keys(charter?.controlsJson ?? {}).length > 0 ? charter?.controlsJson : undefined,
    definition,
    connection: binding?.connectionId,
    config: binding?.config,
    verified: binding?.verifiedAt ?? undefined,
  };
}

export const fingerprintOf = (value: unknown): string => hash('sha256', JSON.stringify(value));

export const roomBackgroundScopeFingerprint = (workspaceId: string, programId: string): string =>
  fingerprintOf(scopeOf(workspaceId, programId));

/** What a policy stores when it accepts the scope as it is now. */
export function acceptedScope({ workspaceId, programId }: RoomKey) {
  const scope = scopeOf(workspaceId, programId);
  const isBuiltIn = !programRow(workspaceId, programId);
  return {
    scopeFingerprint: fingerprintOf(scope),
    ownerScopeFingerprint: fingerprintOf(isBuiltIn ? { ...scope, definition: undefined } : scope),
  } satisfies Partial<RoomBackgroundPolicy>;
}

function blockingReason(workspaceId: string, programId: string, program: ProgramDefinition | undefined) {
  if (programRow(workspaceId, programId)?.status === 'archived') return ROOM_ARCHIVED;
  if (!program) return 'This room is unavailable.';
  if (isProgramPaused(workspaceId, programId)) return ROOM_PAUSED_REASON;
  const sourceKey = searchesGmail(program) && program.workContract?.sourceKey;
  return sourceKey && !isProgramSourceReady(workspaceId, programId, sourceKey) ? INBOX_NOT_READY : null;
}

export function scopeState(workspaceId: string, programId: string) {
  const scope = scopeOf(workspaceId, programId);
  const program = scope.definition;
  return {
    program,
    supported: program !== undefined,
    sourceSupported: searchesGmail(program),
    reason: blockingReason(workspaceId, programId, program),
    fingerprint: fingerprintOf(scope),
  };
}

/** Checks are on, and the next one would run. */
export function roomBackgroundChecksEffective(workspaceId: string, programId: string): boolean {
  const { policy } = roomState(workspaceId, programId);
  if (!policy?.enabled) return false;
  const { reason, fingerprint } = scopeState(workspaceId, programId);
  return reason === null && fingerprint === policy.scopeFingerprint;
}

/** Keeps what the owner accepted under `fromFingerprint` across a change that is known to be harmless. */
export function carryRoomBackgroundScope(
  workspaceId: string,
  programId: string,
  fromFingerprint: string,
): boolean {
  const { room, policy } = roomState(workspaceId, programId);
  if (!room || policy?.scopeFingerprint !== fromFingerprint) return false;
  const accepted = acceptedScope(room);
  const { scopeFingerprint } = accepted;
  if (scopeFingerprint === fromFingerprint) return false;
  getDb().transaction((db) => {
    writePolicy(room.id, { ...policy, ...accepted });
    db.update(nextActions)
      .set({ acceptedScopeFingerprint: scopeFingerprint })
      .where(and(eq(nextActions.roomId, room.id), eq(nextActions.acceptedScopeFingerprint, fromFingerprint)))
      .run();
    db.update(goalTasks)
      .set({ scopeFingerprint })
      .where(and(eq(goalTasks.roomId, room.id), eq(goalTasks.scopeFingerprint, fromFingerprint)))
      .run();
  });
  return true;
}

/**
 * Makes a change, and carries the acceptance over unless it rewrote the goal or the guardrails or bound another
 * account. The change is synchronous, so that nobody else's is carried with it.
 */
export function keepingAcceptedScope<Result>(
  { workspaceId, programId }: RoomKey,
  change: () => Result,
): Result {
  return getDb().transaction(() => {
    const before = scopeOf(workspaceId, programId);
    const result = change();
    const after = scopeOf(workspaceId, programId);
    const stands = (text: 'goal' | 'guardrails') =>
      !before[text]?.trim() || before[text].trim() === after[text]?.trim();
    if (stands('goal') && stands('guardrails') && before.connection === after.connection) {
      carryRoomBackgroundScope(workspaceId, programId, fingerprintOf(before));
    }
    return result;
  });
}

/** A release that edits a built-in program changes nothing that the owner decided. */
export function carryScopeOverUpgrade({ workspaceId, programId }: RoomKey): void {
  const { room, policy } = roomState(workspaceId, programId);
  if (room && policy?.ownerScopeFingerprint === acceptedScope(room).ownerScopeFingerprint) {
    carryRoomBackgroundScope(workspaceId, programId, policy.scopeFingerprint);
  }
}
