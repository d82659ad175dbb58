import { timestamp } from '#main/db/index.ts';
import type { EngineContext } from '../EngineContext.ts';

/** The end of the queue. Runs that arrive in the same millisecond keep their order. */
export function nextQueuePlace({ registers, clock }: EngineContext): string {
  registers.lastQueuedAt = Math.max(clock.now(), registers.lastQueuedAt + 1);
  return timestamp(registers.lastQueuedAt);
}
