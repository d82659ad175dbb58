import { and, eq, isNotNull, ne } from 'drizzle-orm';
import { getDb, hooks, playbooks } from '#main/db/index.ts';

export interface PausedJob {
  playbookId: string;
  failures: number;
  /** Its schedule, which the owner can turn on again. */
  hookId: string;
}

/** Workflows that no longer start by themselves, because too many of their runs failed in a row. */
export const pausedJobs = (workspaceId: string): PausedJob[] =>
  getDb()
    .select({ playbookId: playbooks.id, failures: playbooks.consecutiveFailures, hookId: hooks.id })
    .from(playbooks)
    .innerJoin(hooks, eq(hooks.playbookId, playbooks.id))
    .where(
      and(
        eq(playbooks.workspaceId, workspaceId),
        ne(playbooks.status, 'archived'),
        isNotNull(playbooks.recurrencePausedAt),
        eq(hooks.type, 'schedule'),
        // A room shows its own jobs, and starts them again.
        ne(hooks.source, 'program_room_background'),
      ),
    )
    .all();
