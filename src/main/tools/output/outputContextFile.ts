/*
 * Stores background text for agents as a knowledge document. A payload passes three gates in turn
 * before anything is written: its shape, whether a context file is already open on the owner's
 * page, and the verification of its text. Then a folder is chosen, the document is added, and the
 * new id is sent out as an event and in the answer.
 */
import { z } from 'zod';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { requiredText, textOrEmpty } from '../support/parseInput.ts';
import { buildRepairHint } from '../verification/repair.ts';
import {
  activationFor,
  activationMode,
  readPayload,
  refuseUnfit,
  type OutputOperation,
} from './outputKinds.ts';
import { verifyAttempt } from './outputArtifact.ts';

/**
 * Content that is missing or not a text is refused as required, but an empty text passes.
 */
const ContextFilePayload = z.object({
  title: requiredText,
  content: z.string({ error: 'is required' }),
  folder: textOrEmpty,
  activationMode,
});

export const refuseContextFile = refuseUnfit(ContextFilePayload);

export const outputContextFileImpl: OutputOperation = async (payload, context) => {
  const { data, error } = readPayload(ContextFilePayload, payload);
  if (error !== undefined) return { error };
  const { pageContext } = context.task;
  // Stands before the verification, so a call that should have been an edit uses up no attempt for
  // its title.
  if (pageContext?.entityType === 'context_file' && pageContext.entityId) {
    return { error: ALREADY_OPEN, _repairHint: true };
  }

  const { title, content } = data;
  const { attempt, result } = await verifyAttempt(context, `context_file:${title}`, {
    content,
    artifactType: 'context_file',
  });
  // Stricter than for artifacts: a second failure is refused as well, and without the repair hint,
  // since agents will later draw on this text as background. Nothing is stripped and stored here.
  if (!result.ok) {
    return attempt === 1
      ? { error: buildRepairHint(result), _repairHint: true }
      : { error: STILL_UNVERIFIED };
  }

  // Among the guidelines it would be a rule.
  const folder = /^(guidelines)?$/i.test(data.folder) ? KNOWLEDGE_FOLDERS.context : data.folder;
  // The folder and the activation mode must come after the data they replace. With an empty folder
  // or "Guidelines" in any case, the context folder is used; "guidelines/tone" is kept as given.
  const { id } = addKnowledgeDoc({
    ...data,
    workspaceId: context.workspaceId,
    folder,
    activationMode: activationFor(context, data.activationMode),
  });
  eventBus.emit({ type: 'context_file.created', contextFileId: id });
  return announceEntity(context, { id, entityType: 'context_file', title, folder });
};

const ALREADY_OPEN =
  'A knowledge context file is already open. Use `edit({ target: "context_file" })` to update that file in place (`insert_blocks` to append new sections, `update_block` / `replace_blocks` to rewrite existing ones). Do not call output({kind:"context_file"}) when a context file is open — it creates an unwanted sibling file.';
const STILL_UNVERIFIED =
  'The context file still contains unverified URLs after repair. Remove fabricated URLs or use `list_evidence` to find verified sources, then retry.';
