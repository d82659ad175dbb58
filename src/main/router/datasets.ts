/*
 * Gives the client access to imported datasets and to the database connections of a workspace.
 * Listing, importing and adding connections are scoped by workspace, whereas promoting, dropping
 * and removing a connection go by the record's id alone. Apart from listAll, which joins two
 * lookups, the procedures only reshape their input and pass on what the service returns.
 */
import { z } from 'zod';
import {
  addPostgresConnection,
  datasetService,
  importDataFiles,
  importPickedFiles,
  listDatabaseConnections,
  pickSqliteConnection,
  removeDatabaseConnection,
} from '#main/datasets/index.ts';
import { inWorkspace, router, procedure } from './procedure.ts';

/**
 * Both promote and drop build on this, so neither passes a workspace to the service.
 */
const ofDataset = procedure.input(z.object({ datasetId: z.string() }));

/** The tables that agents and the owner have imported. */
export const datasetsRouter = router({
  /** Those that one run or chat sees. */
  list: inWorkspace
    .input(
      z.object({ runId: z.string().optional(), sessionId: z.string().optional(), limit: z.int().optional() }),
    )
    .query(({ input: { workspaceId, ...options } }) => datasetService.listForContext(workspaceId, options)),

  listAll: inWorkspace.query(({ input: { workspaceId } }) => {
    // Read once as a map keyed by dataset id, so the join below needs no lookup per dataset. A
    // dataset without an entry gets an explicit null for expiresAt, not undefined.
    const expiries = datasetService.listExpiries(workspaceId);
    return datasetService
      .listAllInWorkspace(workspaceId)
      .map((dataset) => ({ ...dataset, expiresAt: expiries.get(dataset.id) ?? null }));
  }),

  promote: ofDataset.mutation(({ input }) => datasetService.promote(input.datasetId)),

  drop: ofDataset.mutation(({ input }) => datasetService.dropDataset(input.datasetId)),

  pickAndImport: inWorkspace.mutation(({ input }) => importPickedFiles(input.workspaceId)),

  importFiles: inWorkspace
    .input(z.object({ paths: z.array(z.string().min(1)) }))
    .mutation(({ input }) => importDataFiles(input.workspaceId, input.paths)),

  /** The databases that the workspace may read. */
  listConnections: inWorkspace.query(({ input }) => listDatabaseConnections(input.workspaceId)),

  addPostgresConnection: inWorkspace
    .input(
      z.object({ name: z.string().trim().min(1, 'Name is required'), connectionString: z.string().trim() }),
    )
    .mutation(({ input }) => addPostgresConnection(input.workspaceId, input.name, input.connectionString)),

  pickSqliteConnection: inWorkspace.mutation(({ input }) => pickSqliteConnection(input.workspaceId)),

  removeConnection: procedure
    .input(z.object({ id: z.string() }))
    .mutation(({ input }) => removeDatabaseConnection(input.id)),
});
