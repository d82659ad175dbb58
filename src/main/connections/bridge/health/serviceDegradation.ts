import { eq } from 'drizzle-orm';
import { connections, getDb, isDbAvailable, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from '../bridgeState.ts';
import { clearConnectionErrorMetadata } from '../connectionStatus.ts';
import { classifyConnectionError } from '../errors/classifyConnectionError.ts';
import { errorText, isTimeout } from '../errors/errorFacts.ts';
import { friendlyError } from '../errors/friendlyError.ts';
import { SERVICE_FAILURES_UNTIL_DEGRADED } from '../limits.ts';

const log = createLogger('mcp-service-health');

/** The service behind a server is away, as opposed to a call that it refused. */
const SERVICE_FAILURE =
  /econnrefused|econnreset|etimedout|enotfound|eai_again|socket hang up|fetch failed|service unavailable|bad gateway|gateway time-?out|(?:http|status|code)\W{1,3}50[0234]\b/i;

/** Of a failed call, or of a tool's own words. Tools wait for many things: their time-outs do not count. */
export const isServiceFailure = (failure: unknown): boolean =>
  (typeof failure !== 'string' && isTimeout(failure)) || SERVICE_FAILURE.test(errorText(failure));

/** Marks a connection as degraded after several failures in a row: its tools are withheld from agents. */
export function recordServiceFailure(state: BridgeState, connectionId: string, error: unknown): void {
  const failures = (state.serviceFailureCounts.get(connectionId) ?? 0) + 1;
  state.serviceFailureCounts.set(connectionId, failures);
  state.lastServiceProbe.set(connectionId, Date.now());
  if (failures < SERVICE_FAILURES_UNTIL_DEGRADED || state.serviceDegradedSince.has(connectionId)) return;
  state.serviceDegradedSince.set(connectionId, Date.now());
  log.warn({ err: error, connectionId, failures }, 'MCP service degraded — tools withheld');
  if (!isDbAvailable()) return;
  getDb()
    .update(connections)
    .set({
      lastErrorCode: classifyConnectionError(error),
      lastErrorMessage: friendlyError(error, 'callTool'),
      lastErrorAt: timestamp(),
    })
    .where(eq(connections.id, connectionId))
    .run();
}

export function recordServiceAnswer(state: BridgeState, connectionId: string): void {
  // What was withheld comes back after a probe, not after one lucky call.
  if (!state.serviceDegradedSince.has(connectionId)) state.serviceFailureCounts.delete(connectionId);
}

/** Whether the last call found no service behind the connection. It is asked again until it answers. */
export const isServiceAway = (state: BridgeState, connectionId: string): boolean =>
  state.serviceFailureCounts.has(connectionId);

export const isServiceDegraded = (state: BridgeState, connectionId: string): boolean =>
  state.serviceDegradedSince.has(connectionId);

/** Offers the connection's tools again. */
export function clearServiceDegradation(state: BridgeState, connectionId: string): void {
  const wasDegraded = state.serviceDegradedSince.delete(connectionId);
  state.serviceFailureCounts.delete(connectionId);
  state.lastServiceProbe.delete(connectionId);
  if (!wasDegraded) return;
  if (isDbAvailable()) {
    clearConnectionErrorMetadata(connectionId);
    getDb().update(connections).set({ status: 'connected' }).where(eq(connections.id, connectionId)).run();
  }
  log.info({ connectionId }, 'MCP service recovered — tools restored');
}
