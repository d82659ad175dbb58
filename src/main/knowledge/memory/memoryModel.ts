import { callLLMForText, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import type { ModelMode } from '#shared/schemas/modelModes.ts';

/** One metered call. Null, without a call, when there is no model or the month's budget is spent. */
export async function askMemoryModel(
  workspaceId: string,
  systemPrompt: string,
  message: string,
  maxTokens: number,
  modelOverride: ModelMode | null = null,
): Promise<string | null> {
  const model = resolveModelForTask('memory_extraction', { workspaceId, modelOverride });
  if (!model || !withinBudget(workspaceId)) return null;
  const options = { workspaceId, usageType: 'memory_extraction', maxTokens };
  return (await callLLMForText(model, systemPrompt, message, options)).trim();
}
