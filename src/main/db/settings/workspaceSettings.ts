/*
 * Reads, writes and deletes the settings of a workspace, one row for each pair of workspace and
 * key. A write first reads the old value, which decides between insert and update and whether an
 * audit event follows.
 */
import { and, eq } from 'drizzle-orm';
import { auditTrail } from '../audit/events/auditTrail.ts';
import { getDb } from '../connection/current.ts';
import { workspaceSettings } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';
import { isGovernanceSetting, RETENTION_SETTINGS, settingValueForLog } from './governance.ts';

/**
 * Matches on both columns; with the key alone, an update or a delete would reach the rows of other
 * workspaces.
 */
const isSetting = (workspaceId: string, key: string) =>
  and(eq(workspaceSettings.workspaceId, workspaceId), eq(workspaceSettings.key, key));

export function getSetting(workspaceId: string, key: string): string | null {
  const row = getDb()
    .select({ value: workspaceSettings.value })
    .from(workspaceSettings)
    .where(isSetting(workspaceId, key))
    .get();
  // Null means that there is no row; a stored empty string comes back as it is.
  return row?.value ?? null;
}

/** The workspaces that have such a setting. */
export function workspacesWith(key: string): string[] {
  const { workspaceId } = workspaceSettings;
  return getDb()
    .select({ workspaceId })
    .from(workspaceSettings)
    .where(eq(workspaceSettings.key, key))
    .all()
    .map((row) => row.workspaceId);
}

/** Writes a setting of a workspace, and an audit event when that changes a governance setting. */
export function upsertSetting(workspaceId: string, key: string, value: string): void {
  // Must be read before the write, or the old value would be lost to the comparison and the event.
  const previous = getSetting(workspaceId, key);
  const updatedAt = timestamp();
  if (previous === null) {
    getDb().insert(workspaceSettings).values({ workspaceId, key, value, updatedAt }).run();
  } else {
    getDb().update(workspaceSettings).set({ value, updatedAt }).where(isSetting(workspaceId, key)).run();
  }
  // Writing 90 over 90 renews updatedAt but records nothing; 90 over 365 records both.
  if (previous !== value && isGovernanceSetting(key)) recordChange(workspaceId, key, previous, value);
}

/** It is never audited, whatever the setting. */
export function deleteSetting(workspaceId: string, key: string): void {
  getDb().delete(workspaceSettings).where(isSetting(workspaceId, key)).run();
}

function recordChange(workspaceId: string, key: string, from: string | null, to: string): void {
  // Both values pass through settingValueForLog with the key, so that the event holds what may be
  // logged and not the raw text.
  auditTrail.auditLenient(workspaceId, {
    action: RETENTION_SETTINGS.has(key) ? 'retention.change' : 'setting.change',
    outcome: 'success',
    objectType: 'setting',
    objectId: key,
    objectName: key,
    trigger: 'manual',
    details: { from: settingValueForLog(key, from), to: settingValueForLog(key, to) },
  });
}
