import { useQuery, type UseQueryResult } from '@tanstack/react-query';
import type { ComponentType } from 'react';

/**
 * A part of a screen that loads once the screen is drawn, under a name of its own. Unlike `lazy`, which keeps what stands
 * in for it up for a while, it is there as soon as it has loaded.
 */
export const usePart = <Props>(
  name: string,
  load: () => Promise<ComponentType<Props>>,
  isNeeded = true,
): UseQueryResult<ComponentType<Props>> =>
  useQuery({ queryKey: ['part', name], queryFn: load, enabled: isNeeded, staleTime: Infinity });
