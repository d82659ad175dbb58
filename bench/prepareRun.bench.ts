/*
 * Measures how long prepareRun takes for a playbook of 50 steps in a workspace with 30 connections
 * and 1,800 tools. connectMany stores the connections and enters them in the bridge's own maps,
 * and the tool names it returns go to addPlaybook, which spreads them over the steps. The bridge
 * is shared by the whole process, so run swaps its preflightCheck for a counting one and puts the
 * old one back at the end. The figures are the first preparation, the median of 15 later ones and
 * the average number of checks for each.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { BridgeState } from '#main/connections/bridge/bridgeState.ts';
import type { CachedTool } from '#main/connections/bridge/cachedTool.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { inferToolContract } from '#main/connections/tools/contracts/inferToolContract.ts';
import { closeDb, connections, getDb, openWorkspaceDatabase, playbooks, timestamp } from '#main/db/index.ts';
import { prepareRun } from '#main/engine/index.ts';
import type { Figure } from './measuring.ts';

const STEPS = 50;
const CONNECTIONS = 30;
const TOOLS_EACH = 60;
const ROUNDS = 15;

/** How long the main loop stands still for the checks before a run with much to check. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  // Taken out before the method is replaced, since both the counting version and the finally block
  // need the original.
  const { preflightCheck } = mcpBridge;
  let snapshots = 0;
  mcpBridge.preflightCheck = (...args) => {
    snapshots++;
    // The method was separated from its object, so apply hands the bridge back to it as this.
    return preflightCheck.apply(mcpBridge, args);
  };
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    addPlaybook(connectMany());
    const request = { playbookId: 'large', workspaceId: 'default', mode: 'unattended' } as const;
    // The first one also compiles the code.
    const first = await timeOf(() => prepareRun(request));
    // Drops the checks of the first preparation, so that the division by ROUNDS below covers just
    // the 15 timed ones.
    snapshots = 0;
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) times.push(await timeOf(() => prepareRun(request)));
    const what = `a run of ${STEPS} steps with ${CONNECTIONS} connections`;
    return [
      {
        name: `preparing ${what}`,
        value: times.toSorted((a, b) => a - b)[ROUNDS >> 1] ?? 0,
        unit: 'ms',
        limit: 150,
      },
      { name: `preparing the first one after a start`, value: first, unit: 'ms', limit: 150 },
      {
        name: 'looks at the health of the connections for it',
        value: snapshots / ROUNDS,
        unit: 'times',
        limit: 1,
      },
    ];
  } finally {
    mcpBridge.preflightCheck = preflightCheck;
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Live connections, and the names of all their tools. Half of the tools have a namesake elsewhere. */
function connectMany(): string[] {
  const state = Reflect.get(mcpBridge, 'state') as BridgeState;
  return Array.from({ length: CONNECTIONS }, (_, index) => {
    const id = randomUUID();
    const config = { transport: 'stdio' as const, command: 'x', args: [], env: {} };
    const row = { id, workspaceId: 'default', name: `Service ${index}`, type: 'x', config };
    getDb()
      .insert(connections)
      .values({ ...row, status: 'connected', createdAt: timestamp() })
      .run();
    // Odd places give a name that all connections share, such as read_37, and even ones a name
    // with the connection's index, such as write_1_40.
    const names = Array.from({ length: TOOLS_EACH }, (_none, tool) =>
      tool % 2 ? `read_${tool}` : `write_${index}_${tool}`,
    );
    // The cache holds names with the connection's id in front, while the function returns the bare
    // ones. A step that asks for read_37 therefore names a tool that 30 connections have.
    const tools = names.map((name): CachedTool => ({
      name: `mcp_${id}_${name}`,
      description: `What ${name} does.`,
      inputSchema: { type: 'object', properties: { id: { type: 'string' }, text: { type: 'string' } } },
      contract: inferToolContract(name),
    }));
    // Nothing is called: it only counts that there is one.
    state.clients.set(id, {} as Client);
    state.toolCache.set(id, tools);
    return names;
  }).flat();
}

function addPlaybook(toolNames: readonly string[]): void {
  const now = timestamp();
  // 37 and 1,800 have no common divisor, so different indexes below 1,800 land on different
  // places. Index 1 takes place 37, which is read_37 of the first connection; index 100 takes
  // 3,700 % 1,800 = 100, which is write_1_40 of the second.
  const toolAt = (index: number) => toolNames[(index * 37) % toolNames.length] ?? '';
  const steps = Array.from({ length: STEPS }, (_, index) => ({
    id: `s${index}`,
    goal: 'Do what this step is there for. '.repeat(20),
    toolName: toolAt(index),
    allowedTools: [toolAt(index + 100), toolAt(index + 200)],
    definitionRef: { definitionId: 'x', version: '1.0.0', contractHash: 'pinned' },
  }));
  getDb()
    .insert(playbooks)
    .values({
      id: 'large',
      workspaceId: 'default',
      name: 'Large',
      instructions: 'Work through the steps.',
      defaultAgentId: '__assistant__',
      planData: { approvedAt: now, steps },
      createdAt: now,
      lastModified: now,
    })
    .run();
}

/**
 * Waits for the promise, so the time runs until the work has settled and not just until its first
 * await.
 */
async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}
