/*
 * Turns the pieces of a chat completion into the gateway's chunks. Text is passed on as it
 * arrives, while tool calls are collected by index until a finish reason comes. Then the full
 * text, the calls and the stop go out in that order. Usage is held back until the source ends,
 * because it may arrive after the finish.
 */
import type OpenAI from 'openai';
import { parseRecord } from '#shared/parseJson.ts';
import { IncompleteAnswerError } from '../ModelUnavailableError.ts';
import type { LlmStopReason, LlmStreamChunk, LlmUsage } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';

/** A call under construction: its pieces may arrive mixed with those of others. */
interface PartialCall {
  id: string;
  name: string;
  args: string;
}

export async function* readOpenaiStream(
  pieces: AsyncIterable<OpenAI.ChatCompletionChunk>,
  names: WireToolNames,
): AsyncGenerator<LlmStreamChunk> {
  let text = '';
  const calls = new Map<number, PartialCall>();
  let usage: LlmUsage | undefined;
  let isFinished = false;

  for await (const piece of pieces) {
    // Most vendors report it in a piece of its own, some beside the last choice.
    if (piece.usage) usage = toUsage(piece.usage);
    const choice = piece.choices[0];
    // A piece that carries only usage has no choice, and nothing more to read.
    if (!choice) continue;

    if (choice.delta.content) {
      text += choice.delta.content;
      yield { type: 'token', content: choice.delta.content };
    }
    for (const { index, id, function: fragment } of choice.delta.tool_calls ?? []) {
      // The id is kept from an earlier fragment when a later one has none, while names and
      // arguments are joined: `{"a"` and `:1}` give `{"a":1}`.
      const call = calls.get(index) ?? { id: '', name: '', args: '' };
      calls.set(index, {
        id: id || call.id,
        name: call.name + (fragment?.name ?? ''),
        args: call.args + (fragment?.arguments ?? ''),
      });
    }
    // Only the first finish reason counts; a second would send the calls twice.
    if (choice.finish_reason && !isFinished) {
      isFinished = true;
      if (text) yield { type: 'final_text', content: text };
      // Sorted by index, as the map keeps the order of arrival.
      for (const [, { id, name, args }] of [...calls].toSorted(([one], [other]) => one - other)) {
        yield { type: 'tool_call', id, name: names.fromWire(name), input: parseRecord(args) };
      }
      yield { type: 'stop', reason: toStopReason(choice.finish_reason) };
    }
  }

  // Without a finish reason the answer broke off, and must not pass for a complete one.
  if (!isFinished) throw new IncompleteAnswerError();
  yield { type: 'usage', ...(usage ?? { inputTokens: 0, outputTokens: 0 }) };
}

function toUsage({
  prompt_tokens,
  completion_tokens,
  prompt_tokens_details,
}: OpenAI.CompletionUsage): LlmUsage {
  // The prompt's total includes cached tokens: 900 with 800 read and none written leaves 100.
  const read = prompt_tokens_details?.cached_tokens ?? 0;
  const written = prompt_tokens_details?.cache_write_tokens ?? 0;
  return {
    inputTokens: Math.max(prompt_tokens - read - written, 0),
    outputTokens: completion_tokens,
    cacheReadInputTokens: read,
    cacheCreationInputTokens: written,
  };
}

function toStopReason(reason: string): LlmStopReason {
  if (reason === 'tool_calls') return 'tool_use';
  // Any other reason, even an unknown one, counts as a normal end.
  return reason === 'length' ? 'max_tokens' : 'end_turn';
}
