import type { LlmToolCall, LlmToolResult } from '#main/models/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { DEFAULT_MAX_TOOL_ITERATIONS } from '../limits.ts';
import { cleanAnswerText } from './answerText.ts';
import { callModel, type ModelAnswer } from './callModel.ts';
import type { OpenTurn } from './openTurn.ts';
import { joinMessages, prepareMessages } from './prepareModelCall.ts';
import { runHooks } from './runHooks.ts';
import { executeTool } from './tools/executeTool.ts';

/** How often the model is sent back for an answer that is cut off, missing or not accepted. */
const MAX_FOLLOW_UPS = 4;

const CONTINUE_NOTICE =
  '[System notice] Your answer reached its length limit. Go on exactly where it stopped, without repeating anything.';
const EMPTY_NOTICE =
  '[System notice] You ended without an answer. Answer now: say what you did, what you found and what is missing.';
const CAP_NOTICE =
  '[System notice] The limit of this work has been reached; no more tools can be used. Answer now with what you have, ' +
  'and say plainly what was not done.';
const BEGUN_NOTICE =
  '[System notice] The calls above are those that were held back. The owner was here, and their results say what came of each. Do what is left of the work, then give your whole final answer.';
const CALL_CUT_OFF =
  'This call was cut off at the length limit and was not made. Make it again with less text, in several calls.';

/**
 * Model calls and tool calls in turn, until the model has nothing more to do; `turn.segment` then holds its
 * answer. True when the work stopped at one of its caps instead.
 */
export async function converse(turn: OpenTurn): Promise<boolean> {
  const { task, signal } = turn;
  const maxRounds = task.maxToolIterations ?? DEFAULT_MAX_TOOL_ITERATIONS;
  const isOverBudget = () => task.maxCostUsd !== undefined && turn.costUsd >= task.maxCostUsd;
  const isRunOverBudget = () =>
    task.runBudget !== undefined && task.runBudget.spentUsd() >= task.runBudget.limitUsd;
  let rounds = 0;
  let followUps = 0;
  if (turn.iterations === 0) await beginWithCalls(turn);

  for (;;) {
    await prepareMessages(turn);
    signal.throwIfAborted();
    const answer = await callModel(turn, turn.tools);
    signal.throwIfAborted();
    await runHooks(turn, 'afterModelCall', (hooks) => hooks.afterModelCall?.(turn, answer));

    if (answer.toolCalls.length > 0) {
      if (isOverBudget()) return true;
      if (rounds === maxRounds || isRunOverBudget()) {
        await answerWithoutTools(turn);
        return true;
      }
      rounds++;
      if (await useTools(turn, answer)) return false;
      continue;
    }

    if (answer.text) turn.messages = [...turn.messages, { role: 'assistant', content: answer.text }];
    if (isOverBudget() || isRunOverBudget()) return answer.cutOff;
    if (followUps === MAX_FOLLOW_UPS || !(await needsMore(turn, answer))) return false;
    followUps++;
  }
}

/** What was held back for want of the owner reaches him as it was written, at once and at no cost. */
async function beginWithCalls(turn: OpenTurn): Promise<void> {
  const toolCalls = turn.task.callsToBegin ?? [];
  // Who says what should be different does not want to see it as it was. In a chat he has said it while it waited.
  if (toolCalls.length === 0 || (turn.task.type !== 'chat' && joinMessages(turn))) return;
  for (const { id, name: tool, input } of toolCalls) {
    turn.report({ type: 'tool_requested', tool, input, id });
  }
  await useTools(turn, { text: '', toolCalls, cutOff: false });
  turn.notify(BEGUN_NOTICE);
}

/** Whether the model must go on, although it thinks that it has answered. It has been told why. */
async function needsMore(turn: OpenTurn, answer: ModelAnswer): Promise<boolean> {
  if (answer.cutOff) {
    turn.notify(CONTINUE_NOTICE);
    return true;
  }
  const text = cleanAnswerText(turn.segment);
  if (!text) {
    turn.notify(EMPTY_NOTICE);
    return true;
  }
  let isSentBack = false;
  await runHooks(turn, 'beforeFinalAnswer', async (hooks) => {
    if (await hooks.beforeFinalAnswer?.(turn, text)) isSentBack = true;
  });
  if (isSentBack) turn.flushSegment();
  return isSentBack;
}

async function answerWithoutTools(turn: OpenTurn): Promise<void> {
  turn.flushSegment();
  turn.notify(CAP_NOTICE);
  await prepareMessages(turn);
  // Still offered, because vendors refuse a conversation with calls to tools that it does not name.
  await callModel(turn, turn.tools);
}

/** True when the calls have ended the turn: nothing is left to do or to say. */
async function useTools(turn: OpenTurn, { text, toolCalls, cutOff }: ModelAnswer): Promise<boolean> {
  const last = toolCalls.at(-1);
  const { endsTurn } = toolRegistry.get(last?.name ?? '') ?? {};
  // What the model has written beside a call that ends the turn is its answer.
  if (!endsTurn) turn.flushSegment();
  const toolResults: LlmToolResult[] = [];
  turn.hasDeclined = false;
  for (const call of toolCalls) {
    // Its arguments are incomplete, and may look as if there were none.
    const isIncomplete = cutOff && call === last;
    const result = isIncomplete ? refuseCutOffCall(turn, call.name, call.id) : await executeTool(turn, call);
    toolResults.push({ toolCallId: call.id, toolName: call.name, result });
  }
  turn.messages = [
    ...turn.messages,
    { role: 'assistant', content: text, toolCalls },
    { role: 'user', content: '', toolResults },
  ];
  const results = resultsOf(turn, toolCalls);
  // Of a failure the model has to hear.
  const haveSucceeded = results.every((result) => result?.outcome === 'ok');
  if (haveSucceeded && turn.isDone) return true;
  if (!endsTurn || !last) return false;
  const call = { input: last.input, output: results.at(-1)?.output };
  const words = haveSucceeded ? endsTurn(cleanAnswerText(turn.segment), call) : undefined;
  if (words === undefined) turn.flushSegment();
  else turn.segment = words;
  return words !== undefined;
}

function resultsOf({ trace }: OpenTurn, calls: readonly LlmToolCall[]) {
  const results = trace.filter((event) => event.type === 'tool_result');
  return calls.map((call) => results.findLast(({ id }) => id === call.id));
}

function refuseCutOffCall(turn: OpenTurn, tool: string, id: string): string {
  const output = { error: CALL_CUT_OFF };
  turn.report({ type: 'tool_call', tool, input: {}, id });
  turn.report({ type: 'tool_result', tool, output, durationMs: 0, outcome: 'error', id });
  return JSON.stringify(output);
}
