import { headlineOf, isBriefing } from '#renderer/runs/operations/Briefing.tsx';
import type { ListedRun } from '#renderer/runs/jobs/runAttention.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { hasHeldBack } from '#shared/schemas/runStatus.ts';
import type { FeedCard } from './needsRows.ts';

interface ResultRow {
  key: string;
  title: string;
  href: string;
  isBriefing: boolean;
  /** Made so lately that the owner may not have seen it. */
  fresh: boolean;
  meta: string;
  /** What its run did not do. */
  lack?: string;
}

const HOUR_MS = 3_600_000;
const WEEK_MS = 7 * 24 * HOUR_MS;

/** The time of today, the weekday of this week, else the date. */
function shortDate(time: number, now: number): string {
  const date = new Date(time);
  if (date.toDateString() === new Date(now).toDateString())
    return date.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' });
  return now - time < WEEK_MS
    ? date.toLocaleDateString('en-US', { weekday: 'short' })
    : date.toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
}

/** What the agents have made, the newest first: documents, and runs that have something to tell. */
export function resultRows(cards: readonly FeedCard[], runs: readonly ListedRun[], now: number): ResultRow[] {
  const documents = cards
    .filter(({ type }) => type === 'artifact')
    .map(({ id, headline, href, timestamp }) => ({
      key: id,
      title: headline,
      href: href ?? '/artifacts',
      isBriefing: false,
      time: Date.parse(timestamp),
    }));
  // What the owner is told in a room's conversation is read there. What came of it is a document or a card.
  const reports = runs.filter((run) => isBriefing(run) && run.triggerKind !== 'room_message');
  const briefings = reports.map((run) => ({
    key: run.id,
    title: headlineOf(run),
    href: runNotificationUrl(run),
    isBriefing: true,
    time: Date.parse(run.endTime ?? run.startTime),
    ...(run.status === 'completed_with_errors' && { lack: hasHeldBack(run) ? 'Held back' : 'With errors' }),
  }));
  return [...documents, ...briefings]
    .toSorted((one, other) => other.time - one.time)
    .map(({ time, ...row }) => ({ ...row, fresh: now - time < HOUR_MS, meta: shortDate(time, now) }));
}
