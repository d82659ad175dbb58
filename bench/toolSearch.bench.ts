import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { createBridgeState } from '#main/connections/bridge/bridgeState.ts';
import type { CachedTool } from '#main/connections/bridge/cachedTool.ts';
import { MCPBridge } from '#main/connections/bridge/MCPBridge.ts';
import { inferToolContract } from '#main/connections/tools/contracts/inferToolContract.ts';
import { indexConnectionTools } from '#main/connections/tools/toolIndex.ts';
import { closeDb, connections, getDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { ftsSearch } from '#main/lib/index.ts';
import { medianTime, type Figure } from './measuring.ts';

const CANDIDATES = 100_000;
const CONNECTIONS = 50;
const TOOLS_EACH = 60;
const NOW = '2026-01-01T00:00:00.000Z';

const VERBS = ['get', 'list', 'create', 'update', 'search', 'archive', 'export', 'assign', 'sync', 'check'];
const THINGS = [
  'invoice',
  'customer',
  'ticket',
  'order',
  'payment',
  'page',
  'report',
  'event',
  'file',
  'task',
];
const MESSAGE =
  'Look up which customers have not paid their last invoice yet, write each of them a friendly reminder and ' +
  'put a task on my list for those that are more than a month late.';

/** How long a search among very many candidates takes, and how long the tools of one agent turn. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const candidateIds = addTodos();
    const search = await medianTime(() => {
      const found = ftsSearch('friendly reminder 4711', 'todo', { candidateIds, broaden: true });
      if (found.length !== 20) throw new Error(`Only ${found.length} were found`);
    });

    const bridge = new MCPBridge(connectMany());
    const turn = await medianTime(async () => {
      const { whenRelevantIds, alwaysIds } = bridge.getConnectionIdsByActivationMode();
      bridge.getCachedToolsByConnectionIds(alwaysIds);
      const ranked = await bridge.getCachedToolsByRelevance(whenRelevantIds, MESSAGE);
      const catalog = bridge.getFullCatalog([...whenRelevantIds, ...alwaysIds]);
      if (ranked.length === 0 || catalog.length !== CONNECTIONS) throw new Error('Tools are missing');
    });
    return [
      { name: 'full-text search among 100,000 candidates', value: search, unit: 'ms', limit: 30 },
      { name: 'tools of a turn: 50 connections with 3,000 tools', value: turn, unit: 'ms', limit: 20 },
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Each word of these texts stands in a few hundred of them, a number in one. */
function addTodos(): string[] {
  const ids = Array.from({ length: CANDIDATES }, () => randomUUID());
  const words = ids.map((id) => id.slice(0, 2));
  const sqlite = getSqlite();
  const insert = sqlite.prepare(
    `INSERT INTO todos (id, title, description, workspace_id, created_at) VALUES (?, ?, ?, 'default', ?)`,
  );
  sqlite.transaction(() => {
    ids.forEach((id, i) => {
      const title = `${i % 40 === 0 ? 'Reminder' : 'Note'} ${i} ${words[i]}`;
      const description = `${i % 97 === 0 ? 'A friendly' : 'One'} text of ${words[(i * 7) % CANDIDATES]}`;
      insert.run(id, title, description, NOW);
    });
  })();
  return ids;
}

/** Live connections of which each offers the same kinds of tools for things of its own. */
function connectMany() {
  const state = createBridgeState();
  for (let c = 0; c < CONNECTIONS; c++) {
    const id = randomUUID();
    const config = { transport: 'stdio' as const, command: 'x', args: [], env: {} };
    const row = { id, workspaceId: 'default', name: `Service ${c}`, type: 'x', config, createdAt: NOW };
    const activationMode = c % 10 === 0 ? 'auto_connect' : 'when_relevant';
    getDb()
      .insert(connections)
      .values({ ...row, activationMode, disabledTools: ['get_page_0'] })
      .run();
    const tools = Array.from({ length: TOOLS_EACH }, (_, i): CachedTool => {
      const verb = VERBS[i % VERBS.length] ?? '';
      const thing = THINGS[(i + c) % THINGS.length] ?? '';
      const name = `${verb}_${thing}_${Math.floor(i / VERBS.length)}`;
      return {
        name: `mcp_${id}_${name}`,
        description:
          `${verb} one ${thing} of service ${c}, with its customer and all that belongs to it.\n`.repeat(3),
        inputSchema: { type: 'object', properties: { id: { type: 'string' } } },
        contract: inferToolContract(name),
      };
    });
    // Nothing is called: it only counts that there is one.
    state.clients.set(id, {} as Client);
    state.toolCache.set(id, tools);
    indexConnectionTools(id, tools);
  }
  return state;
}
