/*
 * Cancels timers held in the bridge state and forgets their handles; without a timer, nothing
 * happens.
 */
import type { BridgeState } from '../bridgeState.ts';

export function clearTokenRefresh(state: BridgeState, connectionId: string): void {
  clearTimeout(state.refreshTimers.get(connectionId));
  state.refreshTimers.delete(connectionId);
}

export function stopHealthChecks(state: BridgeState): void {
  clearInterval(state.healthTimer ?? undefined);
  state.healthTimer = null;
}
