import { askModel } from '#main/models/index.ts';

const MAX_ANSWER_TOKENS = 600;
const TIMEOUT_MS = 60_000;

/** The text that a model answers to one question, metered for the workspace. */
export async function collectText(
  model: string,
  systemPrompt: string,
  userContent: string,
  workspaceId?: string,
  usageType = 'memory_extraction',
  maxTokens = MAX_ANSWER_TOKENS,
): Promise<string> {
  const { text } = await askModel({
    model,
    systemPrompt,
    content: userContent,
    maxTokens,
    signal: AbortSignal.timeout(TIMEOUT_MS),
    workspaceId,
    usageType,
  });
  return text.trim();
}
