/*
 * Copies a playbook and its sources under new ids, in one transaction, and returns the new id and
 * name. The row is spread first and then overridden, so a column added later is copied as it is
 * unless it gets a line here. Counters, origins and program are reset, and the schedule is kept
 * but switched off.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbooks, playbookSources, timestamp } from '#main/db/index.ts';
import { passOnOutsideText, ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { getPlaybook } from './playbooks.ts';

/** The copy is the owner's own and starts nothing by itself. Its sources come without their keys. */
export function duplicatePlaybook(originalId: string): { id: string; name: string } {
  const original = getPlaybook(originalId);
  if (!original) throw new ServiceError('NOT_FOUND', 'This workflow no longer exists.');
  // Spread over the original below, so id and name replace the old ones: "Bills" becomes "Bills
  // (copy)".
  const copy = { id: generateId(), name: `${original.name} (copy)` };
  // Rebuilt below from three named fields, so anything else that a trigger holds stays with the
  // original.
  const { trigger } = original;
  const now = timestamp();
  getDb().transaction((tx) => {
    tx.insert(playbooks)
      .values({
        ...original,
        ...copy,
        trigger: trigger && {
          type: trigger.type,
          schedule: trigger.schedule,
          timezone: trigger.timezone,
          enabled: false,
        },
        taskConfig: original.taskConfig && { ...original.taskConfig, allowedMessages: undefined },
        listed: true,
        version: 1,
        usageCount: 0,
        consecutiveFailures: 0,
        recurrencePausedAt: null,
        programId: null,
        sourceAuthoringSessionId: null,
        createdBySessionId: null,
        createdByRunId: null,
        createdAt: now,
        lastModified: now,
      })
      .run();
    const sources = tx.select().from(playbookSources).where(eq(playbookSources.playbookId, originalId)).all();
    // Results of the original's fetches say nothing about the copy, whose sources start as if
    // never used.
    const unused = {
      lastSuccess: null,
      lastError: null,
      lastResultCount: null,
      createdAt: now,
      updatedAt: now,
    };
    // Each source gets an id of its own, so nothing kept under the old id is found for the copy.
    for (const source of sources) {
      tx.insert(playbookSources)
        .values({ ...source, ...unused, id: generateId(), playbookId: copy.id })
        .run();
    }
  });
  // Called after the commit, when the copy exists under its id.
  passOnOutsideText(original.workspaceId, [originalId], { type: 'playbook', id: copy.id });
  return copy;
}
