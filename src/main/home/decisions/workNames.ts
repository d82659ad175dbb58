/*
 * Finds the words by which held work is named to the owner, from the database where a name is
 * stored and from fixed phrases elsewhere.
 */
import { eq } from 'drizzle-orm';
import {
  getDb,
  hooks,
  playbooks,
  programRoomInstances as rooms,
  programRoomResponsibilities as jobs,
} from '#main/db/index.ts';
import type { HeldWork } from '#main/lib/index.ts';
import { localProgramDefinition } from '#main/rooms/definitions/index.ts';

/**
 * Gives undefined when the room's row is gone, so callers need a fallback.
 */
export function roomOf(workspaceId: string, roomId: string) {
  const room = getDb().select({ programId: rooms.programId }).from(rooms).where(eq(rooms.id, roomId)).get();
  return room && localProgramDefinition(workspaceId, room.programId);
}

/** As the owner knows the work. */
export function nameOfWork(workspaceId: string, { kind, workId, reason }: HeldWork): string {
  switch (kind) {
    case 'hook':
    case 'missed_schedule': {
      // The left join keeps a hook that has no playbook. The playbook's name comes first; failing
      // that, a hook called “Auto: Weekly report” reads “Weekly report”, and a deleted hook reads
      // “a schedule”.
      const found = getDb()
        .select({ hook: hooks.name, playbook: playbooks.name })
        .from(hooks)
        .leftJoin(playbooks, eq(playbooks.id, hooks.playbookId))
        .where(eq(hooks.id, workId))
        .get();
      return `“${found?.playbook ?? found?.hook.replace(/^Auto: /, '') ?? 'a schedule'}”`;
    }
    case 'room_job': {
      const job = getDb().select({ title: jobs.title }).from(jobs).where(eq(jobs.id, workId)).get();
      return `“${job?.title ?? 'a standing job'}”`;
    }
    case 'room_checks':
      return roomOf(workspaceId, workId)?.name ?? 'A room';
    case 'room_card':
      return 'a card in a room';
    case 'mail_channel':
      return "a room's mail";
    case 'source_scan':
      return 'the search for bids';
    // Any other kind is told by the reason that came with the work.
    default:
      return reason;
  }
}
