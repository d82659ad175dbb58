import type { LlmToolCall } from '../types.ts';

/** What Gemini takes in place of a signature for a call that it did not make itself. */
const NO_SIGNATURE = 'skip_thought_signature_validator';

const BASE64 = /^[A-Za-z0-9+/_=-]+$/;

/** The thought signature to send with one call of a replayed answer. */
export function geminiReplaySignature(
  model: string,
  toolCalls: readonly LlmToolCall[],
  index: number,
): string | undefined {
  const signature = toolCalls[index]?.signature;
  // Other vendors' signatures are no base64.
  if (signature && BASE64.test(signature)) return signature;
  // From the third generation on, the first call of an answer must carry one.
  return index === 0 && !model.startsWith('gemini-2') ? NO_SIGNATURE : undefined;
}
