/** The playbooks that a document offers as buttons, and runs with itself as their working surface. */
import { and, eq, sql } from 'drizzle-orm';
import { artifactAppBindings, getDb, playbooks, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

type Binding = typeof artifactAppBindings.$inferSelect;

/** A binding outlives its playbook, whose fields are null then. */
export function listAppBindings(documentId: string) {
  const { id, artifactId, playbookId, label, sortOrder, createdAt } = artifactAppBindings;
  return getDb()
    .select({
      id,
      artifactId,
      playbookId,
      label,
      sortOrder,
      createdAt,
      playbookName: playbooks.name,
      playbookDescription: playbooks.description,
      playbookCategory: playbooks.category,
    })
    .from(artifactAppBindings)
    .leftJoin(playbooks, eq(playbooks.id, playbookId))
    .where(eq(artifactId, documentId))
    .orderBy(sortOrder, createdAt, sql`${artifactAppBindings}.rowid`)
    .all();
}

/** A pair that is bound already is answered as it stands. */
export function bindApp(
  binding: Pick<Binding, 'workspaceId' | 'artifactId' | 'playbookId'> & {
    label?: string;
    sortOrder?: number;
  },
): Binding {
  const { artifactId, playbookId } = artifactAppBindings;
  const isPair = and(eq(artifactId, binding.artifactId), eq(playbookId, binding.playbookId));
  return (
    getDb().select().from(artifactAppBindings).where(isPair).get() ??
    getDb()
      .insert(artifactAppBindings)
      .values({ ...binding, id: generateId(), createdAt: timestamp() })
      .returning()
      .get()
  );
}

export function unbindApp(id: string): void {
  getDb().delete(artifactAppBindings).where(eq(artifactAppBindings.id, id)).run();
}
