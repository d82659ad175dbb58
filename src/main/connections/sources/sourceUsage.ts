/*
 * Sums up, for one workspace, the source rows of its playbooks as one entry per connection and
 * source type. A single query joins each source row with its playbook, so a row without a playbook
 * drops out. A map then folds the rows, and the entries come back in the order in which their
 * pairs first turned up.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbooks, playbookSources } from '#main/db/index.ts';

/** How a workspace's playbooks use one source. */
export interface SourceUsage {
  mcpId: string;
  sourceTypeId: string;
  playbooks: { id: string; name: string }[];
  lastSuccess: string | null;
  /** Of the source that was used last. */
  lastError: string | null;
  lastActivityAt: string;
}

export function aggregateSourceUsage(workspaceId: string): SourceUsage[] {
  const { mcpId, sourceTypeId, lastSuccess, lastError, updatedAt, playbookId } = playbookSources;
  const rows = getDb()
    .select({
      mcpId,
      sourceTypeId,
      lastSuccess,
      lastError,
      updatedAt,
      id: playbooks.id,
      name: playbooks.name,
    })
    .from(playbookSources)
    .innerJoin(playbooks, eq(playbooks.id, playbookId))
    .where(eq(playbookSources.workspaceId, workspaceId))
    .all();

  const usages = new Map<string, SourceUsage>();
  for (const { id, name, updatedAt: at, ...row } of rows) {
    // JSON keeps the two ids apart: joined with a colon, "a" with "b:c" and "a:b" with "c" would
    // share one key.
    const key = JSON.stringify([row.mcpId, row.sourceTypeId]);
    const usage = usages.get(key) ?? { ...row, playbooks: [], lastActivityAt: at };
    usages.set(key, usage);
    // A playbook may hold several rows of one source type, but is listed once.
    if (!usage.playbooks.some((playbook) => playbook.id === id)) usage.playbooks.push({ id, name });
    // Timestamps are compared as text, so they must share one format; null loses to each of them.
    if ((row.lastSuccess ?? '') > (usage.lastSuccess ?? '')) usage.lastSuccess = row.lastSuccess;
    // The error moves together with the time, even when it is null, so a later success clears an
    // older error.
    if (at > usage.lastActivityAt) Object.assign(usage, { lastActivityAt: at, lastError: row.lastError });
  }
  return [...usages.values()];
}
