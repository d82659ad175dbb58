/** The owner's pause of a whole room, and what the room makes up for when it goes on. */
import { parseSchedule } from '#main/lib/index.ts';
import { setProgramPaused } from '../definitions/charter.ts';
import { readProgramCharterRow } from '../definitions/charterRow.ts';
import { resumeHeldJob } from './jobHolds.ts';
import { acceptedEntryOf, listJobRows, type JobRow } from './jobRows.ts';

/** What runs every day will look at all that is new by tomorrow. */
const SOON_MS = 25 * 3_600_000;

export function pauseRoom(workspaceId: string, programId: string, paused: boolean): { paused: boolean } {
  const since = readProgramCharterRow(workspaceId, programId)?.pausedAt;
  const answer = setProgramPaused(workspaceId, programId, paused);
  if (paused || !since) return answer;
  for (const job of listJobRows(workspaceId, programId)) {
    if (job.kind === 'operational' && hasMissedItsTurn(job, since)) void resumeHeldJob(job.id, since);
  }
  return answer;
}

function hasMissedItsTurn(job: JobRow, since: string): boolean {
  const { mode, schedule: cron, timezone } = acceptedEntryOf(job).cadence;
  const schedule = mode === 'manual' ? null : parseSchedule({ cron, timezone });
  const missed = schedule?.nextRun(new Date(since));
  const next = schedule?.nextRun();
  const now = Date.now();
  return Boolean(missed && missed.getTime() <= now && !(next && next.getTime() - now < SOON_MS));
}
