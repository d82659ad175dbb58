/*
 * Tries again the connections whose row says error or needs_reauth and which have neither a client
 * nor an attempt under way. A pass lists their ids, reads each row again when its turn comes, and
 * then marks it as needing a sign-in, leaves it for a later pass or awaits a connect. Failure
 * counts and attempt times in the bridge state carry the backoff from one pass to the next.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getIntegrationId } from '../../catalog/integrationCatalog.ts';
import type { BridgeState } from '../bridgeState.ts';
import { connect } from '../connect.ts';
import { markNeedsReauth } from '../connectionStatus.ts';
import { failureLevel } from '../errors/classifyConnectionError.ts';
import { NeedsOwnerError, needsReauth } from '../errors/errorFacts.ts';
import { ConnectCancelledError } from '../lifetime.ts';
import { ORPHAN_BACKOFF_LIMIT_MS, ORPHAN_BACKOFF_MS } from '../limits.ts';
import { builtinSignInMissing } from '../signIn/builtinSignIn.ts';
import { DesktopOAuthProvider } from '../signIn/DesktopOAuthProvider.ts';
import { mayStartByItself } from './restoreConnections.ts';

const log = createLogger('mcp-orphans');

/** In place of a count. Anything else is tried again for as long as it takes. */
const WAITS_FOR_OWNER = Infinity;

type Orphan = Pick<typeof connections.$inferSelect, 'id' | 'status' | 'config'>;

/** Connects again what failed and nobody connected since, one after another. */
export async function runOrphanRecovery(state: BridgeState): Promise<void> {
  const { signal } = state.running;
  for (const { id } of findOrphans(state)) {
    if (signal.aborted) return;
    // The owner may have removed or changed it while others were tried.
    const [orphan] = findOrphans(state, id);
    if (!orphan) continue;
    if (needsFirstSignIn(orphan)) {
      markNeedsReauth(orphan.id);
      log.info({ connectionId: orphan.id }, 'Orphan needs sign-in — marked needs_reauth instead of retrying');
    } else if (isDue(state, orphan)) {
      await recover(state, orphan);
    }
  }
}

function findOrphans(state: BridgeState, connectionId?: string): Orphan[] {
  const { id, status, config, revoked, approvedCommandHash } = connections;
  // `and()` leaves out an undefined condition, so without an id the query finds all failed rows.
  const isChosen = connectionId === undefined ? undefined : eq(id, connectionId);
  return getDb()
    .select({ id, status, config, revoked, approvedCommandHash })
    .from(connections)
    .where(and(inArray(status, ['error', 'needs_reauth']), isChosen))
    .all()
    .filter(
      (row) =>
        !row.revoked &&
        mayStartByItself(row) &&
        !state.clients.has(row.id) &&
        !state.connectingIds.has(row.id),
    );
}

function needsFirstSignIn({ id, status, config }: Orphan): boolean {
  const integrationId = getIntegrationId(config);
  if (status !== 'error' || config.transport !== 'builtin' || !integrationId) return false;
  return builtinSignInMissing(id, integrationId);
}

function isDue(state: BridgeState, { id, status }: Orphan): boolean {
  const failures = state.failureCounts.get(id) ?? 0;
  // This has to come before the backoff: 2 ** Infinity would be cut down to the ten-minute limit
  // and the connection tried again.
  if (failures === WAITS_FOR_OWNER) return false;
  const lastAttempt = state.lastReconnectAttempt.get(id);
  // Without failures the wait is 30 seconds, after three it is 240, and after five the computed
  // 960 are cut to 600.
  const wait = Math.min(ORPHAN_BACKOFF_MS * 2 ** failures, ORPHAN_BACKOFF_LIMIT_MS);
  if (lastAttempt !== undefined && Date.now() - lastAttempt < wait) return false;
  // A connection that needs a sign-in is worth an attempt only while a refresh token can stand in
  // for the owner.
  return status !== 'needs_reauth' || DesktopOAuthProvider.hasRefreshToken(id);
}

async function recover(state: BridgeState, { id, config }: Orphan): Promise<void> {
  // Set before the attempt, so that the wait runs from its start and also applies when it fails or
  // is cancelled.
  state.lastReconnectAttempt.set(id, Date.now());
  try {
    await connect(state, id, config, { interactive: false, allowClientInfoResetRetry: true });
    log.info({ connectionId: id }, 'Orphan connection recovered');
  } catch (error) {
    // A cancelled attempt says nothing about the server, so it does not lengthen the backoff.
    if (error instanceof ConnectCancelledError) return;
    if (needsReauth(error) || error instanceof NeedsOwnerError) {
      state.failureCounts.set(id, WAITS_FOR_OWNER);
      log.warn({ connectionId: id }, 'Orphan recovery stopped — needs user re-authorization');
      return;
    }
    // The token refresh raises the same count, so its failures lengthen the wait here too.
    const failures = (state.failureCounts.get(id) ?? 0) + 1;
    state.failureCounts.set(id, failures);
    log[failureLevel(error)]({ err: error, connectionId: id, failures }, 'Orphan recovery failed');
  }
}
