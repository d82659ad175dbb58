import { useCallback } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';

/** Has every list and count of runs read again. */
export function useRefreshRuns(): () => void {
  const utils = api.useUtils();
  return useCallback(() => {
    const { runs, jobs } = utils;
    for (const query of [runs.list, runs.listPending, runs.statusCounts, jobs.list]) void query.invalidate();
  }, [utils]);
}
