/*
 * Cuts old events off the beginning of one workspace's chain, in up to two passes. The first
 * removes what has outlived the retention window. If the log is then still over its size cap, the
 * second removes whatever is older than the minimum age, or notes in the log that nothing may go.
 * Both passes find the end of the old beginning by query, append a record of the purge, and only
 * then delete.
 */
import type { Database } from 'better-sqlite3';
import type { AuditActor, AuditEvent } from '../auditEvent.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { timestamp } from '../../timestamp.ts';
import { recordAuditEvent } from '../chain/recordAuditEvent.ts';
import { toHex } from '../chain/rowHash.ts';
import { withAuditTriggersDropped } from '../chain/triggers.ts';
import { auditDbSizeMb } from './auditDbSizeMb.ts';
import { getAuditRetentionDays, getAuditSizeCapMb, MIN_AUDIT_RETENTION_DAYS } from './retentionPolicy.ts';

const log = createLogger('audit-retention');

const DAY_MS = 86_400_000;

const RETENTION_ACTOR: AuditActor = {
  actorType: 'system',
  actorId: 'system:retention',
  actorDisplay: 'Retention policy',
};

interface Removal {
  purged: number;
  /** The last `seq` that was removed. */
  throughSeq: number | null;
}

export interface PurgeResult extends Removal {
  /** The log is larger than it may be, but too young to be cut. */
  floorHeldOverCap?: { capMb: number; actualMb: number };
}

const NOTHING: Removal = { purged: 0, throughSeq: null };

/** Removes what a workspace's retention policy no longer keeps, always from the beginning of its chain. */
export function purgeAuditEvents(
  sqlite: Database,
  workspaceId: string = DEFAULT_WORKSPACE_ID,
  now: number = Date.now(),
): PurgeResult {
  // The cutoff never lies before 1970. A very long window would otherwise give a time that no Date
  // can hold.
  const endOfOlderThan = (days: number) =>
    contiguousOldPrefixEnd(sqlite, workspaceId, timestamp(Math.max(0, now - days * DAY_MS)));

  const expired = endOfOlderThan(getAuditRetentionDays(workspaceId));
  const result =
    expired === null ? NOTHING : executePurge(sqlite, workspaceId, expired, 'retention window elapsed');

  const capMb = getAuditSizeCapMb(workspaceId);
  // Measured after the first pass, and without freed pages, so that a purge which has already made
  // enough room is not followed by a second one. An unknown size counts as no reason to cut.
  const actualMb = auditDbSizeMb(sqlite);
  if (actualMb === null || actualMb <= capMb) return result;

  // The second pass does not stop once the log fits: it takes the whole beginning that is older
  // than the floor.
  const target = endOfOlderThan(MIN_AUDIT_RETENTION_DAYS);
  if (target === null) {
    log.warn(
      { capMb, actualMb },
      'Audit log exceeds its size cap but every event is inside the retention floor — keeping them',
    );
    recordIntegrityNote(sqlite, workspaceId, capMb, actualMb);
    return { ...result, floorHeldOverCap: { capMb, actualMb } };
  }
  const more = executePurge(sqlite, workspaceId, target, `size cap ${capMb} MB exceeded`);
  // The second pass reaches further than the first when it removes something; otherwise the end of
  // the first one stands.
  return { purged: result.purged + more.purged, throughSeq: more.throughSeq ?? result.throughSeq };
}

/** The last event before the first that is not older than the cutoff; null when there is none. */
function contiguousOldPrefixEnd(sqlite: Database, workspaceId: string, cutoff: string): number | null {
  // For ages of 500, 400, 366, 364 and 400 days and a cutoff 365 days back, the first event to
  // keep is number 4, so the answer is 3. Without a young event the limit is the largest safe
  // integer, and the whole chain qualifies. An event exactly at the cutoff stays. Times are
  // compared as text, so the cutoff must have the format of `occurred_at`.
  return sqlite
    .prepare<[string, string, string], number | null>(
      `SELECT max(seq) FROM audit.audit_events WHERE workspace_id = ? AND seq < coalesce(
         (SELECT min(seq) FROM audit.audit_events WHERE workspace_id = ? AND occurred_at >= ?),
         ${Number.MAX_SAFE_INTEGER})`,
    )
    .pluck()
    .get(workspaceId, workspaceId, cutoff) as number | null;
}

function executePurge(sqlite: Database, workspaceId: string, throughSeq: number, reason: string): Removal {
  // Hash and time of the last event go into the purge record, and must be read while the row still
  // exists.
  const last = sqlite
    .prepare<[string, number], { hash: Uint8Array; rangeTo: string }>(
      'SELECT hash, occurred_at AS rangeTo FROM audit.audit_events WHERE workspace_id = ? AND seq = ?',
    )
    .get(workspaceId, throughSeq);
  if (!last) return NOTHING;
  const { purged, rangeFrom } = sqlite
    .prepare(
      // A bare column stands in the row that holds the minimum.
      `SELECT count(*) AS purged, min(seq), occurred_at AS rangeFrom
       FROM audit.audit_events WHERE workspace_id = ? AND seq <= ?`,
    )
    .get(workspaceId, throughSeq) as { purged: number; rangeFrom: string };

  // Before the removal, and kept even if that fails: the chain is never cut without a record of it.
  append(sqlite, workspaceId, {
    action: 'data.purge',
    outcome: 'success',
    objectName: 'Activity log retention purge',
    details: {
      truncatedThroughSeq: throughSeq,
      truncatedCount: purged,
      rangeFrom,
      rangeTo: last.rangeTo,
      lastHashBeforeTruncation: toHex(last.hash),
      reason,
    },
  });
  // The triggers guard the log against deletion, so they are lifted for this one statement and
  // nothing else.
  withAuditTriggersDropped(sqlite, () =>
    sqlite
      .prepare('DELETE FROM audit.audit_events WHERE workspace_id = ? AND seq <= ?')
      .run(workspaceId, throughSeq),
  );
  log.info({ workspaceId, purged, throughSeq, reason }, 'Audit retention purge');
  return { purged, throughSeq };
}

/**
 * A failure to write the note is only logged, so the caller still gets its result with the sizes.
 */
function recordIntegrityNote(sqlite: Database, workspaceId: string, capMb: number, actualMb: number): void {
  const floorDays = MIN_AUDIT_RETENTION_DAYS;
  try {
    append(sqlite, workspaceId, {
      action: 'data.integrity',
      outcome: 'failure',
      reason: `Audit log is ${actualMb} MB, over its ${capMb} MB cap, but every event is inside the ${floorDays}-day retention floor. Evidence kept; cap exceeded.`,
      objectName: 'Activity log',
      details: { capMb, actualMb, floorDays },
    });
  } catch (err) {
    log.warn({ err }, 'Could not record the cap-exceeded integrity note');
  }
}

function append(
  sqlite: Database,
  workspaceId: string,
  event: Pick<AuditEvent, 'action' | 'outcome' | 'reason' | 'objectName' | 'details'>,
): void {
  const input = {
    ...RETENTION_ACTOR,
    ...event,
    objectType: 'audit_log',
    objectId: workspaceId,
    trigger: 'schedule' as const,
  };
  // Takes the write lock at the start, so no other connection can write while the event is added.
  // The transaction ends here, which is why a purge record outlasts a failed deletion.
  sqlite.transaction(() => recordAuditEvent(sqlite, workspaceId, input)).immediate();
}
