/*
 * Installs the solution packs one by one into a workspace in a temporary folder, then measures the
 * repair of installed packs on the database this leaves. The tools that the packs require come
 * from the built-in registry or from one small local server, which has to be written and entered
 * in its template before the first installation.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { findTemplate, mcpBridge } from '#main/connections/index.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import { closeDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { installSolutionPack, packPlaybooks, reconcileInstalledPacks } from '#main/packs/index.ts';
import { getPlaybook } from '#main/runtime/index.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { computed, measureBlocks, type Figure } from './measuring.ts';

const WORKSPACE = 'default';
const SERVER = 'tavrin-finance-apis';

async function installAll(): Promise<void> {
  for (const pack of SOLUTION_PACKS) {
    // One small server offers the tools of all.
    Object.assign(pack, { recommendedConnections: [SERVER], playbookSources: [] });
  }
  // The plan appears only some time after the installation, so it is looked for every 100 ms.
  // After 200 waits, 20 seconds for one pack, the error ends the bench.
  for (const { id: packId } of SOLUTION_PACKS) {
    await preloadMarkdownConversion();
    installSolutionPack(packId, WORKSPACE);
    const [first] = packPlaybooks(WORKSPACE, packId);
    for (let tries = 0; !getPlaybook(first!.id)?.planData; tries++) {
      if (tries === 200) throw new Error(`${packId} has not been compiled`);
      await wait(100);
    }
  }
}

/** Every pack installed and compiled in one workspace, and the next start. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    for (const tool of builtInTools({})) toolRegistry.register(tool);
    const tools = SOLUTION_PACKS.flatMap(({ playbooks }) => playbooks.flatMap((each) => each.requiredTools));
    // The built-in tools must be registered by now: the server offers only names that the registry
    // lacks, each once, however many playbooks require it.
    const program = writeSmallServer(folder, [...new Set(tools.filter((name) => !toolRegistry.get(name)))]);
    Object.assign(findTemplate(SERVER)!, { command: process.execPath, args: [program] });
    const [, block] = await measureBlocks('installing every pack', installAll, 200);
    const start = computed();
    reconcileInstalledPacks();
    return [block!, { name: 'repairs at the start', value: computed() - start, unit: 'ms', limit: 50 }];
  } finally {
    // The server's program and the database both lie in the folder, so both are let go before it
    // is deleted.
    await mcpBridge.disconnectAll();
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
