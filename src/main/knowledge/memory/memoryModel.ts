import { callLLMForText, resolveModelForTask, withinBudget } from '#main/models/index.ts';

/** One metered call. Null, without a call, when there is no model or the month's budget is spent. */
export async function askMemoryModel(
  workspaceId: string,
  systemPrompt: string,
  message: string,
  maxTokens: number,
): Promise<string | null> {
  const model = resolveModelForTask('memory_extraction', { workspaceId });
  if (!model || !withinBudget(workspaceId)) return null;
  const options = { workspaceId, usageType: 'memory_extraction', maxTokens };
  return (await callLLMForText(model, systemPrompt, message, options)).trim();
}
