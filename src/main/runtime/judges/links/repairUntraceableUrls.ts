import { createLogger } from '#main/log/index.ts';
import { askModel } from '../../askModel.ts';

const log = createLogger('link-audit');

const MAX_ANSWER_TOKENS = 2000;
const TIMEOUT_MS = 60_000;

const SYSTEM_PROMPT = `You correct the links of a draft answer. The listed URLs were not found in any source that was read.
Rewrite the answer without them: drop the link and keep what the sentence says, or say that no link was found.
Never replace a URL with another one, and change nothing else: not the wording, the order, the figures or the formatting.
Return only the corrected answer.`;

/** The answer written anew without the links. Never fails: without a whole revision the answer stays. */
export async function repairUntraceableUrls(
  answer: string,
  untraceable: readonly string[],
  model: string,
  { workspaceId, signal }: { workspaceId?: string; signal?: AbortSignal } = {},
): Promise<string> {
  if (untraceable.length === 0) return answer;
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const { text, cutOff } = await askModel({
      model,
      systemPrompt: SYSTEM_PROMPT,
      content: [
        '## Untraceable URLs (not found in any fetched source)',
        ...untraceable,
        '',
        '## Draft answer',
        answer,
      ].join('\n'),
      maxTokens: MAX_ANSWER_TOKENS,
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      workspaceId,
      usageType: 'link_repair',
    });
    // A long answer does not fit into the revision, and its end must not get lost.
    return cutOff ? answer : text.trim() || answer;
  } catch (err) {
    log.warn({ err }, 'repairUntraceableUrls LLM call failed — returning original answer (fail-open)');
    return answer;
  }
}
