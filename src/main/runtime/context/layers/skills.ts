/*
 * Builds the skills section: it chooses the skills to load, records them as items and joins their
 * names, descriptions and instructions up to the cap.
 */
import { eq } from 'drizzle-orm';
import { getDb, skills } from '#main/db/index.ts';
import { LAYER_CAPS } from '../limits.ts';
import { storedText } from '../material/storedText.ts';
import { truncate } from '../truncate.ts';
import type { PromptDraft } from './PromptDraft.ts';
import { joinBlocks } from './textBlocks.ts';

/** Instructions for kinds of work that this turn may be about. */
export function skillsLayer({ request, material, budget, items }: PromptDraft): string {
  // Unless loading is 'full', skills that were merely found as 'relevant' are left out.
  const loaded = material.skills.filter(({ why }) => request.loading === 'full' || why !== 'relevant');
  for (const { name, why, score } of loaded) {
    const activation = why === 'relevant' ? 'smart' : 'always';
    items.push({ kind: 'skill', name, activation, ...(score !== undefined && { score }) });
  }
  const cap = LAYER_CAPS.skills;
  // Instructions cost one query per skill. The iterator is lazy, so none is run for skills after
  // the point where joinBlocks stops.
  const blocks = loaded.values().map(({ id, name, description }) => {
    const instructions = truncate(instructionsOf(id), 'skill', id);
    return [`## ${name}`, description, instructions].filter(Boolean).join('\n');
  });
  return budget.fit(joinBlocks('# Skills — use them where they fit', blocks, cap), cap);
}

function instructionsOf(id: string): string {
  const row = getDb()
    .select({ instructions: skills.instructions })
    .from(skills)
    .where(eq(skills.id, id))
    .get();
  return storedText(row?.instructions);
}
