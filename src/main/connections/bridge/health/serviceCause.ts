import type { NewHold } from '#main/lib/index.ts';
import { mcpBridge } from '../theBridge.ts';

/** Why work waits that needs the service behind a connection; undefined while that answers. */
export const serviceCause = (causeId: string, name: string): NewHold | undefined =>
  mcpBridge.isServiceAway(causeId)
    ? { cause: 'service', causeId, reason: `${name} does not answer.` }
    : undefined;
