import { isRecord, textOf } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { foldEvent } from '../events/traceForSaving.ts';

/** Around the changed words of a long text, whose rest the model has written itself. */
const CONTEXT_CHARS = 40;
const SHORT_TEXT_CHARS = 160;

const OPENING = 'The owner changed this request and approved it as changed. It now says:';

/**
 * Notes that the owner has changed the call under way before approving it. From here on every reader of the trace
 * sees what was done, and no longer what the model had in mind.
 */
export function noteOwnerChanges(
  { emit, trace }: { emit: (event: AgentEvent) => void; trace: AgentEvent[] },
  shown: unknown,
  approved: unknown,
): void {
  // Calls are made one after the other.
  const call = trace.findLast((event) => event.type === 'tool_call');
  const changes = changesIn(shown, approved);
  if (!call || changes.length === 0) return;
  const event = { type: 'call_changed', id: call.id, input: approved, changes } as const;
  emit(event);
  foldEvent(trace, event);
}

const tellOwnerChanges = (changes: readonly string[]): string => [OPENING, ...changes].join('\n');

/** For whoever sums an answer up: what the owner answered, changed in its calls, and declined for good. */
export const decisionsIn = (trace: readonly AgentEvent[]): string[] =>
  trace.flatMap((event) => {
    if (event.type === 'tool_call' && event.changes)
      return `${bareToolName(event.tool)}: ${tellOwnerChanges(event.changes)}`;
    if (event.type !== 'tool_result') return [];
    if (bareToolName(event.tool) === 'ask_user') return answerTo(event, trace).map(inWords);
    return isDeclinedForGood(event, trace) ? tellDeclined(event) : [];
  });

/** What the owner declined, without a word of what an agent had written there. */
export const declinedIn = (trace: readonly AgentEvent[]): string[] => [
  ...new Set(
    trace.flatMap((event) =>
      event.type === 'tool_result' && isDeclinedForGood(event, trace) ? tellDeclined(event) : [],
    ),
  ),
];

const tellDeclined = ({ tool }: AgentEventOf<'tool_result'>): string =>
  `${bareToolName(tool)}: The owner declined this, and it was not done.`;

const isDeclinedForGood = (result: AgentEventOf<'tool_result'>, trace: readonly AgentEvent[]): boolean =>
  result.declined === true &&
  !trace
    .slice(trace.indexOf(result))
    .some((later) => later.type === 'tool_result' && later.tool === result.tool && later.outcome === 'ok');

export interface OwnersAnswer {
  question: string;
  answer: string;
}

/** What the owner was asked while the trace was written, as far as he has answered. */
export const answersIn = (trace: readonly AgentEvent[]): OwnersAnswer[] =>
  trace.flatMap((event) =>
    event.type === 'tool_result' && bareToolName(event.tool) === 'ask_user' ? answerTo(event, trace) : [],
  );

export const inWords = ({ question, answer }: OwnersAnswer): string =>
  `The assistant asked: ${oneLine(question)}\nThe owner answered: ${oneLine(answer)}`;

function answerTo({ id, output }: AgentEventOf<'tool_result'>, trace: readonly AgentEvent[]): OwnersAnswer[] {
  const call = trace.find((event) => event.type === 'tool_call' && event.id === id);
  const question = call?.type === 'tool_call' && isRecord(call.input) ? textOf(call.input.question) : '';
  const answer = isRecord(output) ? ownersAnswer(output) : '';
  return question && answer ? [{ question, answer }] : [];
}

/** What the owner has said himself to a question or in a form; undefined when it was nothing. */
export function ownersAnswer({
  answered,
  skipped,
  confirmed,
  answer,
  sentMeanwhile: _notHis,
  ...values
}: Record<string, unknown>): string | undefined {
  if (answered === false || skipped === true) return undefined;
  // With a reason it is Tavrin that says why there is no yes.
  if (typeof confirmed === 'boolean') return values.reason === undefined ? yesOrNo(confirmed) : undefined;
  if (answer !== undefined) return toText(answer);
  return Object.entries(values)
    .filter(([, value]) => value !== '')
    .map(([key, value]) => `${key}: ${toText(value)}`)
    .join('\n');
}

const yesOrNo = (isConfirmed: boolean): string => (isConfirmed ? 'Yes' : 'No');

const toText = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? '');

/** A call's result as the model reads it, after what the owner had changed in the call. */
export function withOwnerChanges(trace: readonly AgentEvent[], id: string, result: string): string {
  const call = trace.findLast((event) => event.type === 'tool_call' && event.id === id);
  return call?.type === 'tool_call' && call.changes
    ? `${tellOwnerChanges(call.changes)}\n\nResult: ${result}`
    : result;
}

/** One line for each field that differs, with what it holds now. */
function changesIn(before: unknown, after: unknown, path = ''): string[] {
  if (JSON.stringify(before) === JSON.stringify(after)) return [];
  const [from, to] = [before, after].map(fieldsOf);
  const isSameList = Array.isArray(before) && Array.isArray(after) && before.length === after.length;
  if (from && to && (isSameList || (isRecord(before) && isRecord(after)))) {
    return Object.keys({ ...from, ...to }).flatMap((key) =>
      changesIn(from[key], to[key], path ? `${path}.${key}` : key),
    );
  }
  const isText = typeof before === 'string' && typeof after === 'string';
  const now = isText ? aroundChange(before, after) : after;
  return [`${path}: ${now === undefined ? '(left out)' : JSON.stringify(now)}`];
}

const fieldsOf = (value: unknown): Record<string, unknown> | undefined =>
  typeof value === 'object' && value !== null ? { ...value } : undefined;

/** The part of a long text that is no longer as it was, with some words on both sides. */
function aroundChange(before: string, after: string): string {
  if (after.length <= SHORT_TEXT_CHARS) return after;
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let same = 0;
  while (same < most - start && before.at(-1 - same) === after.at(-1 - same)) same++;
  const from = after.lastIndexOf(' ', start - CONTEXT_CHARS) + 1;
  const end = after.indexOf(' ', after.length - same + CONTEXT_CHARS);
  const part = after.slice(from, end === -1 ? undefined : end);
  return `${from > 0 ? '…' : ''}${part}${end === -1 ? '' : '…'}`;
}
