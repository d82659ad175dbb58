/*
 * Joins three lists of entries into one catalog and finds entries in it by id. The schema checks
 * the joined list on each call, so a single malformed entry makes the whole load throw, and with
 * it every lookup, whichever id was asked for.
 */
import { TRPCError as ProcedureError } from '@trpc/server';
import { z } from 'zod';
import { SkillCatalogEntrySchema, type SkillCatalogEntry } from '#shared/schemas/skillCatalog.ts';
import { TAVRIN_AUTHORED_GUIDANCE } from './entries/authoredGuidance.ts';
import { bundledSkillCatalog } from './entries/bundledSkillCatalog.ts';
import { TAVRIN_NATIVE_SKILLS } from './entries/nativeSkills.ts';

/** Every skill that can be installed, and those that cannot. */
export const loadSkillCatalog = (): SkillCatalogEntry[] =>
  z
    .array(SkillCatalogEntrySchema)
    .parse([...TAVRIN_NATIVE_SKILLS, ...TAVRIN_AUTHORED_GUIDANCE, ...bundledSkillCatalog()]);

export function findEntry(entryId: string): SkillCatalogEntry {
  const entry = loadSkillCatalog().find(({ id }) => id === entryId);
  if (entry) return entry;
  throw new ProcedureError({ code: 'NOT_FOUND', message: `Catalog entry ${entryId} not found` });
}
