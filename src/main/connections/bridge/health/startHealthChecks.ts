import { createLogger } from '#main/log/index.ts';
import { type BridgeState, stopHealthChecks } from '../bridgeState.ts';
import { pruneConnectionLogs } from '../callLog.ts';
import { HEALTH_PERIOD_MS } from '../limits.ts';
import { probeServiceAvailability } from './probeServiceAvailability.ts';
import { runOrphanRecovery } from './runOrphanRecovery.ts';

const log = createLogger('mcp-health');

/** Looks after the connections from time to time, until `stopHealthChecks()`. */
export function startHealthChecks(state: BridgeState): void {
  stopHealthChecks(state);
  const passes = [
    alone('Orphan recovery', () => runOrphanRecovery(state)),
    alone('Service probe', () => probeServiceAvailability(state)),
    alone('Call log clean-up', pruneConnectionLogs),
  ];
  state.healthTimer = setInterval(() => {
    for (const pass of passes) pass();
  }, HEALTH_PERIOD_MS).unref();
}

/** A pass that takes longer than the period is not joined by the next one, nor holds up the others. */
function alone(name: string, pass: () => Promise<void>): () => void {
  let isRunning = false;
  return () => {
    if (isRunning) return;
    isRunning = true;
    pass()
      .catch((err: unknown) => log.warn({ err }, `${name} failed (non-fatal)`))
      .finally(() => {
        isRunning = false;
      });
  };
}
