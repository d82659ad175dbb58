import type { QueryClient } from '@tanstack/react-query';
import { expect } from 'vitest';

/** Until it is known that there is no model, what the owner begins goes ahead. */
export const modelAccessKnown = (queryClient: QueryClient) =>
  expect.poll(() => queryClient.isFetching({ queryKey: [['auth']] })).toBe(0);
