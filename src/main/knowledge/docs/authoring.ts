import { z } from 'zod';
import { describeWorkspaceResources, ServiceError } from '#main/lib/index.ts';
import { callLLMAndParse, draftWithModel, modelForDrafts, withinBudget } from '#main/models/index.ts';
import { type Block, type BlockDocument, documentToPlainText } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  ContextFileContentSchema,
  type ContextFileProfile,
  ContextFileProfileSchema,
} from '#shared/knowledge/index.ts';
import type { DraftIntent } from '#shared/schemas/guideline.ts';
import { type KnowledgeDoc, requireKnowledgeDoc, setDocColumns, timeAfter } from './docStore.ts';
import { buildContextPhase1Prompt, buildContextPhase2Prompt, CLEAN_UP_PROMPT } from './prompts.ts';
import { cutPoint } from './readingModel.ts';
import { contentColumns, storedBlocks } from './storedContent.ts';

const MAX_SENT_CHARS = 24_000;
/** How far the cut may move back in order to fall between two blocks, sentences or words. */
const CUT_WINDOW_CHARS = 4000;
const MAX_CLEAN_UP_TOKENS = 10_000;
const CLEAN_UP_TASK = 'knowledge_query';
export const KNOWLEDGE_DRAFT_TASK = 'knowledge_extraction';

const CleanUpSchema = z.object({ markdown: z.string().trim().min(1) });

/** Has a model clear the start of a document of what a web page brings along. The rest stays as it is. */
export async function improveIngest(id: string): Promise<KnowledgeDoc> {
  const before = requireKnowledgeDoc(id);
  const { workspaceId } = before;
  const model = modelForDrafts(workspaceId, CLEAN_UP_TASK);
  if (!withinBudget(workspaceId)) {
    throw new ServiceError('FORBIDDEN', 'Monthly budget exceeded — cannot run AI cleanup.');
  }
  const { sent, unsent } = splitForModel(storedBlocks(before));
  if (sent.trim() === '')
    throw new ServiceError('PRECONDITION_FAILED', 'This document has no text to clean up yet.');

  const { data, stopReason } = await callLLMAndParse(
    model,
    CLEAN_UP_PROMPT,
    `URL: ${before.sourceUrl ?? 'unknown'}\nTitle: ${before.title}\n\n---\n\n${sent}`,
    CleanUpSchema,
    { maxTokens: MAX_CLEAN_UP_TOKENS, workspaceId, usageType: CLEAN_UP_TASK },
  );
  if (stopReason === 'max_tokens') {
    const message =
      'This document holds too much to be cleaned up at once, so it stays as it was. Edit it by hand.';
    throw new ServiceError('PRECONDITION_FAILED', message);
  }
  const doc = requireKnowledgeDoc(id);
  if (doc.content !== before.content) {
    throw new ServiceError(
      'CONFLICT',
      'The document changed during the cleanup, so it stays as it is. Try again.',
    );
  }
  const cleaned = storedBlocks({ content: data.markdown, contentFormat: 'markdown' });
  setDocColumns(id, {
    ...contentColumns(documentOf([...cleaned, ...unsent])),
    contentMigrationError: null,
    ingestQualityReasons: JSON.stringify([...reasonsOf(doc), 'ai_improve_applied']),
    updatedAt: timeAfter(doc.updatedAt),
  });
  return requireKnowledgeDoc(id);
}

const documentOf = (blocks: Block[]): BlockDocument => ({ schemaVersion: 1, warnings: [], blocks });
const textOf = (blocks: Block[]): string => documentToPlainText(documentOf(blocks));

/** Between two blocks where that is near the limit, so that what is not sent keeps its styles and tables. */
function splitForModel(blocks: Block[]): { sent: string; unsent: Block[] } {
  let end = -1;
  const cut = blocks.findIndex((block) => {
    const { length } = textOf([block]);
    if (length > 0) end += length + 1;
    return end > MAX_SENT_CHARS;
  });
  if (cut < 0) return { sent: textOf(blocks), unsent: [] };
  const floor = MAX_SENT_CHARS - CUT_WINDOW_CHARS;
  const whole = textOf(blocks.slice(0, cut));
  // A table cannot be cut without turning its rest into plain lines.
  if (whole.length >= floor || (whole !== '' && blocks[cut]?.type === 'table')) {
    return { sent: whole, unsent: blocks.slice(cut) };
  }
  const text = textOf(blocks.slice(0, cut + 1));
  const at = cutPoint(text, floor, MAX_SENT_CHARS);
  const content = [{ type: 'text' as const, text: text.slice(at), styles: {} }];
  const rest: Block = { id: generateId(), type: 'paragraph', props: {}, content, children: [] };
  return { sent: text.slice(0, at), unsent: [rest, ...blocks.slice(cut + 1)] };
}

function reasonsOf({ ingestQualityReasons }: KnowledgeDoc): unknown[] {
  try {
    const reasons: unknown = JSON.parse(ingestQualityReasons ?? '[]');
    return Array.isArray(reasons) ? reasons : [];
  } catch {
    return [];
  }
}

export type ContextFileDraftEvent =
  | { phase: 'generating-profile' }
  | { phase: 'profile-ready'; profile: ContextFileProfile }
  | { phase: 'generating-content' }
  | { phase: 'content-ready'; content: string };

/** Drafts a context file from the owner's words: first what it is, then what it says. Nothing is stored. */
export async function* draftContextFile(
  { workspaceId, intent }: DraftIntent,
  signal?: AbortSignal,
): AsyncGenerator<ContextFileDraftEvent> {
  const task = KNOWLEDGE_DRAFT_TASK;
  const call = { workspaceId, task, model: modelForDrafts(workspaceId, task), signal } as const;
  yield { phase: 'generating-profile' };
  const profile = await draftWithModel({
    ...call,
    systemPrompt: buildContextPhase1Prompt(),
    userMessage: intent,
    schema: ContextFileProfileSchema,
  });
  yield { phase: 'profile-ready', profile };
  yield { phase: 'generating-content' };
  const { content } = await draftWithModel({
    ...call,
    systemPrompt: buildContextPhase2Prompt(describeWorkspaceResources(workspaceId) ?? ''),
    // With the description: from a file name alone, every fact in the body would be made up.
    userMessage: JSON.stringify({ ...profile, ownersDescription: intent }),
    schema: ContextFileContentSchema,
  });
  yield { phase: 'content-ready', content };
}
