import { eq } from 'drizzle-orm';
import { isRecord } from '#shared/isRecord.ts';
import { normalizeParamsForTrigger, type PlaybookParam } from '#shared/schemas/playbookParam.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { playbooks, todos } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';

/** A playbook that no longer runs by the clock, with the values that it would have had to ask for. */
export interface DemotedPlaybook {
  id: string;
  name: string;
  missing: string[];
}

/**
 * Gives the parameters of older playbooks a kind. An active playbook that would then ask a question
 * while nobody is there becomes a draft, and the owner gets a to-do that says what it needs.
 */
export function migratePlaybookParamKinds(db: QueryBuilder): {
  migrated: number;
  demoted: DemotedPlaybook[];
} {
  const { id, workspaceId, name, status, trigger, inputs } = playbooks;
  const changes = db
    .select({ id, workspaceId, name, status, trigger, inputs })
    .from(playbooks)
    .all()
    .flatMap((playbook) => {
      const stored = (playbook.inputs ?? []).filter(isRecord);
      if (stored.every(({ kind }) => typeof kind === 'string')) return [];
      const { params, unconvertible } = normalizeParamsForTrigger(stored, playbook.trigger);
      const isDemoted = unconvertible.length > 0 && playbook.status === 'active';
      return [{ playbook, params, missing: isDemoted ? unconvertible : [] }];
    });
  if (changes.length === 0) return { migrated: 0, demoted: [] };

  const demoted = changes
    .filter(({ missing }) => missing.length > 0)
    .map(({ playbook, missing }) => ({ id: playbook.id, name: playbook.name, missing }));
  db.transaction((tx) => {
    for (const { playbook, params, missing } of changes) {
      tx.update(playbooks)
        .set({
          // Normalised for its kind only: fields that older parameters lack are filled in by their readers.
          inputs: params as PlaybookParam[],
          ...(missing.length > 0 && { status: 'draft' }),
        })
        .where(eq(playbooks.id, playbook.id))
        .run();
      if (missing.length === 0) continue;
      tx.insert(todos)
        .values({
          id: `playbook-needs-values-${playbook.id}`,
          workspaceId: playbook.workspaceId,
          title: `Complete "${playbook.name}" so that it runs on its schedule again`,
          description: `It asks for values that nobody can give while it runs by itself: ${missing.join(', ')}. It is a draft until then. Open the playbook, fill them in and activate it.`,
          priority: 'high',
          source: 'playbook_update',
          kind: 'quick',
          createdAt: timestamp(),
        })
        .onConflictDoNothing()
        .run();
    }
  });
  return { migrated: changes.length, demoted };
}
