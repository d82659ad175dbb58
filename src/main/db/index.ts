export * from './audit/index.ts';
export { closeDb, DatabaseNotOpenError, getDb, getSqlite, isDbAvailable } from './connection/current.ts';
export {
  openDatabaseConnection,
  type DatabaseConnection,
  type QueryBuilder,
} from './connection/openDatabaseConnection.ts';
export { flushToDisk } from './connection/flushToDisk.ts';
export { perConnection } from './connection/perConnection.ts';
export { runWithScopedDatabase } from './connection/scopedDatabase.ts';
export { runEpisodicMigration, skipEpisodicMigration } from './dataMigrations/episodicMemories.ts';
export {
  DatabaseOpenError,
  DbNewerThanAppError,
  isOutsideTrouble,
  MigrationFailedError,
  PreMigrationBackupFailedError,
} from './errors.ts';
export { keepDailyBackups } from './backups/keepDailyBackups.ts';
export {
  markDataNoticeRead,
  raiseDataNotice,
  unreadDataNotices,
  withdrawDataNotice,
} from './integrity/dataNotices.ts';
export { runDeferredIntegrityCheck } from './integrity/runDeferredIntegrityCheck.ts';
export { isLongOpening } from './opening/isLongOpening.ts';
export { openWorkspaceDatabase } from './opening/openWorkspaceDatabase.ts';
export { rfpEmailSchemaHealth, type RfpEmailSchemaHealth } from './opening/rfpEmailSchema.ts';
export { markAllPageToursSeen } from './seeds/pageTours.ts';
export { ensureAgentBuilderAgent, ensurePlannerAgent } from './seeds/agents.ts';
export {
  deleteAppSetting,
  getAppSetting,
  insertAppSettingOnce,
  setAppSetting,
} from './settings/appSettings.ts';
export { isFromSafetyCopy, lastRestore } from './settings/lastRestore.ts';
export { deleteSetting, getSetting, upsertSetting, workspacesWith } from './settings/workspaceSettings.ts';
export * from './tables/index.ts';
export { timestamp } from './timestamp.ts';
export { unrecordedComplianceCount, unrecordedOperationalCount } from './unrecordedEvents.ts';
export { rowCount } from './rowCount.ts';
export {
  INSTALLED_PACKS_KEY,
  installedPackForPlaybook,
  readInstalledMap,
  writeInstalledMap,
} from './settings/installedPacks.ts';
export {
  getSetupRoute,
  hasSkippedSetup,
  isSetupStepResolved,
  markSetupStep,
} from './settings/firstRunSteps.ts';
