import { z } from 'zod';
import { getDb, knowledgeDocs, timestamp } from '#main/db/index.ts';
import { eventBus, normalizeKnowledgeContent } from '#main/lib/index.ts';
import { parseDocumentJson } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { parseInput, requiredText, textOrEmpty } from '../support/parseInput.ts';
import { buildRepairHint } from '../verification/repair.ts';
import { activationMode, type OutputOperation } from './outputKinds.ts';
import { verifyAttempt } from './verifyAttempt.ts';

const ContextFilePayload = z.object({
  title: requiredText,
  content: z.string({ error: 'is required' }),
  folder: textOrEmpty,
  activationMode,
});

export const outputContextFileImpl: OutputOperation = async (payload, context) => {
  const { data, error } = parseInput(ContextFilePayload, payload);
  if (error !== undefined) return { error };
  const { pageContext } = context.task;
  if (pageContext?.entityType === 'context_file' && pageContext.entityId) {
    return { error: ALREADY_OPEN, _repairHint: true };
  }

  const { title, content } = data;
  const { attempt, result } = await verifyAttempt(context, `context_file:${title}`, {
    content,
    artifactType: 'context_file',
  });
  if (!result.ok) {
    return attempt === 1
      ? { error: buildRepairHint(result), _repairHint: true }
      : { error: STILL_UNVERIFIED };
  }

  const id = generateId();
  const now = timestamp();
  // Among the guidelines it would be a rule.
  const folder = /^(guidelines)?$/i.test(data.folder) ? 'Context' : data.folder;
  getDb()
    .insert(knowledgeDocs)
    .values({
      ...storedForm(content),
      id,
      workspaceId: context.workspaceId,
      title,
      folder,
      activationMode: data.activationMode,
      createdAt: now,
      updatedAt: now,
    })
    .run();
  eventBus.emit({ type: 'context_file.created', contextFileId: id });
  return announceEntity(context, { id, entityType: 'context_file', title, folder });
};

/** Fails for a broken stored document, which would otherwise be kept as prose. */
function storedForm(content: string) {
  if (!content) return { content, contentFormat: 'markdown' };
  if (/^\s*\{\s*"(schemaVersion|blocks)"/.test(content)) parseDocumentJson(content);
  return { content: normalizeKnowledgeContent(content), contentFormat: 'blocknote' };
}

const ALREADY_OPEN =
  'A knowledge context file is already open. Use `edit({ target: "context_file" })` to update that file in place (`insert_blocks` to append new sections, `update_block` / `replace_blocks` to rewrite existing ones). Do not call output({kind:"context_file"}) when a context file is open — it creates an unwanted sibling file.';
const STILL_UNVERIFIED =
  'The context file still contains unverified URLs after repair. Remove fabricated URLs or use `list_evidence` to find verified sources, then retry.';
