import { createLogger } from '#main/log/index.ts';
import { datasetService } from './datasetService.ts';
import { stopEngineJobs } from './runEngineJob.ts';
import { removeAbandonedDrafts } from './sidecarFiles.ts';

const log = createLogger('datasets');

const DAY_MS = 24 * 60 * 60_000;

async function collect(): Promise<void> {
  try {
    datasetService.gc();
    await removeAbandonedDrafts();
  } catch (err) {
    log.warn({ err }, 'Expired datasets could not be removed (non-fatal)');
  }
}

/** Removes expired datasets, now and once a day. What it returns stops that, and every query still running. */
export function startDatasetUpkeep(): () => void {
  void collect();
  const timer = setInterval(() => void collect(), DAY_MS).unref();
  return () => {
    clearInterval(timer);
    stopEngineJobs();
  };
}
