import { createLogger } from '#main/log/index.ts';
import { runHosts } from '../hosts.ts';
import type { RunRow } from '../runs.ts';
import { readStepEvents } from './stepRow.ts';

const log = createLogger('run-loop');

/**
 * Lets the run's host note what it has left undone. It comes before anybody hears of the run's end: what starts next
 * builds on the note.
 */
export function recordCardBlocker(run: RunRow): void {
  try {
    runHosts.ending(run, () => readStepEvents(run.id));
  } catch (err) {
    log.warn({ err, runId: run.id }, 'What blocks the card of a run could not be recorded');
  }
}
