import { draftWithModel, modelForDrafts, type TaskKind } from '#main/models/index.ts';
import { GuidelineDraftSchema, type DraftIntent, type GuidelineDraft } from '#shared/schemas/guideline.ts';
import { buildGuidelinePrompt } from './buildGuidelinePrompt.ts';

export type GuidelineDraftEvent = { phase: 'generating' } | { phase: 'ready'; draft: GuidelineDraft };

/** Drafts one guideline from the owner's words. Nothing is stored. */
export async function* draftGuideline(
  { workspaceId, intent }: DraftIntent,
  signal?: AbortSignal,
  task?: TaskKind,
): AsyncGenerator<GuidelineDraftEvent> {
  const model = modelForDrafts(workspaceId, task);
  yield { phase: 'generating' };
  const draft = await draftWithModel({
    workspaceId,
    model,
    task,
    systemPrompt: buildGuidelinePrompt(),
    userMessage: intent,
    schema: GuidelineDraftSchema,
    signal,
  });
  yield { phase: 'ready', draft };
}
