import { inArray, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { LAYER_CAPS, LAZY_CONTEXT_FILE_THRESHOLD } from '../limits.ts';
import type { KnowledgeFile } from '../material/knowledgeFiles.ts';
import type { PromptDraft } from './PromptDraft.ts';
import { joinBlocks, knowledgeDocText } from './textLayers.ts';

const log = createLogger('context-builder');

/** The owner's knowledge files that this turn is given. */
export function workspaceContextLayer({ request, material, budget, items }: PromptDraft): string {
  const isLazy = request.loading === 'lazy';
  const files = material.contextFiles.filter(({ why }) => !isLazy || why !== 'relevant');
  if (files.length === 0) return '';
  for (const { title, why, score } of files) {
    const activation = why === 'always' || why === 'linked' ? 'always' : 'smart';
    items.push({ kind: 'context_file', name: title, activation, ...(score !== undefined && { score }) });
  }
  countUse(files.map(({ id }) => id));

  const cap = LAYER_CAPS.context_files;
  const blocks = files.values().map((file) => fileBlock(file, isLazy));
  return budget.fit(joinBlocks('# Workspace Context', blocks, cap), cap);
}

function fileBlock({ id, title, why }: KnowledgeFile, isLazy: boolean): string {
  const text = knowledgeDocText(id);
  return isLazy && why === 'mentioned' && text.length > LAZY_CONTEXT_FILE_THRESHOLD
    ? `- "${title}" (${text.length} chars) — use get_entity to read full content`
    : `## ${title}\n${text}`;
}

/** Not before the prompt is built: no turn waits for it. */
function countUse(ids: string[]): void {
  setImmediate(() => {
    try {
      getDb()
        .update(knowledgeDocs)
        .set({ usageCount: sql`${knowledgeDocs.usageCount} + 1` })
        .where(inArray(knowledgeDocs.id, ids))
        .run();
    } catch (err) {
      log.warn({ err }, 'Knowledge doc usage count update failed (non-fatal)');
    }
  });
}
