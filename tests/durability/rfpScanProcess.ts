/*
 * Builds the main process without its window on a given database and lets the engine take up what
 * an earlier life left there. Services are provided first, then the database is opened, then
 * tools, runtime and engine start, and only then is the interrupted scan recovered. If the
 * database shows no scan yet, the project, keys and packs are set up and one is started. The
 * parent hears that it is ready after all this.
 */
import { provideConnections, startConnections } from '#main/connections/index.ts';
import { storeNamedCredential } from '#main/connections/vault/namedCredentials.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, openWorkspaceDatabase, projects, timestamp } from '#main/db/index.ts';
import { engineTools, startExecutionEngine, startOwnerGates } from '#main/engine/index.ts';
import { storeOfflineKeys } from '#main/models/index.ts';
import { installSolutionPack, waitForPackConnections } from '#main/packs/installPack.ts';
import { KEY_BYTES } from '#main/platform/keychain/index.ts';
import { provideRfp, recoverRfp } from '#main/programs/rfp/index.ts';
import { startRfpScan } from '#main/programs/rfp/scans/admission.ts';
import { landingPlaybooks } from '#main/programs/rfp/scans/scouts.ts';
import { AgentRuntime, startAgentRuntime } from '#main/runtime/index.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { FEDERAL_RFP_PACK, SLED_RFP_PACK } from '#shared/packs/definitions/rfpPacks.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import type { FromWorker } from './protocol.ts';

const WORKSPACE = 'default';
/** The application brings its connections back only then, when interrupted runs are at work again. */
const WINDOW_SHOWS_MS = 5000;

/** Starts in the application's order. Only its first life asks for a scan: the others have to find it. */
export async function start(dbPath: string): Promise<void> {
  // Areas that this process does not use get idle substitutes.
  provideIdleAreas();
  // The same in every life, which has to read the sources' keys.
  provide(keychain, testKeychain({ key: Buffer.alloc(KEY_BYTES) }));
  provideConnections();
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  // The keys come from the environment, where the parent has put those of its played models.
  storeOfflineKeys(process.env);
  startToolRegistry([...builtInTools({}), ...engineTools]);
  startAgentRuntime();
  startOwnerGates();
  provideRfp();
  startExecutionEngine({ createRuntime: () => new AgentRuntime() });
  await recoverRfp();
  // Set going before the scan is asked for, and not awaited, so recovered runs may be at work
  // before their connections are back.
  setTimeout(startConnections, WINDOW_SHOWS_MS);
  // The landing playbooks are kept with the workspace, so their absence marks the first life.
  if (landingPlaybooks(WORKSPACE).length === 0) await startFirstScan();
  // Sent last: once the parent hears it, the scan is stored, and a kill cannot leave the next life
  // without one.
  process.send?.({ kind: 'ready' } satisfies FromWorker);
}

async function startFirstScan(): Promise<void> {
  const now = timestamp();
  const project = { id: WORKSPACE, name: 'Mine', createdAt: now, updatedAt: now };
  // A project row that is already there stays as it is.
  getDb().insert(projects).values(project).onConflictDoNothing().run();
  // Both keyed sources get their key under the name of the server they share, before the packs are
  // installed.
  for (const source of ['govcon.api', 'highergov.api']) {
    storeNamedCredential(WORKSPACE, `mcp:${RFP_APIS_MCP_ID}:${source}`, 'apiKey', `key-of-${source}`);
  }
  for (const pack of [FEDERAL_RFP_PACK, SLED_RFP_PACK]) installSolutionPack(pack.id, WORKSPACE);
  // Waits for the connections of the federal pack alone; the other pack may still be connecting
  // when the scan starts.
  await waitForPackConnections(FEDERAL_RFP_PACK, WORKSPACE);
  await startRfpScan(WORKSPACE, { products: 'aluminium signs' });
}
