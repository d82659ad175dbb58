/*
 * Lists the seeds and runs them for the default workspace on every call. `seed` wraps each
 * function as a task that names its table, and `runStoreTasks` gets the lists with the connection.
 * Repeated runs are harmless only because each seed checks for itself what is there, and a new one
 * has to do the same.
 */
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { DatabaseConnection, QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { runStoreTasks, type StoreTask } from '../opening/runStoreTasks.ts';
import { seedAgentBuilderAgent, seedDefaultStarterAgents, seedPlannerAgent } from './agents.ts';
import { seedFreightOpsGuideline, seedWorkspaceCharter } from './guidelines.ts';
import { seedHomeDemo } from './homeDemo.ts';
import { grandfatherPageTours } from './pageTours.ts';
import { seedProductMap } from './productMap.ts';

/**
 * Passes just two arguments, so `seedProductMap` keeps its default hashes, and
 * `grandfatherPageTours`, which takes none, ignores them.
 */
const seed = (
  name: string,
  table: string,
  run: (db: QueryBuilder, workspaceId: string) => void,
): StoreTask => ({ name, tables: [table], run: ({ db }) => run(db, DEFAULT_WORKSPACE_ID) });

const seeds = [
  seed('seedPlannerAgent', 'agents', seedPlannerAgent),
  seed('seedAgentBuilderAgent', 'agents', seedAgentBuilderAgent),
  seed('seedDefaultStarterAgents', 'agents', seedDefaultStarterAgents),
  seed('seedProductMap', 'knowledge_docs', seedProductMap),
  seed('seedWorkspaceCharter', 'knowledge_docs', seedWorkspaceCharter),
  seed('grandfatherPageTours', 'app_settings', grandfatherPageTours),
];

const demoSeeds = [
  // The company of the demonstration is in this trade; other owners are not.
  seed('seedFreightOpsGuideline', 'knowledge_docs', seedFreightOpsGuideline),
  seed('seedHomeDemo', 'projects', seedHomeDemo),
];

/** Puts in place what every installation has. What is there already stays as it is. */
export function runSeeds(connection: DatabaseConnection): void {
  runStoreTasks(seeds, connection);
  // Read at each call, and only the exact value '1' counts.
  if (process.env.TAVRIN_HOME_DEMO === '1') runStoreTasks(demoSeeds, connection);
}
