/*
 * Turns Anthropic's stream events into vendor-neutral chunks. Text and thinking are passed on as
 * they arrive, while tool calls are collected and given out only after the stream has ended with a
 * stop reason. One variable holds the block being received: a start event sets it, deltas extend
 * it and the stop event completes it. Reasoning gathers until the next tool call, which carries it
 * away in its signature.
 */
import type Anthropic from '@anthropic-ai/sdk';
import { parseRecord } from '#shared/parseJson.ts';
import { IncompleteAnswerError } from '../ModelUnavailableError.ts';
import type { LlmStopReason, LlmStreamChunk, LlmToolCall, LlmUsage, VendorRequest } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';
import { toSignature, type ThinkingBlock } from './replayedThinking.ts';

type Usage = Anthropic.Usage | Anthropic.MessageDeltaUsage;

/** Blocks arrive one after the other, so the one at hand is the last that began. */
type OpenBlock =
  | { type: 'text' }
  | { type: 'thinking'; blockIndex: number; block: Extract<ThinkingBlock, { type: 'thinking' }> }
  | { type: 'call'; id: string; name: string; json: string };

export async function* readAnthropicStream(
  events: AsyncIterable<Anthropic.RawMessageStreamEvent>,
  { model, onUsageSoFar }: VendorRequest,
  names: WireToolNames,
): AsyncGenerator<LlmStreamChunk> {
  let text = '';
  let open: OpenBlock = { type: 'text' };
  // Numbers the thinking blocks alone, from 0; text and calls between them don't count.
  let thinkingCount = 0;
  // Reasoning that no call follows is never put into a signature.
  let thoughtBeforeCall: ThinkingBlock[] = [];
  const calls: LlmToolCall[] = [];
  let usage: LlmUsage = { inputTokens: 0, outputTokens: 0 };
  let stopReason: Anthropic.StopReason | null = null;

  for await (const event of events) {
    switch (event.type) {
      case 'message_start':
        usage = laterUsage(usage, event.message.usage);
        onUsageSoFar?.(usage);
        break;
      case 'content_block_start': {
        const block = event.content_block;
        if (block.type === 'tool_use') {
          open = { type: 'call', id: block.id, name: block.name, json: '' };
        } else if (block.type === 'thinking') {
          const { thinking, signature } = block;
          // A new object, because the deltas are appended to it and the event should stay as it
          // came.
          open = {
            type: 'thinking',
            blockIndex: thinkingCount++,
            block: { type: 'thinking', thinking, signature },
          };
          yield { type: 'thinking_start', blockIndex: open.blockIndex };
        } else {
          open = { type: 'text' };
          // Redacted reasoning arrives whole with its start, so it is stored at once and no chunk
          // tells of it.
          if (block.type === 'redacted_thinking') {
            thoughtBeforeCall.push({ type: 'redacted_thinking', data: block.data });
          }
        }
        break;
      }
      case 'content_block_delta': {
        const { delta } = event;
        if (delta.type === 'text_delta') {
          text += delta.text;
          yield { type: 'token', content: delta.text };
        } else if (delta.type === 'input_json_delta' && open.type === 'call') {
          // The pieces are no valid JSON on their own, so parsing waits for the end of the block.
          open.json += delta.partial_json;
        } else if (delta.type === 'thinking_delta' && open.type === 'thinking') {
          open.block.thinking += delta.thinking;
          yield { type: 'thinking_delta', content: delta.thinking, blockIndex: open.blockIndex };
        } else if (delta.type === 'signature_delta' && open.type === 'thinking') {
          // The signature has to go back unchanged with its thinking, or the vendor refuses the
          // block.
          open.block.signature += delta.signature;
        }
        break;
      }
      case 'content_block_stop':
        if (open.type === 'thinking') {
          thoughtBeforeCall.push(open.block);
          yield { type: 'thinking_final', blockIndex: open.blockIndex };
        } else if (open.type === 'call') {
          calls.push({
            id: open.id,
            name: names.fromWire(open.name),
            input: parseRecord(open.json),
            ...(thoughtBeforeCall.length > 0 && { signature: toSignature(model, thoughtBeforeCall) }),
          });
          // Emptied so that a second call in the same answer doesn't repeat the reasoning of the
          // first.
          thoughtBeforeCall = [];
        }
        open = { type: 'text' };
        break;
      case 'message_delta':
        usage = laterUsage(usage, event.usage);
        onUsageSoFar?.(usage);
        stopReason = event.delta.stop_reason;
        break;
      case 'message_stop':
        break;
    }
  }

  // Thrown before any call is given out, so a broken-off answer never leads to a tool being run.
  // Tokens already passed on can't be taken back.
  if (!stopReason) throw new IncompleteAnswerError();
  // The order is fixed: usage, the whole text if there is any, the calls in the order they were
  // completed, and the stop last.
  yield { type: 'usage', ...usage };
  if (text) yield { type: 'final_text', content: text };
  for (const call of calls) yield { type: 'tool_call', ...call };
  yield { type: 'stop', reason: toStopReason(stopReason) };
}

/** Every report covers the whole call so far, and leaves out what has not changed. */
function laterUsage(earlier: LlmUsage, reported: Usage): LlmUsage {
  // A start with 100 input and 1 output tokens, then a report of 50 output tokens without input,
  // gives 100 and 50. Output is replaced, not added up.
  return {
    inputTokens: reported.input_tokens ?? earlier.inputTokens,
    outputTokens: reported.output_tokens,
    cacheReadInputTokens: reported.cache_read_input_tokens ?? earlier.cacheReadInputTokens ?? 0,
    cacheCreationInputTokens: reported.cache_creation_input_tokens ?? earlier.cacheCreationInputTokens ?? 0,
  };
}

/**
 * Running out of context counts as reaching the cap, since both cut the answer short. Other
 * reasons, such as a stop sequence, end the turn.
 */
function toStopReason(reason: Anthropic.StopReason): LlmStopReason {
  if (reason === 'tool_use') return 'tool_use';
  return reason === 'max_tokens' || reason === 'model_context_window_exceeded' ? 'max_tokens' : 'end_turn';
}
