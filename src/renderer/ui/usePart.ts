import { useQuery, type UseQueryResult } from '@tanstack/react-query';

/**
 * A part of a screen that loads once the screen is drawn, under a name of its own. Unlike `lazy`, which keeps what stands
 * in for it up for a while, it is there as soon as it has loaded.
 */
export const usePart = <Part>(
  name: string,
  load: () => Promise<Part>,
  isNeeded = true,
): UseQueryResult<Part> =>
  useQuery({ queryKey: ['part', name], queryFn: load, enabled: isNeeded, staleTime: Infinity });
