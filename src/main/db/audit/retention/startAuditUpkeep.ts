import { setImmediate } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import { getAuditConnection, isAuditAvailable } from '../auditDatabase.ts';
import { purgeAuditEvents } from './purgeAuditEvents.ts';

const log = createLogger('audit-retention');

const DAY_MS = 86_400_000;

/** Purges the chains of all workspaces now and then once a day; returns what ends that. */
export function startAuditUpkeep(): () => void {
  const purge = () =>
    void purgeAllWorkspaces().catch((err: unknown) =>
      log.error({ err }, 'The audit log could not be purged'),
    );
  purge();
  const timer = setInterval(purge, DAY_MS);
  timer.unref();
  return () => clearInterval(timer);
}

async function purgeAllWorkspaces(): Promise<void> {
  if (!isAuditAvailable()) return;
  // Also of workspaces that are deleted: their events stay for as long as all others.
  const workspaceIds = getAuditConnection()
    .prepare<[], string>('SELECT DISTINCT workspace_id FROM audit.audit_events')
    .pluck()
    .all();
  for (const workspaceId of workspaceIds) {
    await setImmediate();
    if (!isAuditAvailable()) return;
    try {
      purgeAuditEvents(getAuditConnection(), workspaceId);
    } catch (err) {
      log.error({ err, workspaceId }, 'Old events of the audit log could not be removed');
    }
  }
}
