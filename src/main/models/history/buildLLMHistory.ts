import { inspect } from 'node:util';
import { toolTraceLimits } from '#main/contracts/models.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { LlmMessage, LlmToolCall, LlmToolResult } from '../gateway/types.ts';
import { normalizeToolUseInput } from './recoverShortenedInput.ts';

/** A stored chat message, as far as the model's history needs it. */
export interface StoredChatRow {
  role: string;
  content: string;
  executionTrace: unknown;
}

/** The conversation as a model reads it, with the tool use of earlier turns. */
export function buildLLMHistory(rows: readonly StoredChatRow[]): LlmMessage[] {
  return rows.flatMap(({ role, content, executionTrace }): LlmMessage[] => {
    if (role === 'user') return [{ role, content }];
    return role === 'assistant' ? reconstructAssistantTurn(content, executionTrace) : [];
  });
}

/**
 * Each round of answered calls with its results, then the turn's text. Work that goes on needs more of its results than
 * a chat that only remembers them.
 */
export function reconstructAssistantTurn(
  content: string,
  trace: unknown,
  maxResultChars?: number,
): LlmMessage[] {
  const messages: LlmMessage[] = [];
  let calls: LlmToolCall[] = [];
  let results: LlmToolResult[] = [];

  function closeRound(): void {
    const answered = pairCalls(calls, results);
    if (answered.length > 0) {
      messages.push(
        { role: 'assistant', content: '', toolCalls: answered.map(({ call }) => call) },
        { role: 'user', content: '', toolResults: answered.map(({ result }) => result) },
      );
    }
    calls = [];
    results = [];
  }

  for (const event of Array.isArray(trace) ? trace : []) {
    if (!isRecord(event) || typeof event.id !== 'string' || !event.id) continue;
    const { id } = event;
    const name = typeof event.tool === 'string' ? event.tool : '';
    if (event.type === 'tool_call') {
      if (results.length > 0) closeRound();
      calls.push({ id, name, input: normalizeToolUseInput(event.input) });
    } else if (event.type === 'tool_result') {
      results.push({
        toolCallId: id,
        toolName: name,
        result: serializeResult(event.output, name, maxResultChars),
      });
    }
  }
  closeRound();

  if (content || messages.length === 0) messages.push({ role: 'assistant', content });
  return messages;
}

/**
 * Calls of one tool may share an id: the k-th call is answered by the k-th result of that id, and the
 * last call by the last result, should there be more.
 */
function pairCalls(calls: LlmToolCall[], results: LlmToolResult[]) {
  const resultsById = Map.groupBy(results, ({ toolCallId }) => toolCallId);
  const callsLeft = new Map<string, number>();
  for (const { id } of calls) callsLeft.set(id, (callsLeft.get(id) ?? 0) + 1);

  return calls.flatMap((call) => {
    const left = callsLeft.get(call.id) ?? 1;
    callsLeft.set(call.id, left - 1);
    const waiting = resultsById.get(call.id) ?? [];
    const result = left === 1 ? waiting.at(-1) : waiting.shift();
    return result ? [{ call, result }] : [];
  });
}

/** Without it a list that breaks off would pass for the whole list. */
const SHORTENED = '… [Shortened for history. The original result went on.]';

/** A tool's output as text, cut to what the tool's traces may hold. */
export function serializeResult(output: unknown, toolName: string, maxChars = 0): string {
  const limit = Math.max(maxChars, toolTraceLimits.getMaxTracePayloadCharsForTool(toolName));
  const text = toText(output);
  return text.length > limit ? text.slice(0, limit) + SHORTENED : text;
}

function toText(output: unknown): string {
  if (output === undefined) return '';
  if (typeof output === 'string') return output;
  try {
    return JSON.stringify(output) ?? inspect(output);
  } catch {
    return inspect(output);
  }
}
