/*
 * Folds the held work whose cause is `missed` into one decision card at most, worded for a single
 * workflow or for several. Both buttons carry the time of the last entry as `until`, and the same
 * time makes up the card's key, so a later miss gets a card of its own. For a single workflow the
 * text also looks up the hook in the database to tell its next time.
 */
import { getDb, hooks } from '#main/db/index.ts';
import { hasCauseEnded, parseSchedule, type HeldWork } from '#main/lib/index.ts';
import { rankFor, type DecisionCard } from '#shared/feed/index.ts';
import { eq } from 'drizzle-orm';
import { nameOfWork } from './workNames.ts';

const MAX_NAMED = 5;

/**
 * No time zone is given, so times read in that of the computer, even where a hook's schedule names
 * another.
 */
const format = new Intl.DateTimeFormat('en-US', {
  weekday: 'long',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

/** One card for all that was due while Tavrin could not run, until it runs again or the owner lets it be. */
export function missedWorkCards(workspaceId: string, held: readonly HeldWork[], now: number): DecisionCard[] {
  const missed = held.filter((work) => work.cause === 'missed' && !hasCauseEnded(work));
  // The list is taken in the order given: it has to run from oldest to newest for `until` to cover
  // every entry.
  const [first, last] = [missed[0], missed.at(-1)];
  if (!first || !last) return [];
  const isOne = missed.length === 1;
  const until = last.since;
  const ageMs = Math.max(now - Date.parse(until), 0);
  const settle = (run: boolean) => ({ via: 'hooks.settleMissed', until, run }) as const;
  return [
    {
      id: `work_held:missed:${until}`,
      decisionKey: `missed:${until}`,
      kind: 'work_held',
      source: { type: 'workspace', id: workspaceId },
      lifecycle: 'blocked',
      title: isOne
        ? `${nameOfWork(workspaceId, first)} did not run when it was due`
        : `${missed.length} workflows did not run when they were due`,
      statusChip: 'Missed',
      meta: null,
      what: isOne ? oneMissed(first, now) : severalMissed(workspaceId, missed),
      agentName: null,
      agentAvatar: null,
      actions: [
        { id: 'run', label: isOne ? 'Run now' : 'Run them now', tone: 'primary', resolves: settle(true) },
        { id: 'skip', label: 'Skip this time', tone: 'ghost', resolves: settle(false) },
      ],
      priority: null,
      href: null,
      rank: rankFor({ blocking: true, ageMs }, now),
      ageMs,
      teammate: null,
    },
  ];
}

const timeOf = (at: string | Date) => format.format(new Date(at));

function oneMissed({ workId, since }: HeldWork, now: number): string {
  const hook = getDb().select({ config: hooks.config }).from(hooks).where(eq(hooks.id, workId)).get();
  // A hook that is gone, a schedule that does not parse or one with no further time leaves out the
  // second sentence.
  const next = hook && parseSchedule(hook.config)?.nextRun(new Date(now));
  const was = `It was due ${timeOf(since)}, while Tavrin was closed or the computer was asleep.`;
  return next ? `${was} Its next time is ${timeOf(next)}.` : was;
}

function severalMissed(workspaceId: string, missed: readonly HeldWork[]): string {
  const lines = missed
    .slice(0, MAX_NAMED)
    .map((work) => `${nameOfWork(workspaceId, work)}, due ${timeOf(work.since)}`);
  // With seven missed, five are named and the last line reads “and 2 more”.
  const others = missed.length - lines.length;
  return [
    'Tavrin was closed, or the computer was asleep:',
    ...lines,
    ...(others > 0 ? [`and ${others} more`] : []),
  ].join('\n');
}
