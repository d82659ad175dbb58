/*
 * Turns the states of runs, checks, probes and tool calls into the short texts and tones that the
 * activity views show. The functions are pure apart from the time formatting they call, and keep
 * no state, so the same input gives the same choice of sentence. Most of them test their cases in
 * order of priority and end in a fallback, which makes the order of the tests part of the meaning.
 */
import type { ActivityState, ToolCallEntry } from '#renderer/chat/model/activity/activityState.ts';
import { getToolNarration } from '#renderer/chat/model/narration/getToolNarration.ts';
import { wordsOf } from '#renderer/chat/model/narration/toolWords.ts';
import type { StatusVariant } from '#renderer/ui/StatusPill.tsx';
import { timeOrDate } from '#renderer/ui/dateAndTime.ts';
import { readableName } from '#shared/readableName.ts';
import type { RoomBackgroundCheck, RoomBackgroundProbe } from '#shared/rooms/index.ts';
import { WAITING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';

export const WAITS_FOR_OWNER = 'Waiting for your answer or approval in chat before continuing.';
export const STARTING = 'Starting the background check; waiting for its first recorded action.';

/** A report's markdown on the line or two that a list has for it. */
export const inOneLine = (markdown: string): string =>
  markdown
    .replace(/\n\s*(?:[-*]|\d+\.)\s+/g, ' · ')
    .replace(/\[([^\]\n]*)\]\([^)\s]*\)/g, '$1')
    .replace(/\*\*|__|`|^#+ /gm, '');

/**
 * Looking up an arbitrary string may find nothing, so the type makes every reader deal with
 * undefined.
 */
type ByName<Value> = Record<string, Value | undefined>;

const TRIGGERS: ByName<string> = {
  manual: 'Started by you',
  room_message: 'Your request',
  schedule: 'Scheduled',
  activation: 'First run',
  room_background: 'Background check',
};

/**
 * Null counts as the owner's own request. A kind outside the table is still shown, in the words
 * `readableName` makes of it.
 */
export const triggerLabel = (kind: string | null): string =>
  kind ? (TRIGGERS[kind] ?? readableName(kind)) : 'Your request';

/**
 * The first matching row wins, and parts of words count. "Completed with issues" is therefore a
 * warning, although "complete" would match the success row further down.
 */
const VARIANTS = [
  [/with issues|needs you|paused|interrupted/, 'warning'],
  [/fail|error|stopp|cancel|blocked/, 'destructive'],
  [/run|working|progress|queued|starting|waiting|pending/, 'running'],
  [/complete|done|finished|succeeded|ready/, 'success'],
] as const;

/** The tone of a label, the same wherever a room shows it. */
export const activityStatusVariant = (label: string): StatusVariant =>
  VARIANTS.find(([words]) => words.test(label.toLowerCase()))?.[1] ?? 'neutral';

export function scheduledSentence(
  nextCheckAt: string | null,
  latest: Pick<RoomBackgroundCheck, 'status' | 'summary'> | undefined,
  probe: RoomBackgroundProbe | null,
  latestAt: string | undefined,
): string {
  // Stays null without a next check, which selects the wording without a time in both places that
  // use it.
  const time = nextCheckAt && timeOrDate(nextCheckAt);
  // Drops one closing full stop or exclamation mark so that the text can run on: "Two receipts
  // filed." becomes "Two receipts filed; next check at" and the time.
  const withSchedule = (text: string) =>
    `${text.replace(/[.!]$/, '')}; ${time ? `next check at ${time}` : 'waiting for the next scheduled check'}.`;
  // A quiet probe speaks only when it is newer than the latest check; otherwise it would hide that
  // check's result. A probe at 10:00 beats a check that ended at 09:30, while equal times favour
  // the check. The times are compared as text, so both must come in the same sortable format.
  if (probe?.status === 'no_change' && (!latestAt || probe.checkedAt > latestAt))
    return withSchedule(probe.detail ?? 'No new unread messages');
  // The summary is quoted for a completed check alone; any other status gets the fixed sentence.
  if (latest)
    return withSchedule(
      latest.status === 'completed' ? latest.summary : 'The previous check stopped before completion',
    );
  return time
    ? `The first background check is scheduled for ${time}.`
    : 'Waiting for the first background check to start.';
}

/**
 * The detail of a source error is appended as it stands, with whatever punctuation it brings. A
 * status that none of the three tests names falls through to the last sentence.
 */
export function latestProbeSentence({ status, detail }: RoomBackgroundProbe): string {
  if (status === 'no_change') return detail ?? 'No new unread messages; no agent run or model cost.';
  if (status === 'source_error') return `Could not read the inbox${detail ? `: ${detail}` : '.'}`;
  if (status === 'new_work_waiting') return detail ?? 'New unread mail is waiting for a later check.';
  return 'New unread messages found; agent check started.';
}

/** As they were made: those before a plan, then those of each of its steps. */
export const orderedCalls = (trace: Pick<ActivityState, 'toolCalls' | 'plan'> | undefined): ToolCallEntry[] =>
  trace ? [...trace.toolCalls, ...(trace.plan ?? []).flatMap(({ toolCalls }) => toolCalls)] : [];

/**
 * Undefined is allowed in the type so that a status not yet loaded can be looked up. It is no
 * member, so the answer is then false.
 */
const STOPPED = new Set<RunStatus | undefined>([
  'failed',
  'completed_with_errors',
  'cancelled',
  'interrupted',
  'paused',
]);

/**
 * The run's status comes first: a finished, stopped or waiting run is told as such even when the
 * stream is cut off. The calls matter only for a run in none of these states whose stream is up.
 */
export function liveSentence(
  status: RunStatus | undefined,
  isCutOff: boolean,
  calls: readonly ToolCallEntry[],
): string {
  if (status === 'completed') return 'The check has finished; refreshing its results.';
  if (STOPPED.has(status)) return 'The check stopped; refreshing its outcome.';
  if (status && WAITING_RUN_STATUSES.has(status)) return WAITS_FOR_OWNER;
  if (isCutOff) return 'Reconnecting to the check; live activity is temporarily unavailable.';
  // An open call is preferred to a later one that has ended: of the states running, done it picks
  // the running one. With none open, the last call speaks, so an error is told only when nothing
  // else is under way.
  const call =
    calls.findLast((one) => one.status === 'running' || one.status === 'requested') ?? calls.at(-1);
  if (!call) return STARTING;
  if (call.status === 'error') return 'An action could not finish; checking whether the review can continue.';
  const words = wordsOf(call.tool);
  // The narration is asked for only if the tool has words, so `words` is certain to be set
  // wherever `told` is.
  const told = words && getToolNarration(call.tool, call.input, undefined, call.status);
  if (!told)
    return call.status === 'done'
      ? 'The last action finished; deciding what to do next.'
      : 'An action is in progress; see View activity for details.';
  if (call.status === 'requested') return `Preparing the next action: ${words.label.toLowerCase()}.`;
  // Leaves out an empty verb or target, so no stray space comes before the full stop.
  return `${[told.verb, told.target].filter(Boolean).join(' ')}.`;
}
