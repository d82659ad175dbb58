/*
 * Makes one model call for a turn and gathers the streamed chunks into text and tool calls. The
 * outer function retries; each attempt opens a new stream, and the turn's segment, usage, cost and
 * count of reasoning blocks change while chunks arrive. A failed attempt therefore leaves traces
 * on the turn, and the segment has to be set back before the next one.
 */
import {
  getLlmStreamIdleTimeoutMs,
  LLM_STREAM_IDLE_ABORT_REASON,
  llmGateway,
  type LlmMessage,
  type LlmStopReason,
  type LLMTool,
  type LlmToolCall,
  type LlmUsage,
  modelSupportsThinking,
  recordUsage,
  retryWithBackoff,
  withLlmStreamIdleTimeout,
} from '#main/models/index.ts';
import { promptStability, recordPromptStability } from '../events/promptStability.ts';
import type { OpenTurn } from './openTurn.ts';
import { processChunk } from './processChunk.ts';

const MAX_ANSWER_TOKENS = 16_000;
const THINKING_BUDGET = 2048;

export interface ModelAnswer {
  text: string;
  toolCalls: LlmToolCall[];
  /** The answer hit the cap on its length: its last words or its last call are missing. */
  cutOff: boolean;
}

/** One answered model call of the turn, streamed to the channel and metered. */
export async function callModel(turn: OpenTurn, tools: LLMTool[]): Promise<ModelAnswer> {
  const { task, model } = turn;
  // Recorded outside the retry, so a repeated attempt is not taken for another prompt.
  const stability = recordPromptStability(
    task.sessionId ?? task.runId ?? turn.id,
    promptStability(turn.systemPrompt, turn.notes),
    tools.map(({ name }) => name),
  );
  if (stability) turn.report(stability);
  // Taken before the first attempt, so that every retry goes back to the same point.
  const { segment } = turn;
  return retryWithBackoff(
    () => {
      // The model begins anew: what it had said when it broke off would stand there twice.
      turn.returnToSegment(segment);
      return attempt(turn, tools);
    },
    `model call (${model})`,
    turn.signal,
  );
}

async function attempt(turn: OpenTurn, tools: LLMTool[]): Promise<ModelAnswer> {
  const { model, signal } = turn;
  // A controller of its own lets a stalled stream be ended without aborting the signal of the
  // whole turn.
  const stalled = new AbortController();
  const stream = llmGateway.stream({
    model,
    systemPrompt: turn.systemPrompt,
    messages: turn.messages.map(withoutSecrets(turn)),
    maxTokens: MAX_ANSWER_TOKENS,
    signal: AbortSignal.any([signal, stalled.signal]),
    // Usage that arrives this way goes through the same meter as the rest and adds to the turn's
    // cost.
    onUnfinished: (usage) => meter(turn, usage),
    ...(tools.length > 0 && { tools }),
    ...(modelSupportsThinking(model) && { thinking: { budgetTokens: THINKING_BUDGET } }),
  });

  const toolCalls: LlmToolCall[] = [];
  let text = '';
  let finalText = '';
  // An object, because TypeScript does not follow assignments made in callbacks and would treat a
  // plain variable as still undefined at the end.
  const ending: { reason?: LlmStopReason } = {};
  const reasoningBlockBase = turn.reasoningBlocks;

  const chunks = withLlmStreamIdleTimeout(stream, getLlmStreamIdleTimeoutMs(), () =>
    stalled.abort(LLM_STREAM_IDLE_ABORT_REASON),
  );
  for await (const chunk of chunks) {
    if ('blockIndex' in chunk) {
      // Block indexes are shifted by the blocks that the turn already had: with a base of 3, index
      // 1 raises the count to 5. The maximum keeps a later chunk with a lower index from reducing
      // it.
      turn.reasoningBlocks = Math.max(turn.reasoningBlocks, reasoningBlockBase + chunk.blockIndex + 1);
    }
    processChunk(
      chunk,
      turn.report,
      {
        onToken(piece) {
          text += piece;
          turn.segment += piece;
        },
        onFinalText: (whole) => void (finalText = whole),
        onToolCall(call) {
          // The id is settled before the call joins the list and is reported, so both carry the
          // same one.
          const unique = { ...call, id: uniqueId(turn, toolCalls, call.id) };
          toolCalls.push(unique);
          turn.report({ type: 'tool_requested', tool: call.name, input: call.input, id: unique.id });
        },
        onUsage(inputTokens, outputTokens, cacheCreationInputTokens, cacheReadInputTokens) {
          // Metered first, so the cost reported next already includes this usage.
          meter(turn, { inputTokens, outputTokens, cacheCreationInputTokens, cacheReadInputTokens });
          turn.report({ type: 'cost_update', costUsd: turn.costUsd });
        },
        onStop: (reason) => void (ending.reason = reason),
      },
      reasoningBlockBase,
    );
  }
  // The whole text counts only when no pieces came; otherwise the answer would stand there twice.
  if (!text && finalText) {
    text = finalText;
    turn.segment += finalText;
  }
  // Reached only when the stream has ended without an error, so failed attempts are not counted.
  turn.iterations++;
  return { text, toolCalls, cutOff: ending.reason === 'max_tokens' };
}

function meter(turn: OpenTurn, usage: LlmUsage): void {
  const { inputTokens, outputTokens, cacheCreationInputTokens = 0, cacheReadInputTokens = 0 } = usage;
  const { workspaceId, stepId = null } = turn.task;
  // Cached tokens count as input too: 100 new, 2000 written to the cache and 5000 read from it add
  // 7100.
  turn.usage.input += inputTokens + cacheCreationInputTokens + cacheReadInputTokens;
  turn.usage.output += outputTokens;
  turn.costUsd += recordUsage({ ...usage, workspaceId, model: turn.model, usageType: 'run_agent', stepId });
}

/** Some vendors give the calls of one tool the same id. */
function uniqueId(turn: OpenTurn, calls: readonly LlmToolCall[], id: string): string {
  // An id is taken if this answer or an earlier call in the turn's trace has it.
  const isTaken = (candidate: string) =>
    calls.some((call) => call.id === candidate) ||
    turn.trace.some((event) => event.type === 'tool_call' && event.id === candidate);
  if (id && !isTaken(id)) return id;
  // If 'a' is taken, 'a_2' is tried and then 'a_3'; a call without an id starts at 'call_2'.
  let count = 2;
  while (isTaken(`${id || 'call'}_${count}`)) count++;
  return `${id || 'call'}_${count}`;
}

/** A secret may have become known only after a message that holds it was written. */
function withoutSecrets(turn: OpenTurn): (message: LlmMessage) => LlmMessage {
  if (!turn.task.secretsAccessed?.size) return (message) => message;
  // What the vendor has signed goes back to it as it came: changed, the whole conversation is refused.
  const redactCall = ({ signature, ...call }: LlmToolCall): LlmToolCall => ({
    ...turn.redact(call),
    ...(signature !== undefined && { signature }),
  });
  // The calls are taken out before the message is redacted, so their signatures never pass through
  // the redaction.
  return ({ toolCalls, ...message }) => ({
    ...turn.redact(message),
    ...(toolCalls && { toolCalls: toolCalls.map(redactCall) }),
  });
}
