import { z } from 'zod';
import { SkillCategorySchema } from './skill.ts';

/** A ready-made skill that the owner can install. */
export const SkillCatalogEntrySchema = z.object({
  /** Never used again for another skill: installed copies are found by it. */
  id: z.string(),
  name: z.string(),
  source: z.enum(['anthropic', 'community', 'tavrin']),
  publisher: z.string(),
  /**
   * `native` skills steer Tavrin's own tools, `guidance` skills are instructions alone, and what needs programs
   * that Tavrin does not run is `unsupported`: listed, but not to be installed.
   */
  tier: z.enum(['native', 'guidance', 'unsupported']).default('guidance'),
  capability: z.enum(['slides', 'document', 'spreadsheet', 'run_code', 'none']).default('none'),
  description: z.string().default(''),
  category: SkillCategorySchema.default('general'),
  tags: z.array(z.string()).default([]),
  /** Its scripts are never run: only the instructions are installed. */
  hasScripts: z.boolean().default(false),
  license: z.string().default('unknown'),
  /** With `path` and `sourceRevision`: where the instructions are fetched from. "owner/repo". */
  repo: z.string().optional(),
  path: z.string().optional(),
  /** The id of a commit, so that what is fetched never changes. */
  sourceRevision: z
    .string()
    .regex(/^[\da-f]{40}$/)
    .optional(),
  /** Instructions that come with Tavrin. */
  instructions: z.string().optional(),
  unsupportedReason: z.string().optional(),
});
export type SkillCatalogEntry = z.infer<typeof SkillCatalogEntrySchema>;

/** An entry as a catalog writes it down, defaults left out. */
export type SkillCatalogItem = z.input<typeof SkillCatalogEntrySchema>;
