import { createLogger } from '#main/log/index.ts';
import { isOfPaper } from './datasetOfPaper.ts';
import { listReadOtherwise, updateDataset } from './datasetRecords.ts';
import { datasetService } from './datasetService.ts';
import { READING } from './importDataset.ts';
import { profileAnew } from './profileAnew.ts';
import { stopEngineJobs } from './runEngineJob.ts';
import { removeAbandonedDrafts } from './sidecarFiles.ts';

const log = createLogger('datasets');

const DAY_MS = 24 * 60 * 60_000;

async function collect(): Promise<void> {
  try {
    datasetService.gc();
    await removeAbandonedDrafts();
    await lookThroughOldTables();
  } catch (err) {
    log.warn({ err }, 'Expired datasets could not be removed (non-fatal)');
  }
}

/**
 * What an earlier way of reading made of a file stays as it is, since the owner may have added to it; agents are warned of
 * what they would add up wrongly. It counts as no change.
 */
export async function lookThroughOldTables(): Promise<void> {
  for (const dataset of listReadOtherwise(READING)) {
    if (isOfPaper(dataset)) continue;
    try {
      const fields = await profileAnew(dataset);
      const profileJson = { ...fields.profileJson, reading: READING };
      updateDataset(dataset.id, { ...fields, profileJson, updatedAt: dataset.updatedAt });
    } catch (err) {
      log.warn({ err, datasetId: dataset.id }, 'An old dataset could not be looked through (non-fatal)');
    }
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
