/*
 * Stores pages in one table, with one row for each workspace, kind and key, and changes them in
 * place. Rewriting a page keeps its row and id, so a mapping that points to the id stays good.
 * Pages are marked stale rather than deleted here, and a fresh write or a hand edit clears the
 * mark.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeProjections, timestamp } from '#main/db/index.ts';
import { passOnOutsideText } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';

/** The generator of a page that the owner has edited by hand. */
export const USER_EDIT_GENERATOR = 'user:edit';

export type KnowledgeProjection = typeof knowledgeProjections.$inferSelect;

export interface ProjectionInput {
  workspaceId: string;
  kind: KnowledgeProjection['kind'];
  key: string;
  title: string;
  body: string;
  sourceClaimIds?: readonly string[];
  /** Left out, a rewritten page keeps its generator. */
  generator?: string;
}

/** Writes the one page of its kind and key afresh. */
export function writeProjection(input: ProjectionInput): string {
  const { workspaceId, kind, key, title, body, sourceClaimIds = [], generator } = input;
  // Insert and update share these values. Drizzle leaves undefined members out of an update's
  // `set`, which is how a missing `generator` keeps the stored one.
  const page = {
    title,
    body,
    sourceClaimIds: [...sourceClaimIds],
    generator,
    generatedAt: timestamp(),
    stale: false,
  };
  // On a conflict the newly generated id is dropped and the row keeps its old one, so the id has
  // to be read back from the row.
  const { id } = getDb()
    .insert(knowledgeProjections)
    .values({ id: generateId(), workspaceId, kind, key, ...page })
    .onConflictDoUpdate({
      target: [knowledgeProjections.workspaceId, knowledgeProjections.kind, knowledgeProjections.key],
      set: page,
    })
    .returning({ id: knowledgeProjections.id })
    .get();
  passOnOutsideText(workspaceId, sourceClaimIds, { type: 'projection', id });
  return id;
}

export const getProjection = (id: string): KnowledgeProjection | null =>
  getDb().select().from(knowledgeProjections).where(eq(knowledgeProjections.id, id)).get() ?? null;

export const findProjection = (
  workspaceId: string,
  kind: KnowledgeProjection['kind'],
  key: string,
): KnowledgeProjection | null =>
  getDb()
    .select()
    .from(knowledgeProjections)
    .where(
      and(
        eq(knowledgeProjections.workspaceId, workspaceId),
        eq(knowledgeProjections.kind, kind),
        eq(knowledgeProjections.key, key),
      ),
    )
    .get() ?? null;

export function updateProjection(id: string, changes: Partial<KnowledgeProjection>): void {
  getDb().update(knowledgeProjections).set(changes).where(eq(knowledgeProjections.id, id)).run();
}

export function markProjectionStale(id: string): void {
  updateProjection(id, { stale: true });
}

/**
 * Title and source claims stay as they were. A later `writeProjection` without a generator
 * replaces the body but leaves this mark.
 */
export function editProjection(id: string, body: string): void {
  updateProjection(id, { body, generator: USER_EDIT_GENERATOR, generatedAt: timestamp(), stale: false });
}
