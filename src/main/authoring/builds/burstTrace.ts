/*
 * Turns what the compile agent said and did into the forms that people see. emitTurnTrace sends
 * each turn live to the chat channel and returns the same events, which the burst collects;
 * persistCompileBurstChatMessage later uses them to decide whether a closing line is due. For the
 * owner's review, buildReactTurnsFromMessages rebuilds the turns from the message list and
 * truncateOutputForReview keeps the output small. Failures to write the line or to serialize an
 * output are caught here, so they do not end a build.
 */
import type { LlmMessage } from '#main/models/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';
import { chatChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { CompileStepAwaitingReviewPayload } from '#shared/schemas/compileEvents.ts';
import { cut, log } from './buildRun.ts';
import { appendChatMessage } from './plannerChat.ts';

const REASON_CAP = 200;
const PREVIEW_CAP = 2048;
/** The planner's turns number their reasoning from 0 on the same channel. */
const FIRST_BLOCK_INDEX = 1_000_000;

export type BurstOutcome =
  | 'accepted'
  | 'escalated'
  | 'rejected_max'
  | 'revision_stale'
  | 'cancelled'
  | 'stalled';
type ReactTurn = NonNullable<CompileStepAwaitingReviewPayload['reactTurns']>[number];

export function extractReasonLine(text: string | undefined): string | undefined {
  // The last REASON line wins. The pattern skips only spaces and tabs after the colon, so an empty
  // reason does not swallow the next line.
  const last = [...(text ?? '').matchAll(/REASON:[ \t]*(.+)/g)].at(-1);
  return last?.[1]?.trim().slice(0, REASON_CAP) || undefined;
}

const resultOf = (answer: LlmMessage | undefined, callId: string): string | undefined =>
  answer?.toolResults?.find(({ toolCallId }) => toolCallId === callId)?.result;

export function buildReactTurnsFromMessages(messages: readonly LlmMessage[]): ReactTurn[] {
  const turns: ReactTurn[] = [];
  let latestToolTurn: ReactTurn | undefined;
  // Relies on converse putting the tool results in the message right after the answer that asked
  // for them; hence the look at index + 1.
  for (const [at, { role, content, toolCalls = [] }] of messages.entries()) {
    if (role !== 'assistant') continue;
    const finalText = content.trim();
    if (toolCalls.length > 0) {
      latestToolTurn = {
        reasoning: extractReasonLine(content),
        toolCalls: toolCalls.map(({ id, name, input }) => ({
          name,
          args: input,
          result: resultOf(messages[at + 1], id) ?? '',
        })),
      };
      turns.push(latestToolTurn);
    } else if (finalText && latestToolTurn) latestToolTurn.finalText = finalText;
    else if (finalText) turns.push({ toolCalls: [], finalText });
  }
  return turns;
}

function parsedOrText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Mirrors one turn of the model into the planner's chat, and answers what it sent. */
export function emitTurnTrace(
  chatSessionId: string,
  turnIndex: number,
  said: LlmMessage,
  answer: LlmMessage | undefined,
): AgentEvent[] {
  const events: AgentEvent[] = [];
  const content = extractReasonLine(said.content);
  // The third turn of a burst, index 2, gets block 1000002, far from the planner's low numbers.
  const blockIndex = FIRST_BLOCK_INDEX + turnIndex;
  if (content)
    events.push({ type: 'reasoning', content, blockIndex }, { type: 'reasoning_complete', blockIndex });
  for (const { id, name: tool, input } of said.toolCalls ?? []) {
    events.push({ type: 'tool_call', tool, input, id });
    const result = resultOf(answer, id);
    if (result === undefined) continue;
    const output = parsedOrText(result);
    // A tool reports failure by an "error" key in its result, whatever the value. Text that is not
    // JSON, or a list without that key, counts as ok.
    const outcome = isRecord(output) && 'error' in output ? 'error' : 'ok';
    const durationMs = isRecord(output) && typeof output.latencyMs === 'number' ? output.latencyMs : 0;
    events.push({ type: 'tool_result', tool, output, id, outcome, durationMs });
  }
  for (const event of events) agentRuntime.emit(chatChannel(chatSessionId), event);
  return events;
}

function burstContent(stepName: string, outcome: BurstOutcome, summary = ''): string {
  const label = `"${readableName(stepName)}"`;
  return {
    accepted: summary.trim() ? `✓ Built and tested — ${summary.trim()}` : `✓ Built and tested ${label}.`,
    escalated: `Built ${label} — sent back to the planner to rework.`,
    rejected_max: `Couldn't get ${label} right after several tries — sent back to the planner to rework.`,
    revision_stale: summary || `Skipped ${label} (the plan changed while it was building).`,
    cancelled: `Build interrupted on ${label}.`,
    stalled: `Got stuck building ${label}.`,
  }[outcome];
}

export function persistCompileBurstChatMessage(burst: {
  chatSessionId: string;
  stepName: string;
  outcome: BurstOutcome;
  summary: string | undefined;
  model: string;
  traceEvents: readonly AgentEvent[];
}): void {
  // A step accepted as it stands has had no model turn and so no events; it leaves no line in the
  // chat.
  if (burst.traceEvents.length === 0) return;
  try {
    const content = burstContent(burst.stepName, burst.outcome, burst.summary);
    appendChatMessage(burst.chatSessionId, {
      role: 'assistant',
      content,
      model: burst.model,
      mode: 'action',
    });
  } catch (err) {
    log.warn({ err }, "could not write the burst's line into the chat (non-fatal)");
  }
}

export function truncateOutputForReview(value: unknown): unknown {
  try {
    // For undefined, JSON.stringify returns undefined and reading its length throws, as a cyclic
    // value does earlier. Both end in the catch, and the preview is left out.
    const json = JSON.stringify(value);
    if (json.length <= PREVIEW_CAP) return value;
    // Above the cap the value is replaced by an object holding cut JSON text and the full length,
    // so a reader must check for __truncated before using the fields.
    return { __truncated: true, __originalChars: json.length, preview: cut(json, PREVIEW_CAP) };
  } catch {
    return undefined;
  }
}
