export { datasetService, requireInWorkspace } from './datasetService.ts';
export { importPickedFiles } from './importPickedFiles.ts';
export { DATASET_LIMITS } from './limits.ts';
export { isOfPaper } from './datasetOfPaper.ts';
export { datasetSummary } from './profileText.ts';
export { getAdapter } from './outside/queryAdapters.ts';
export { extractColumnRefs } from './sql/columnRefs.ts';
export { assertReadOnlySql, assertSelectOnly } from './sql/gates.ts';
export { startDatasetUpkeep } from './startDatasetUpkeep.ts';
export { datasetTools } from './tools/index.ts';
export {
  addPostgresConnection,
  listDatabaseConnections,
  pickSqliteConnection,
  removeDatabaseConnection,
} from './outside/databaseConnections.ts';
export { sourcedClaimService } from './claims/sourcedClaimService.ts';
