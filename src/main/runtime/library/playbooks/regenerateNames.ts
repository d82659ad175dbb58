import { and, eq } from 'drizzle-orm';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import { looksLikeRawPrompt, regeneratePlaybookName } from './playbookNames.ts';

export interface RenameResult {
  /** Playbooks that are called like a prompt. */
  scanned: number;
  renamed: number;
  skipped: number;
  proposals: { id: string; oldName: string; newName: string | null }[];
  errors: { playbookId: string; message: string }[];
}

/** Gives the playbooks that are called like a prompt a title, one after the other. A dry run only proposes. */
export async function regenerateNames(workspaceId: string, dryRun = false): Promise<RenameResult> {
  const candidates = getDb()
    .select({
      id: playbooks.id,
      name: playbooks.name,
      description: playbooks.description,
      instructions: playbooks.instructions,
    })
    .from(playbooks)
    .where(eq(playbooks.workspaceId, workspaceId))
    .all()
    .filter(({ name }) => looksLikeRawPrompt(name));

  const proposals: RenameResult['proposals'] = [];
  const errors: RenameResult['errors'] = [];
  let renamed = 0;
  for (const { id, name: oldName, description, instructions } of candidates) {
    let newName: string | null = null;
    try {
      newName = await regeneratePlaybookName({ workspaceId, description, instructions: instructions ?? '' });
    } catch (err) {
      errors.push({ playbookId: id, message: err instanceof Error ? err.message : String(err) });
    }
    proposals.push({ id, oldName, newName: newName || null });
    if (dryRun || !newName) continue;
    // The owner may have given it a name while the model was thinking.
    renamed += getDb()
      .update(playbooks)
      .set({ name: newName, lastModified: timestamp() })
      .where(and(eq(playbooks.id, id), eq(playbooks.name, oldName)))
      .run().changes;
  }
  const skipped = candidates.length - renamed - errors.length;
  return { scanned: candidates.length, renamed, skipped, proposals, errors };
}
