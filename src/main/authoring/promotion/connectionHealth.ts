/*
 * Keeps the stale marks of steps in open authoring sessions in line with the health of the
 * connections they call. A single read pairs each such step with its connection. A flip narrows
 * that list to one connection, while reconciling takes all of it, and both then pass through the
 * same filter, which hands on only steps whose mark disagrees with the health. The backfill uses
 * the same read to write connection ids into snapshots that lack them.
 */
import { and, eq, inArray, ne, sql } from 'drizzle-orm';
import { parseConnectionId } from '#main/connections/index.ts';
import type { ConnectionHealthFlip } from '#main/contracts/authoringHealth.ts';
import { authoringSessions, authoringStepStates as steps, connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { recordIntegrationHealthChange } from '../steps/staleness.ts';
import { findStepRow, hasPassed, updateStepRow } from '../steps/stepRows.ts';

const log = createLogger('authoring-connection-health');

/** The steps of open sessions that call a connection, without their snapshots. */
function readConnectedSteps() {
  const { authoringSessionId, stepId, state, staleReason, physicalStepSnapshotJson: snapshot } = steps;
  // SQLite raises an error when it extracts from malformed JSON, so one bad snapshot would fail
  // the whole query. Here it gives null instead.
  const field = (name: string) =>
    sql<string | null>`CASE WHEN json_valid(${snapshot}) THEN ${snapshot} ->> ${name} END`;
  const stored = getDb().select({ id: connections.id, status: connections.status }).from(connections).all();
  const isConnected = new Map(stored.map(({ id, status }) => [id, status === 'connected']));
  return getDb()
    .select({
      authoringSessionId,
      stepId,
      state,
      staleReason,
      named: field('connectionId'),
      tool: field('toolName'),
    })
    .from(steps)
    .innerJoin(authoringSessions, eq(authoringSessions.id, authoringSessionId))
    .where(and(inArray(authoringSessions.state, [...OPEN_STATES]), ne(state, 'demoted')))
    .all()
    .flatMap((step) => {
      // An id in the snapshot wins, and the tool's name is parsed only when there is none. A step
      // with neither is dropped. An id that is no longer in the table still counts, as unhealthy.
      const connectionId = step.named ?? parseConnectionId(step.tool ?? '', isConnected.keys());
      return connectionId ? { ...step, connectionId, healthy: isConnected.get(connectionId) === true } : [];
    });
}

type ConnectedStep = ReturnType<typeof readConnectedSteps>[number];

/** Only where a mark changes: an outage that lasts writes nothing again. */
function applyHealth(found: readonly ConnectedStep[], warning: string): number {
  // A healthy step is due only if it is marked integration_health, an unhealthy one only if it has
  // no mark. A step that is stale for another reason is left alone either way.
  const due = found.filter(
    (step) => hasPassed(step) && step.staleReason === (step.healthy ? 'integration_health' : null),
  );
  // The change is recorded per session and connection, not per step: three due steps of one
  // session on the same connection make one call.
  const pairs = new Map(due.map((step) => [`${step.authoringSessionId} ${step.connectionId}`, step]));
  let total = 0;
  writeAndPublish((_tx, queue) => {
    for (const { authoringSessionId, connectionId, healthy } of pairs.values()) {
      // Caught per pair, so that one failing session does not keep the rest from being handled.
      try {
        total += recordIntegrationHealthChange(authoringSessionId, connectionId, healthy, queue).affected;
      } catch (err) {
        log.warn({ err, authoringSessionId, connectionId }, warning);
      }
    }
  });
  return total;
}

export async function notifyConnectionHealthFlip(flip: ConnectionHealthFlip): Promise<void> {
  try {
    const found = readConnectedSteps().filter(({ connectionId }) => connectionId === flip.connectionId);
    // The flip is spread last, so its fields replace those of the same name that were read from
    // the table.
    const flipped = found.map((step) => ({ ...step, ...flip }));
    const total = applyHealth(flipped, 'recordIntegrationHealthChange failed (non-fatal)');
    if (total > 0) log.info({ ...flip, total }, 'authoring-connection-health flagged stale steps');
  } catch (err) {
    log.warn({ err, ...flip }, 'notifyConnectionHealthFlip outer failure (non-fatal)');
  }
}

export function reconcileAllOpenSessions(): { reconciled: number } {
  const reconciled = applyHealth(
    readConnectedSteps(),
    'reconcile recordIntegrationHealthChange failed (non-fatal)',
  );
  if (reconciled > 0) log.info({ reconciled }, 'authoring-connection-health reconciled open sessions');
  return { reconciled };
}

/** Names the connection of the steps that have it only in their tool's name. */
export function backfillConnectionIds(): number {
  const unnamed = readConnectedSteps().filter(({ named }) => named === null);
  getDb().transaction((tx) => {
    for (const step of unnamed) {
      // The first read took only two fields of the snapshot. The whole one is needed here, or the
      // update would lose its other fields.
      const snapshot = findStepRow(tx, step.authoringSessionId, step.stepId)?.physicalStepSnapshotJson;
      if (!snapshot) continue;
      updateStepRow(tx, step, { physicalStepSnapshotJson: { ...snapshot, connectionId: step.connectionId } });
    }
  });
  return unnamed.length;
}
