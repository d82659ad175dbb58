import { TRPCError as ProcedureError } from '@trpc/server';
import type { z } from 'zod';
import { callLLMAndParse, recordGenerationUsage, resolveModelForTask } from '#main/models/index.ts';

const TASK = 'artifact_generate';

/**
 * Has a model draft records for the owner, who asked for it: no budget holds it back. Fails with a sentence for
 * the owner while no model can be called.
 */
export function modelForDrafts(workspaceId: string): string {
  const model = resolveModelForTask(TASK, { workspaceId });
  if (model !== null) return model;
  throw new ProcedureError({
    code: 'PRECONDITION_FAILED',
    message: 'No LLM API key configured. Add one in Settings.',
  });
}

export async function draftWithModel<Data>(draft: {
  workspaceId: string;
  model: string;
  systemPrompt: string;
  userMessage: string;
  schema: z.ZodType<Data>;
  signal?: AbortSignal | undefined;
}): Promise<Data> {
  const { workspaceId, model, systemPrompt, userMessage, schema, signal } = draft;
  const { data, inputTokens, outputTokens } = await callLLMAndParse(
    model,
    systemPrompt,
    userMessage,
    schema,
    signal && { signal },
  );
  recordGenerationUsage(workspaceId, model, inputTokens, outputTokens, TASK);
  return data;
}
