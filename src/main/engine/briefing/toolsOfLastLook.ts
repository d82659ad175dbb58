import { hasFoundNothing } from '#main/feed/index.ts';
import { lastRunThatRead } from '../checks/lastCompleteRun.ts';
import { resultsOfWork } from '../checks/runShortfall.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import type { RunRow } from '../runs.ts';

/**
 * The tools with which standing work has last found nothing new; undefined when it has found something, or has been
 * told something else since. A job that looks every quarter of an hour would else be shown all tools 96 times a day.
 */
export function toolsOfLastLook(run: RunRow): string[] | undefined {
  const { playbookId, triggerKind, startTime } = run;
  if (!playbookId || triggerKind !== 'schedule' || run.mode === 'rehearsal') return undefined;
  const last = lastRunThatRead(playbookId, startTime);
  if (!last || !hasFoundNothing(last.id, '')) return undefined;
  const told = readPreparedPlaybook(run).instructions;
  if (readPreparedPlaybook(last).instructions !== told) return undefined;
  const used = new Set(resultsOfWork(readStepEvents(last.id)).map(({ tool }) => tool));
  // In an order of its own, so that the questions of all looks begin alike.
  return used.size > 0 ? [...used].toSorted() : undefined;
}
