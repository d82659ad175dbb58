/** The hooks that fire a job. They are written in the transaction of the job's row, so the two never disagree. */
import { and, eq, inArray, like, ne, sql } from 'drizzle-orm';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, playbooks, programRoomResponsibilities as jobs, timestamp } from '#main/db/index.ts';
import { releaseWork } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramRoomCadence } from '#shared/rooms/index.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { freeJob } from './jobHolds.ts';
import { acceptedEntryOf, writeJob, type JobRow } from './jobRows.ts';

const SOURCE = 'program_room_responsibility';

const hooksOf = ({ workspaceId, playbookId }: JobRow) =>
  and(eq(hooks.workspaceId, workspaceId), eq(hooks.playbookId, playbookId));

/** Only an interval has the playbook's automatic hook. */
export const triggerOf = ({ mode, schedule, timezone }: ProgramRoomCadence): TriggerConfig =>
  mode === 'interval'
    ? { type: 'schedule', enabled: true, schedule, ...(timezone && { timezone }) }
    : { type: 'manual', enabled: false };

/** For a new job, or one whose cadence has changed. Switch them on or off afterwards. */
export function replaceJobHooks(job: JobRow): void {
  const { id, workspaceId, programId, playbookId, title, kind } = job;
  const { cadence } = acceptedEntryOf(job);
  const db = getDb();
  db.delete(hooks).where(hooksOf(job)).run();
  if (cadence.mode === 'event') {
    const action = { type: 'run_playbook' as const, playbookId };
    const add = (hook: Pick<typeof hooks.$inferInsert, 'name' | 'type' | 'config' | 'triggerEvent'>) =>
      db
        .insert(hooks)
        .values({
          ...hook,
          id: generateId(),
          workspaceId,
          playbookId,
          action,
          source: SOURCE,
          createdAt: timestamp(),
        })
        .run();
    const config = { programId, responsibilityId: id, responsibilityKind: kind };
    add({ name: `Room: ${title}`, type: 'event', triggerEvent: 'program.room.work_changed', config });
    const { schedule: cron, timezone } = cadence;
    if (cron)
      add({
        name: `Room check: ${title}`,
        type: 'schedule',
        config: { cron, ...(timezone && { timezone }), catchUpMissed: true },
      });
  }
  playbookTriggers.syncPlaybookTrigger(playbookId, title, triggerOf(cadence), workspaceId, true);
  makeUpMissed(job);
  const first = db
    .select({ id: hooks.id })
    .from(hooks)
    .where(hooksOf(job))
    .orderBy(sql`rowid`)
    .get();
  writeJob(id, { hookId: first?.id ?? null });
}

/** The playbook's automatic hook, which is written anew with each change, does not ask for it. */
const makeUpMissed = (job: JobRow): void =>
  void getDb()
    .update(hooks)
    .set({ config: sql`json_set(${hooks.config}, '$.catchUpMissed', json('true'))` })
    .where(and(hooksOf(job), eq(hooks.type, 'schedule')))
    .run();

/** False for a job without hooks. Once they are on again, failures count anew. */
export function switchJobHooks(job: JobRow, active: boolean): boolean {
  const { workspaceId, playbookId, title } = job;
  const db = getDb();
  const trigger = triggerOf(acceptedEntryOf(job).cadence);
  // The workflow's own page shows by it whether the job is on.
  const shown = { ...trigger, enabled: trigger.enabled && active };
  db.update(playbooks).set({ trigger: shown }).where(eq(playbooks.id, playbookId)).run();
  const afresh = { consecutiveDependencyFailureCount: 0, dependencyBlockerReason: null };
  const { changes } = db
    .update(hooks)
    .set({ active, ...(active && afresh) })
    .where(hooksOf(job))
    .run();
  if (active) {
    db.update(playbooks)
      .set({ consecutiveFailures: 0, recurrencePausedAt: null })
      .where(eq(playbooks.id, playbookId))
      .run();
    // It keeps the hooks off when the room's background checks have taken the playbook over.
    playbookTriggers.syncPlaybookTrigger(playbookId, title, trigger, workspaceId, true);
    makeUpMissed(job);
  }
  // What it waited for is looked at again at its next firing.
  freeJob(job.id);
  for (const { id } of db.select({ id: hooks.id }).from(hooks).where(hooksOf(job)).all())
    releaseWork({ kind: 'hook', workId: id });
  scheduler.reload();
  return changes > 0;
}

/** Earlier versions left the switch of a paused job's workflow on: another name would start it. */
export function showPausedJobs(): void {
  const paused = getDb().select({ id: jobs.playbookId }).from(jobs).where(ne(jobs.status, 'active'));
  getDb()
    .update(playbooks)
    .set({ trigger: sql`json_set(${playbooks.trigger}, '$.enabled', json('false'))` })
    .where(and(inArray(playbooks.id, paused), sql`${playbooks.trigger} ->> '$.enabled' = 1`))
    .run();
}

/** Earlier versions blocked every job of a room that lacked an account or a file. Now each waits for its own. */
export function unblockJobsOfEarlierVersions(): void {
  const isPassing = like(jobs.blockedReason, 'Responsibility readiness changed:%');
  for (const job of getDb()
    .select()
    .from(jobs)
    .where(and(eq(jobs.status, 'blocked'), isPassing))
    .all()) {
    getDb().transaction(() => {
      writeJob(job.id, { status: 'active', blockedReason: null });
      switchJobHooks(job, true);
    });
  }
}

/** Until it is activated again from the accepted setup. */
export function blockJob(job: JobRow, blockedReason: string): void {
  getDb().transaction(() => {
    writeJob(job.id, { status: 'blocked', blockedReason });
    switchJobHooks(job, false);
  });
}
