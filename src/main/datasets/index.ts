export { datasetService } from './datasetService.ts';
export { importDataFiles, importPickedFiles } from './importPickedFiles.ts';
export { isOfPaper } from './datasetOfPaper.ts';
export { datasetSummary } from './profileText.ts';
export { sourceOfFile } from './sourceOfFile.ts';
export { startDatasetUpkeep } from './startDatasetUpkeep.ts';
export { datasetTools } from './tools/index.ts';
export {
  addPostgresConnection,
  listDatabaseConnections,
  pickSqliteConnection,
  removeDatabaseConnection,
} from './outside/databaseConnections.ts';
export { sourcedClaimService } from './claims/sourcedClaimService.ts';
