import { llmGateway } from './gateway/llmGateway.ts';
import { recordUsage } from './usage/recordUsage.ts';
import { type LlmStreamRequest, type LlmUsage } from './gateway/types.ts';

interface ModelQuestion extends Pick<LlmStreamRequest, 'model' | 'systemPrompt' | 'maxTokens' | 'signal'> {
  content: string;
  /** With both of these the call is metered. */
  workspaceId?: string | undefined;
  usageType?: string;
}

/** One question to a model, outside any conversation. `cutOff`: the answer hit the cap on its length. */
export async function askModel({
  content,
  workspaceId,
  usageType,
  ...request
}: ModelQuestion): Promise<{ text: string; cutOff: boolean }> {
  const answer = { text: '', cutOff: false };
  const messages = [{ role: 'user' as const, content }];
  const record = (usage: LlmUsage) => {
    if (workspaceId && usageType) recordUsage({ ...usage, workspaceId, model: request.model, usageType });
  };
  for await (const chunk of llmGateway.stream({ ...request, messages, usageType, onUnfinished: record })) {
    if (chunk.type === 'token') answer.text += chunk.content;
    else if (chunk.type === 'stop') answer.cutOff = chunk.reason === 'max_tokens';
    else if (chunk.type === 'usage') record(chunk);
  }
  return answer;
}
