import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createBridgeState } from '#main/connections/bridge/bridgeState.ts';
import { MCPBridge } from '#main/connections/bridge/MCPBridge.ts';
import { toolKnowledge } from '#main/connections/tools/toolKnowledge.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { closeDb, connections, getDb, openWorkspaceDatabase, timestamp } from '#main/db/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import type { Figure } from './measuring.ts';

const CONNECTIONS = 20;
const { resolve } = createRequire(import.meta.url);

/** How soon the local servers of twenty connections are up again, and how long they hold everything else up. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  // Each entry undoes one replacement; the `finally` block calls them all, so that later
  // benchmarks in the same process get the former services back.
  const takeBack = [
    provide(keychain, testKeychain()),
    standIn(ownerQuestions, { confirm: async () => true }),
  ];
  openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
  addConnections(folder);
  const bridge = new MCPBridge(createBridgeState([toolKnowledge]));
  try {
    // The first time the owner is asked, and all tools are new.
    await bridge.restoreConnections();
    // The servers must be down again, or the timed restore would find them running and have
    // nothing to start.
    await bridge.disconnectAll();

    const watch = watchLoop();
    const start = performance.now();
    await bridge.restoreConnections();
    const took = performance.now() - start;
    const longest = watch.stop();
    // Counts the connections of one activation mode, the one in which all twenty are expected.
    // Fewer would make the time look better than it is.
    const count = bridge.getConnectionIdsByActivationMode().whenRelevantIds.length;
    if (count !== CONNECTIONS) throw new Error(`Only ${count} connections are up`);
    return [
      { name: '20 connections up after a start', value: took, unit: 'ms', limit: 15_000 },
      {
        name: 'longest turn of the main loop meanwhile, by its own work',
        value: longest,
        unit: 'ms',
        limit: 50,
      },
    ];
  } finally {
    // The servers go first, since they work with files in the folder and the bridge may still need
    // the database. The folder can go once both are closed.
    await bridge.disconnectAll();
    closeDb();
    for (const undo of takeBack) undo();
    rmSync(folder, { recursive: true, force: true });
  }
}

function addConnections(folder: string): void {
  const servers = [['everything'], ['filesystem', folder], ['memory']] as const;
  for (let i = 0; i < CONNECTIONS; i++) {
    // The three servers take turns: `everything` and `filesystem` get seven connections each,
    // `memory` six.
    const [name, ...args] = servers[i % servers.length] ?? servers[0];
    // The installed script is run directly with the current Node executable, so no package runner
    // or download adds to the time.
    const program = resolve(`@modelcontextprotocol/server-${name}/dist/index.js`);
    const config = {
      transport: 'stdio' as const,
      command: process.execPath,
      args: [program, ...args],
      env: { MEMORY_FILE_PATH: join(folder, `${i}.jsonl`) },
    };
    const row = { id: `c${i}`, workspaceId: 'default', name, type: 'x', config, createdAt: timestamp() };
    getDb()
      .insert(connections)
      .values({ ...row, status: 'connected' })
      .run();
  }
}

/** In processor time, so that a busy computer does not count as a busy loop. */
function watchLoop() {
  // `threadCpuUsage` reports microseconds; the division gives milliseconds.
  const usedTime = () => {
    const { user, system } = process.threadCpuUsage();
    return (user + system) / 1000;
  };
  let longest = 0;
  let before = usedTime();
  // Each tick takes the processor time used since the tick before. A turn that computes for 30 ms
  // delays the timer and shows up as about 30, while 30 ms of waiting for a server adds almost
  // nothing.
  const timer = setInterval(() => {
    const now = usedTime();
    longest = Math.max(longest, now - before);
    before = now;
  }, 1);
  return {
    stop() {
      clearInterval(timer);
      return longest;
    },
  };
}
