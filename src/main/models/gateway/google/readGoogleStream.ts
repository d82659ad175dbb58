/*
 * Turns the pieces of a Gemini answer into vendor-neutral chunks. Text is passed on piece by
 * piece, while calls and usage figures are collected and given out after the last piece. A blocked
 * prompt or a missing finish reason ends the stream with an error instead.
 */
import type { GenerateContentResponse, GenerateContentResponseUsageMetadata } from '@google/genai';
import { ModelCallError } from '../../errors/ModelCallError.ts';
import { IncompleteAnswerError } from '../ModelUnavailableError.ts';
import type { LlmStreamChunk, LlmToolCall, LlmUsage, VendorRequest } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';

export async function* readGoogleStream(
  pieces: AsyncIterable<GenerateContentResponse>,
  { onUsageSoFar }: VendorRequest,
  names: WireToolNames,
): AsyncGenerator<LlmStreamChunk> {
  let text = '';
  const calls: LlmToolCall[] = [];
  const reported: GenerateContentResponseUsageMetadata = {};
  let finishReason: string | undefined;

  for await (const { candidates, usageMetadata, promptFeedback } of pieces) {
    if (promptFeedback?.blockReason) {
      throw new ModelCallError(`Google did not answer this request (${promptFeedback.blockReason}).`, {
        status: 400,
      });
    }
    // Each report counts the answer so far; a figure that is left out has not changed.
    Object.assign(reported, usageMetadata);
    // Reports the merged figures, not only those of this piece.
    if (usageMetadata) onUsageSoFar?.(toUsage(reported));
    const [candidate] = candidates ?? [];
    // Kept once seen, so a later piece without a reason doesn't erase it.
    finishReason = candidate?.finishReason ?? finishReason;

    // Joins the text parts of one piece into a single token chunk. Parts marked as thought are
    // left out.
    let said = '';
    for (const { text: piece, thought, functionCall, thoughtSignature } of candidate?.content?.parts ?? []) {
      if (functionCall) {
        const name = names.fromWire(functionCall.name ?? '');
        // The tool's name serves as the id; buildGoogleRequest sends results back by tool name.
        calls.push({
          id: name,
          name,
          input: functionCall.args ?? {},
          ...(thoughtSignature && { signature: thoughtSignature }),
        });
      } else if (piece && !thought) said += piece;
    }
    if (said) {
      text += said;
      yield { type: 'token', content: said };
    }
  }

  // Comes before the calls are given out, so none from a broken-off answer is run.
  if (!finishReason) throw new IncompleteAnswerError();
  yield { type: 'usage', ...toUsage(reported) };
  if (text) yield { type: 'final_text', content: text };
  for (const call of calls) yield { type: 'tool_call', ...call };
  yield { type: 'stop', reason: finishReason === 'MAX_TOKENS' ? 'max_tokens' : 'end_turn' };
}

/** Reasoning is counted apart from the answer, and paid for like it. */
function toUsage({
  promptTokenCount = 0,
  cachedContentTokenCount = 0,
  candidatesTokenCount = 0,
  thoughtsTokenCount = 0,
}: GenerateContentResponseUsageMetadata): LlmUsage {
  // Google's prompt count includes the cached tokens, so they are taken out: 1000 with 800 cached
  // gives 200 input and 800 read from the cache. The result never falls below zero.
  return {
    inputTokens: Math.max(promptTokenCount - cachedContentTokenCount, 0),
    outputTokens: candidatesTokenCount + thoughtsTokenCount,
    cacheReadInputTokens: cachedContentTokenCount,
  };
}
