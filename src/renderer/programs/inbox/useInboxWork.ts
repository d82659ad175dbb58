import { api } from '#renderer/shell/procedures/index.ts';
import { READ_AHEAD_MS } from '#renderer/shell/screens.ts';

const POLL_MS = { changing: 2000, idle: 15_000 };

/** What is on Work. An inbox that is not read yet may be chosen at any moment. A hidden window asks nothing, and asks at once when it shows again. */
export const useInboxWork = (workspaceId: string, isChecking = false) =>
  api.inbox.work.useQuery(
    { workspaceId },
    {
      staleTime: READ_AHEAD_MS,
      refetchOnWindowFocus: 'always',
      refetchInterval: ({ state: { data } }) =>
        isChecking || data?.running || data?.firstRun.phase !== 'finished' ? POLL_MS.changing : POLL_MS.idle,
    },
  );
