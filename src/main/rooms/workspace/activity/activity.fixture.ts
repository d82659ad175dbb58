/*
 * Inserts workflows, runs and findings for the activity tests straight into the database, all in
 * the shared test workspace. Each helper fills in plain defaults, and times are given in minutes
 * from a fixed start.
 */
import { feedItems, getDb, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { WORKSPACE } from '../../definitions/room.fixture.ts';

/**
 * Taken once on loading, 24 hours back in milliseconds, so the same minute gives the same
 * timestamp throughout a test file and small offsets lie in the past.
 */
const START = Date.now() - 86_400_000;

/** So many minutes after this time yesterday. */
export const minute = (minutes: number): string => timestamp(START + minutes * 60_000);

export function addWorkflow(
  id: string,
  programId: string,
  more: Partial<typeof playbooks.$inferInsert> = {},
): string {
  const now = timestamp();
  // The id doubles as name, and the overrides are spread last so that they win over the defaults.
  getDb()
    .insert(playbooks)
    .values({ id, name: id, workspaceId: WORKSPACE, programId, createdAt: now, lastModified: now, ...more })
    .run();
  return id;
}

/** A run that took a minute and completed. */
export function addRun(
  id: string,
  playbookId: string,
  startMinute: number,
  more: Partial<typeof workflowRuns.$inferInsert> = {},
): string {
  // A run started at minute 10 ends at minute 11. For a run still under way, the caller must pass
  // a null endTime along with the status.
  const times = { startTime: minute(startMinute), endTime: minute(startMinute + 1) };
  getDb()
    .insert(workflowRuns)
    .values({
      id,
      playbookId,
      playbookName: playbookId,
      workspaceId: WORKSPACE,
      agentId: 'penny',
      status: 'completed',
      ...times,
      ...more,
    })
    .run();
  return id;
}

export function addFinding(
  runId: string,
  title: string,
  payload: Record<string, unknown>,
  createdAt = timestamp(),
): void {
  // The title also serves as id, so two findings in one test need different titles.
  const texts = { id: title, itemKey: title, topic: title, headline: title, teaser: title };
  getDb()
    .insert(feedItems)
    .values({ ...texts, workspaceId: WORKSPACE, runId, payload, createdAt })
    .run();
}
