import { api } from '#renderer/shell/procedures/index.ts';

const POLL_MS = { changing: 2000, idle: 15_000 };

/** What is on Work. A hidden window asks nothing, and asks at once when it shows again. */
export const useInboxWork = (workspaceId: string, isChecking = false) =>
  api.inbox.work.useQuery(
    { workspaceId },
    {
      staleTime: 0,
      refetchOnWindowFocus: true,
      refetchInterval: ({ state: { data } }) =>
        isChecking || data?.running || data?.firstRun.phase === 'running' ? POLL_MS.changing : POLL_MS.idle,
    },
  );
