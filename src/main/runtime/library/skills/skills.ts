/*
 * Reads and writes the rows of skills. Creating and updating both pass instructions through
 * storedInstructions, so that text and format change together, and both set lastModified, by which
 * the list is sorted.
 */
import { desc, eq } from 'drizzle-orm';
import { getDb, skills, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { Skill, SkillCreate, SkillUpdate } from '#shared/schemas/skill.ts';
import { storedInstructions } from './skillInstructions.ts';

export type SkillRow = typeof skills.$inferSelect;

type CatalogFields = Pick<
  Skill,
  'instructionsOriginal' | 'source' | 'sourceUrl' | 'sourceSkillId' | 'sourceRevision'
>;

/** Last changed first. */
export const listSkills = (workspaceId: string): SkillRow[] =>
  getDb()
    .select()
    .from(skills)
    .where(eq(skills.workspaceId, workspaceId))
    .orderBy(desc(skills.lastModified))
    .all();

/** Only the installer of the catalog gives the fields that say where a skill comes from. */
export function createSkillRow(
  { instructions = '', ...skill }: SkillCreate & Partial<CatalogFields>,
  id = generateId(),
): SkillRow {
  // Taken once, so that a new row has equal times. Id and times stand after the spread and win
  // over those of a copied row.
  const now = timestamp();
  return getDb()
    .insert(skills)
    .values({
      ...skill,
      ...storedInstructions(instructions),
      id,
      createdAt: now,
      lastModified: now,
    })
    .returning()
    .get();
}

/**
 * Undefined instructions leave text and format alone, while an empty string clears the text and
 * sets the format to markdown.
 */
export function updateSkill({ id, instructions, ...changes }: SkillUpdate): SkillRow {
  const skill = getDb()
    .update(skills)
    .set({
      ...changes,
      ...(instructions !== undefined && storedInstructions(instructions)),
      lastModified: timestamp(),
    })
    .where(eq(skills.id, id))
    .returning()
    .get();
  // Told, so that nobody takes the edits for saved.
  if (!skill) throw new ServiceError('NOT_FOUND', 'Skill not found');
  return skill;
}

/**
 * An unknown id is no error here, unlike in updateSkill.
 */
export function deleteSkill(id: string): void {
  getDb().delete(skills).where(eq(skills.id, id)).run();
}
