import { AsyncLocalStorage } from 'node:async_hooks';

/** Whom a model call serves. Null says explicitly that there is none. */
export interface UsageAttribution {
  runId?: string | null;
  sessionId?: string | null;
  agentId?: string | null;
  roomId?: string | null;
}

/** Whom the work at hand serves. It stands below the models, because the event bus has to leave it. */
export const usageScope = new AsyncLocalStorage<UsageAttribution>();
