/*
 * Reads and stores how long a workspace keeps its audit events and how large the log may grow,
 * with defaults for unusable values.
 */
import { AUDIT_RETENTION_DAYS_KEY, AUDIT_SIZE_CAP_MB_KEY } from '../../settings/governance.ts';
import { getSetting, upsertSetting } from '../../settings/workspaceSettings.ts';

/** Whatever the owner sets, and however large the log is, younger events stay. */
export const MIN_AUDIT_RETENTION_DAYS = 90;

const DEFAULT_RETENTION_DAYS = 365;
const DEFAULT_SIZE_CAP_MB = 500;

/**
 * Zero, negative numbers, infinity and text such as "soon" all give null, so the caller's default
 * applies.
 */
function positiveSetting(workspaceId: string, key: string): number | null {
  const value = Number(getSetting(workspaceId, key));
  return Number.isFinite(value) && value > 0 ? value : null;
}

/**
 * The floor is applied on reading: a stored 30 counts as 90.
 */
export const getAuditRetentionDays = (workspaceId: string): number =>
  Math.max(
    positiveSetting(workspaceId, AUDIT_RETENTION_DAYS_KEY) ?? DEFAULT_RETENTION_DAYS,
    MIN_AUDIT_RETENTION_DAYS,
  );

export const setAuditRetentionDays = (workspaceId: string, days: number): void =>
  upsertSetting(workspaceId, AUDIT_RETENTION_DAYS_KEY, String(days));

export const getAuditSizeCapMb = (workspaceId: string): number =>
  positiveSetting(workspaceId, AUDIT_SIZE_CAP_MB_KEY) ?? DEFAULT_SIZE_CAP_MB;
