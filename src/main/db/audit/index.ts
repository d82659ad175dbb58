export { isAuditAvailable, withDatabaseSnapshot } from './auditDatabase.ts';
export { getAuditStatus } from './auditStatus.ts';
export { verifyAuditChain, type ChainVerification } from './chain/verifyAuditChain.ts';
export {
  agentActor,
  invalidateActorCache,
  resolveActor,
  setUserProfileReader,
  signedInUserEmail,
} from './events/actor.ts';
export { snapshot } from './events/snapshot.ts';
export { writeExportFolder, type ExportManifest } from './export/writeExportFolder.ts';
export { startAuditUpkeep } from './retention/startAuditUpkeep.ts';
export * from './auditEvent.ts';
export { auditTrail } from './events/auditTrail.ts';
export {
  getAuditRetentionDays,
  MIN_AUDIT_RETENTION_DAYS,
  setAuditRetentionDays,
} from './retention/retentionPolicy.ts';
