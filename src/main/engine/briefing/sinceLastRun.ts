import { and, eq, gt, inArray, ne } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { lastRunThatRead } from '../checks/lastCompleteRun.ts';
import { unreadIn } from '../checks/unreadSources.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import type { RunRow } from '../runs.ts';

const SEEN_IN = 'What earlier runs have seen is in the stream ';
const SEEN_TOOLS = new Set(['filter_unseen', 'mark_seen']);

/** In a few words: a model's own cost five times as much as those that it reads. */
const WHEN_SILENT =
  'When nothing is new and the goal wants no report of that, your whole answer is `{ "silent": true }`.';

/**
 * What standing work in plain words has to catch up on. Its instructions say "the last 3 days", and after a week in
 * which the computer was off, or a source did not answer, a customer's mail would be older than that.
 */
export function sinceLastRun(run: RunRow): string | undefined {
  const { playbookId, triggerKind, startTime } = run;
  if (!playbookId || triggerKind !== 'schedule' || run.mode === 'rehearsal') return undefined;
  const last = lastRunThatRead(playbookId, startTime);
  if (!last) return undefined;
  const used = [...new Set(readStepEvents(last.id).flatMap(seenStreamOf))];
  // One that found nothing had nothing to compare, and knew the stream as this one shall.
  const streams = used.length > 0 ? used : streamsTold(last.briefingText ?? '');
  const lines = [
    `The last complete run began on ${inWords(last.startTime)}. Where the goal looks at what is new or recent, go back at least that far, also if it names a shorter time.`,
    ...readableAgain(last).map(
      ({ name, since }) => `${name} has not been read since ${inWords(since)}: go back that far there.`,
    ),
    ...connectedAfter(last).map(
      ({ name }) =>
        `${name} was connected after that, and no run has read it yet. Where it fits the goal, look there as a first run would.`,
    ),
    streams.length > 0 && `${SEEN_IN}${streams.join(', ')}.`,
    mayBeSilent(run) && WHEN_SILENT,
  ];
  return ['# Since the last run', ...lines].filter(Boolean).join('\n');
}

/** An answer that has to hold something says so also when it has found nothing. */
function mayBeSilent(run: RunRow): boolean {
  const { successCriteria, taskConfig } = readPreparedPlaybook(run);
  return !successCriteria?.length && !taskConfig?.silenceWhenUnchanged;
}

const inWords = (time: string): string =>
  new Date(time).toLocaleString('en-US', { dateStyle: 'full', timeStyle: 'short' });

/** What the last run has missed, but for what the owner is still signed out of: this one cannot read that either. */
export function readableAgain(last: RunRow): { name: string; since: string }[] {
  const unread = unreadIn(last);
  const { id: ofId, name: ofName, status } = connections;
  return getDb()
    .select({ id: ofId, name: ofName })
    .from(connections)
    .where(and(inArray(ofId, Object.keys(unread)), ne(status, 'needs_reauth')))
    .all()
    .map(({ id, name }) => ({ name, since: unread[id] ?? last.startTime }));
}

const connectedAfter = ({ startTime }: RunRow): { name: string }[] =>
  getDb()
    .select({ name: connections.name })
    .from(connections)
    .where(and(gt(connections.createdAt, startTime), eq(connections.status, 'connected')))
    .all();

/** A model that has read strangers' texts chose it, and the next run reads it as ours. */
const STREAM_NAME = /^[\w:.-]{1,60}$/;

function streamsTold(briefing: string): string[] {
  const line = briefing.split('\n').findLast((text) => text.startsWith(SEEN_IN));
  return line?.match(/"[\w:.-]{1,60}"/g) ?? [];
}

/** Under another name, all that was dealt with would be new again. */
function seenStreamOf(event: AgentEvent): string[] {
  if (event.type !== 'tool_call' || !SEEN_TOOLS.has(bareToolName(event.tool)) || !isRecord(event.input))
    return [];
  const stream = textOf(event.input.stream) ?? '';
  return STREAM_NAME.test(stream) ? [`"${stream}"`] : [];
}
