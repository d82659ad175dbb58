/** A small, bounded conversation in which a model uses tools, for work that is no agent's turn. */
import { createLogger } from '#main/log/index.ts';
import {
  getLlmStreamIdleTimeoutMs,
  LLM_STREAM_IDLE_ABORT_REASON,
  llmGateway,
  type LlmMessage,
  type LlmThinking,
  type LLMTool,
  type LlmToolCall,
  type LlmToolResult,
  type LlmUsage,
  recordUsage,
  retryWithBackoff,
  withLlmStreamIdleTimeout,
} from '#main/models/index.ts';

const log = createLogger('tool-loop');

const RECENT_CALLS = 8;

type ReasoningEvent =
  | { type: 'reasoning'; content: string; blockIndex: number }
  | { type: 'reasoning_complete'; blockIndex: number };

interface ModelTurnOptions {
  model: string;
  workspaceId: string;
  usageType: string;
  systemPrompt: string;
  tools?: LLMTool[];
  maxTokens?: number;
  signal?: AbortSignal | undefined;
  thinking?: LlmThinking;
  onReasoning?: (event: ReasoningEvent) => void;
  runId?: string;
}

export interface ToolLoopOptions<State> extends ModelTurnOptions {
  initialUserMessage: string;
  initialState: State;
  /**
   * Gets the state that the call before it left. An error thrown here is not caught by the loop
   * and ends the run without a result, so a failure that the model should hear of belongs in the
   * result text.
   */
  applyTool(
    name: string,
    args: LlmToolCall['input'],
    state: State,
  ): Promise<{ result: string; nextState: State }>;
  /**
   * Counts answers, not attempts: a call that was retried is one turn.
   */
  maxTurns: number;
  /** Compared after each turn, so the last one may overshoot it. */
  budgetUsd: number;
  /** Tools that may be called again and again. */
  stuckExcludeTools?: readonly string[];
}

export type TerminationReason = 'success' | 'max_turns' | 'budget' | 'stuck' | 'aborted' | 'error';

export interface ToolLoopResult<State> {
  /** Empty unless the model came to an answer: what it says beside its calls is none. */
  finalAssistantText: string;
  turns: number;
  terminationReason: TerminationReason;
  /** Every call in it is answered, so that the conversation can go on. */
  messages: LlmMessage[];
  state: State;
  budget: { spentUsd: number };
}

/** Filled while the model speaks, so that what came before a failure is not lost with it. */
interface ModelAnswer {
  text: string;
  calls: LlmToolCall[];
}

/**
 * Each round sends the whole conversation, runs the calls of the answer and appends their results.
 * An answer without calls ends it as a success. With maxTurns at 0 the model is never asked.
 */
export async function runToolLoop<State>(options: ToolLoopOptions<State>): Promise<ToolLoopResult<State>> {
  const { model, signal, maxTurns, budgetUsd, stuckExcludeTools = [] } = options;
  const messages: LlmMessage[] = [{ role: 'user', content: options.initialUserMessage }];
  const budget = { spentUsd: 0 };
  const recent: RecentCall[] = [];
  let state = options.initialState;
  let turns = 0;
  const end = (terminationReason: TerminationReason, finalAssistantText = '') => ({
    finalAssistantText,
    turns,
    terminationReason,
    messages,
    state,
    budget,
  });
  // Each attempt starts with an empty answer, so that half a text from a failed one is not
  // doubled. The budget is shared, so failed attempts count too.
  const attempt = () => streamModelTurn(options, messages, budget, { text: '', calls: [] });

  while (turns < maxTurns) {
    let answer: ModelAnswer;
    try {
      answer = await retryWithBackoff(attempt, `model call (${model})`, signal);
    } catch (err) {
      // Looked at first, because a call that the caller aborted arrives here as an error as well.
      if (signal?.aborted) return end('aborted');
      log.warn({ err, model, turns }, 'A model call ended the tool loop');
      return end('error');
    }
    turns++;
    const { text, calls } = answer;
    messages.push({ role: 'assistant', content: text, ...(calls.length > 0 && { toolCalls: calls }) });
    if (calls.length === 0) return end('success', text);

    const toolResults: LlmToolResult[] = [];
    for (const { id, name, input } of calls) {
      const { result, nextState } = await options.applyTool(name, input, state);
      state = nextState;
      toolResults.push({ toolCallId: id, toolName: name, result });
      // Compared as JSON text, so the same arguments in another order count as a different call.
      if (!stuckExcludeTools.includes(name)) recent.push({ name, inputHash: JSON.stringify(input) });
    }
    // The checks below may end the run, so the results have to be in the conversation by then.
    messages.push({ role: 'user', content: '', toolResults });
    if (detectStuck(recent.slice(-RECENT_CALLS))) return end('stuck');
    if (budget.spentUsd >= budgetUsd) return end('budget');
  }
  return end('max_turns');
}

/** One metered call. What it costs is added to the budget, also when it breaks off. */
export async function streamModelTurn(
  options: ModelTurnOptions,
  messages: LlmMessage[],
  budget: { spentUsd: number },
  answer: ModelAnswer,
): Promise<ModelAnswer> {
  const { model, workspaceId, usageType, runId, systemPrompt, tools, maxTokens, thinking, signal } = options;
  const tell = options.onReasoning ?? (() => {});
  const pay = (usage: LlmUsage) => {
    budget.spentUsd += recordUsage({ ...usage, workspaceId, model, usageType, ...(runId && { runId }) });
  };
  // A controller of its own lets the idle timeout break off the request while the caller's signal
  // stays untouched, so the loop can tell a stall from an abort.
  const stalled = new AbortController();
  const stream = llmGateway.stream({
    model,
    systemPrompt,
    messages,
    ...(tools && { tools }),
    ...(maxTokens && { maxTokens }),
    ...(thinking && { thinking }),
    signal: signal ? AbortSignal.any([signal, stalled.signal]) : stalled.signal,
    onUnfinished: pay,
  });
  const giveUp = () => stalled.abort(LLM_STREAM_IDLE_ABORT_REASON);
  const openBlocks = new Set<number>();

  try {
    for await (const chunk of withLlmStreamIdleTimeout(stream, getLlmStreamIdleTimeoutMs(), giveUp)) {
      switch (chunk.type) {
        case 'token':
          answer.text += chunk.content;
          break;
        case 'final_text':
          // Taken only when nothing but blanks came before, or the text would stand there twice.
          if (answer.text.trim() === '') answer.text = chunk.content;
          break;
        case 'thinking_start':
          openBlocks.add(chunk.blockIndex);
          break;
        case 'thinking_delta':
        case 'thinking_final': {
          const { content, blockIndex } = chunk;
          if (content) tell({ type: 'reasoning', content, blockIndex });
          // Only the final chunk goes on to close the block.
          if (chunk.type === 'thinking_delta') break;
          openBlocks.delete(blockIndex);
          tell({ type: 'reasoning_complete', blockIndex });
          break;
        }
        case 'tool_call': {
          const { type: _type, ...call } = chunk;
          answer.calls.push(call);
          break;
        }
        case 'usage':
          pay(chunk);
          break;
        case 'stop':
          break;
      }
    }
  } finally {
    // Blocks that never got their final chunk are closed here, also after an error, so that the
    // listener is not left with an open one.
    for (const blockIndex of openBlocks) tell({ type: 'reasoning_complete', blockIndex });
  }
  return answer;
}

interface RecentCall {
  name: string;
  inputHash: string;
}

/** Why the calls lead nowhere, if they do. */
export function detectStuck(
  recent: readonly RecentCall[],
  { repeatedInputCount = 3, sameToolCount = 5 } = {},
): string | undefined {
  // Counts over the whole list, whether or not the calls follow on one another.
  const recurs = (times: number, keyOf: (call: RecentCall) => string) =>
    [...Map.groupBy(recent, keyOf).values()].some((calls) => calls.length >= times);
  if (recurs(repeatedInputCount, ({ name, inputHash }) => `${name}\n${inputHash}`))
    return 'repeated identical call';
  // Whatever the arguments: in the loop, five of the last eight calls are enough.
  if (recurs(sameToolCount, ({ name }) => name)) return 'same tool too often';
  const names = recent.slice(-6).map(({ name }) => name);
  // Six calls that go a, b, a, b, a, b with changing arguments can pass both tests above, as each
  // tool may have only three. Fewer than six calls never count as alternating.
  const alternates =
    names.length === 6 && names[0] !== names[1] && names.every((name, at) => name === names[at % 2]);
  return alternates ? 'oscillating between two tools' : undefined;
}
