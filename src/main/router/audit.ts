/*
 * Serves the activity log: its status, its retention in days, a check of its chain and the export
 * of a period into a folder. Both export procedures first demand an available log and then join
 * one queue shared by the whole module. An export reads from a database snapshot, writes its
 * folder and only then records itself in the log. The interactive variant asks for the folder
 * beforehand and tries to show the result afterwards.
 */
import { join } from 'node:path';
import { z } from 'zod';
import {
  auditTrail,
  type ExportManifest,
  getAuditRetentionDays,
  getAuditStatus,
  isAuditAvailable,
  MIN_AUDIT_RETENTION_DAYS,
  setAuditRetentionDays,
  verifyAuditChain,
  withDatabaseSnapshot,
  writeExportFolder,
} from '#main/db/index.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

const log = createLogger('audit-router');

const WorkspaceId = z.string().default(DEFAULT_WORKSPACE_ID);
/**
 * A call without any input works too: `prefault` puts {} in before parsing, so the default
 * workspace id is still filled in.
 */
const WorkspaceSchema = z.object({ workspaceId: WorkspaceId }).prefault({});

// The date becomes part of the export folder's name.
const TimeSchema = z
  .string()
  .regex(/^\d{4}-\d{2}-\d{2}/, 'A period begins and ends with a date like 2026-01-31');
/**
 * The date pattern is anchored at its start only, so a full timestamp such as 2026-01-31T08:00:00Z
 * passes as well and reaches the export uncut.
 */
const PeriodSchema = z.object({ workspaceId: WorkspaceId, from: TimeSchema, to: TimeSchema });
type Period = z.infer<typeof PeriodSchema>;

function requireAuditLog(message: string): void {
  if (!isAuditAvailable()) throw new ServiceError('PRECONDITION_FAILED', message);
}

const requireExportableLog = () => requireAuditLog('Audit log is not available — nothing to export.');

/**
 * The tail of the export queue. It never rejects, because runExport stores it with the failure
 * swallowed.
 */
let lastExport: Promise<unknown> = Promise.resolve();

/** One after the other: two exports of the same period write the same files. */
function runExport(period: Period, destDir: string): ReturnType<typeof exportPeriod> {
  const exported = lastExport.then(() => exportPeriod(period, destDir));
  // Only the queue forgets a failure; the caller holds `exported`, which still rejects. Without
  // this catch one failed export would make each later one fail unrun.
  lastExport = exported.catch(() => {});
  return exported;
}

async function exportPeriod(
  period: Period,
  destDir: string,
): Promise<{ path: string; manifest: ExportManifest }> {
  const { workspaceId, from, to } = period;
  // Times of day are cut off, so a period from 2026-01-01T08:00 to 2026-01-31T17:00 ends up in a
  // folder named …2026-01-01_2026-01-31, the same as for any other times on those dates.
  const path = join(destDir, `tavrin-audit-${from.slice(0, 10)}_${to.slice(0, 10)}`);
  const manifest = await withDatabaseSnapshot((sqlite) => writeExportFolder(sqlite, period, path));
  try {
    // Recorded after the snapshot has been read, so an export does not contain its own event. The
    // files are complete by now, which is why a failure here is logged and not thrown.
    auditTrail.auditStrict(workspaceId, {
      action: 'log.export',
      outcome: 'success',
      objectType: 'audit_log',
      objectId: workspaceId,
      objectName: 'Activity log export',
      trigger: 'manual',
      details: {
        rangeFrom: from,
        rangeTo: to,
        eventCount: manifest.counts.auditEvents,
        digest: manifest.digest,
      },
    });
  } catch (err) {
    log.error({ err, path }, 'Export succeeded but its log.export event could not be written');
  }
  return { path, manifest };
}

/** The activity log: its health, and evidence of a period for somebody outside. */
export const auditRouter = router({
  status: procedure.input(WorkspaceSchema).query(({ input }) => getAuditStatus(input.workspaceId)),

  getRetention: procedure
    .input(WorkspaceSchema)
    .query(({ input }) => ({ days: getAuditRetentionDays(input.workspaceId) })),
  setRetention: procedure
    .input(z.object({ workspaceId: WorkspaceId, days: z.int().min(MIN_AUDIT_RETENTION_DAYS).max(36_500) }))
    .mutation(({ input }) => setAuditRetentionDays(input.workspaceId, input.days)),

  verify: procedure.input(WorkspaceSchema).query(({ input }) => {
    requireAuditLog('Audit log is not available');
    return withDatabaseSnapshot((sqlite) => verifyAuditChain(sqlite, input.workspaceId));
  }),

  exportBundle: procedure
    .input(PeriodSchema.extend({ destDir: z.string().min(1) }))
    .mutation(({ input: { destDir, ...period } }) => {
      requireExportableLog();
      return runExport(period, destDir);
    }),

  exportBundleInteractive: procedure.input(PeriodSchema).mutation(async ({ input }) => {
    // Checked before the dialog opens, so that nobody chooses a folder for an export that cannot
    // happen.
    requireExportableLog();
    const folder = await desktop.pickFolder({ title: 'Where should the activity log be saved?' });
    if (folder === null) return { cancelled: true as const };
    const exported = await runExport(input, folder);
    // The export is already on disk; failing to show it must not turn a success into an error.
    try {
      await desktop.showItemInFolder(exported.path);
    } catch (err) {
      log.warn({ err, path: exported.path }, 'The exported activity log could not be shown in its folder');
    }
    return { cancelled: false as const, ...exported };
  }),
});
