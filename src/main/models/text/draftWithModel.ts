import type { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import { resolveModelForTask } from '../policy/resolveModelForTask.ts';
import type { TaskKind } from '../policy/taskPolicy.ts';
import { callLLMAndParse } from './callLLMAndParse.ts';

const DEFAULT_TASK = 'artifact_generate';

/** Fails with a sentence for the owner while no model can be called. */
export function modelForDrafts(workspaceId: string, task: TaskKind = DEFAULT_TASK): string {
  const model = resolveModelForTask(task, { workspaceId });
  if (model !== null) return model;
  throw new ServiceError('PRECONDITION_FAILED', 'No LLM API key configured. Add one in Settings.');
}

/** Has a model draft a record for the owner, who asked for it: no budget holds it back. */
export async function draftWithModel<Data>(draft: {
  workspaceId: string;
  model: string;
  task?: TaskKind | undefined;
  systemPrompt: string;
  userMessage: string;
  schema: z.ZodType<Data>;
  signal?: AbortSignal | undefined;
}): Promise<Data> {
  const { workspaceId, model, task = DEFAULT_TASK, systemPrompt, userMessage, schema, signal } = draft;
  const options = { workspaceId, usageType: task, ...(signal && { signal }) };
  const { data } = await callLLMAndParse(model, systemPrompt, userMessage, schema, options);
  return data;
}
