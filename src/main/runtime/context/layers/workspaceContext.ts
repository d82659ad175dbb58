/*
 * Builds the prompt section that holds a turn's knowledge files. It takes the files that belong to
 * the asked part and that isShown lets through, notes them in the draft's items and counts their
 * use, then turns them into blocks, drops those that isNew refuses and fits the rest into the
 * layer's cap. With no file left it returns an empty string before anything is noted or counted.
 */
import { dayOfDoc } from '#main/knowledge/index.ts';
import { USER_PROFILE_DOC_ID } from '#shared/seededDocuments.ts';
import { LAYER_CAPS, SHORT_PAPER_CHARS } from '../limits.ts';
import type { KnowledgeFile } from '../material/knowledgeFiles.ts';
import { countKnowledgeUse } from './countKnowledgeUse.ts';
import type { PromptDraft } from './PromptDraft.ts';
import {
  byWhom,
  isOf,
  isShown,
  joinBlocks,
  knowledgeDocText,
  titled,
  whenFound,
  type Part,
} from './textLayers.ts';

/** The owner's knowledge files. */
export function workspaceContextLayer(draft: PromptDraft, part: Part): string {
  const { request, material, budget, items, isNew } = draft;
  const files = material.contextFiles.filter(
    (file) => isOf(part)(file) && isShown(draft, file, knowledgeDocText, SHORT_PAPER_CHARS),
  );
  if (files.length === 0) return '';
  for (const { title, why, score } of files) {
    const activation = why === 'always' || why === 'linked' ? 'always' : 'smart';
    items.push({ kind: 'context_file', name: title, activation, ...(score !== undefined && { score }) });
  }
  countKnowledgeUse(files.map(({ id }) => id));

  const cap = LAYER_CAPS.context_files;
  const blocks = files.values().map((file) => fileBlock(file, request.loading === 'lazy'));
  return budget.fit(joinBlocks('# Workspace Context', blocks.filter(isNew), cap), cap);
}

function fileBlock(file: KnowledgeFile, isLazy: boolean): string {
  const { id, title, why } = file;
  const text = knowledgeDocText(id);
  // With lazy loading, a mentioned file of 2001 characters shrinks to a line with its title and
  // length, while one of 2000, or a longer one that is linked, brings its text.
  return isLazy && why === 'mentioned' && text.length > SHORT_PAPER_CHARS
    ? `- "${title}" (${text.length} chars) — use get_entity to read full content`
    : titled(
        title,
        text,
        id.startsWith(USER_PROFILE_DOC_ID) ? 'The owner about themselves' : title,
        whenFound(why, dayOfDoc(file)) + byWhom(id),
      );
}
