import { createLogger } from '#main/log/index.ts';
import { runWorkbench } from './evidence/runWorkbench.ts';
import { runStaging } from './records/runStaging.ts';

const log = createLogger('run-workbench');

const DAY_MS = 24 * 60 * 60_000;

function collect(): void {
  try {
    runWorkbench.gcSessionEvidence();
    runStaging.gcRunStaging();
  } catch (err) {
    log.warn({ err }, 'Old evidence and staged records could not be removed (non-fatal)');
  }
}

/** Thins out the evidence of chats and old staged records, now and once a day. Returns what stops it. */
export function startWorkbenchUpkeep(): () => void {
  collect();
  const timer = setInterval(collect, DAY_MS).unref();
  return () => clearInterval(timer);
}
