/*
 * Measures contextBuilder.build in a workspace with 1,000 knowledge files, 50 skills and 300
 * tools, once for action turns and once for chat turns. The test database becomes the current
 * connection first, because addKnowledge and connectMany both write through getDb. The tool
 * registry, the rows and the bridge's entries must all be in place before the first build. Each
 * mode yields the median of 15 builds, and the cleanup undoes the shared state in the order its
 * users allow.
 */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { mcpBridge, type BridgeState } from '#main/connections/index.ts';
import { inferToolContract } from '#main/connections/tools/contracts/inferToolContract.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { connections, getDb, knowledgeDocs, skills } from '#main/db/index.ts';
import { contextBuilder } from '#main/runtime/context/contextBuilder.ts';
import { builtInTools, startToolRegistry } from '#main/tools/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const FILES = 1000;
const CONNECTIONS = 30;
const TOOLS_EACH = 10;
const ROUNDS = 15;
const NOW = '2026-01-01T00:00:00.000Z';

/** How long the prompt of a turn takes in a workspace that is full of knowledge and tools. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  // Does nothing until connectMany has returned, so the finally block can call it even if the
  // setup fails earlier.
  let disconnect = () => {};
  try {
    startToolRegistry(builtInTools({}));
    addKnowledge();
    disconnect = connectMany();
    const task = { type: 'chat' as const, workspaceId: 'w', agentId: '__assistant__' };
    const results = [];
    for (const mode of ['action', 'chat'] as const) {
      const times: number[] = [];
      for (let i = 0; i < ROUNDS; i++) {
        const start = performance.now();
        const { systemPrompt } = await contextBuilder.build(
          { ...task, mode },
          null,
          'Which customers have not paid yet?',
        );
        times.push(performance.now() - start);
        // A prompt without knowledge would be quick to build and give a flattering time. file0 is
        // set to always, so its title has to appear in every prompt.
        if (!systemPrompt.includes('File 0')) throw new Error('The knowledge files are missing');
      }
      const value = times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0;
      results.push({
        name: `prompt with 1,000 knowledge files and 300 tools, ${mode} turn`,
        value,
        unit: 'ms',
        limit: 100,
      });
    }
    return results;
  } finally {
    // What the last builds have put off still needs the store.
    await new Promise(setImmediate);
    disconnect();
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}

/** One in five files is read in every turn. */
function addKnowledge(): void {
  const block = (i: number) => ({
    id: `b${i}`,
    type: 'paragraph',
    props: {},
    content: [
      { type: 'text', text: `Sentence ${i} about invoices, customers and what was agreed.`, styles: {} },
    ],
    children: [],
  });
  // All files and skills share this text of 60 blocks.
  const content = JSON.stringify({
    schemaVersion: 1,
    blocks: Array.from({ length: 60 }, (_, i) => block(i)),
  });
  const db = getDb();
  // Groups the 1,050 inserts into a single commit.
  db.transaction(() => {
    for (let i = 0; i < FILES; i++) {
      db.insert(knowledgeDocs)
        .values({
          id: `file${i}`,
          workspaceId: 'w',
          title: `File ${i}`,
          content,
          contentFormat: 'blocknote',
          activationMode: i % 5 === 0 ? 'always' : 'when_relevant',
          folder: i % 50 === 0 && i > 0 ? 'Guidelines' : 'General',
          sortOrder: i,
          createdAt: NOW,
          updatedAt: NOW,
        })
        .run();
    }
    for (let i = 0; i < 50; i++) {
      db.insert(skills)
        .values({
          id: `skill${i}`,
          workspaceId: 'w',
          name: `skill-${i}`,
          instructions: content,
          createdAt: NOW,
          lastModified: NOW,
        })
        .run();
    }
  });
}

/** What it returns takes the connections back. */
function connectMany(): () => void {
  // The turn asks the application's own bridge.
  const state = Reflect.get(mcpBridge, 'state') as BridgeState;
  for (let c = 0; c < CONNECTIONS; c++) {
    const id = `connection${c}`;
    getDb()
      .insert(connections)
      .values({
        id,
        workspaceId: 'default',
        name: `Service ${c}`,
        type: 'x',
        status: 'connected',
        config: { transport: 'stdio', command: 'x', args: [], env: {} },
        createdAt: NOW,
      })
      .run();
    // Nothing is called: it only counts that there is one.
    state.clients.set(id, {} as Client);
    // Ten tools for each of 30 connections make the 300 in the figure's name. Repeating the
    // description five times gives every tool a text of some length.
    state.toolCache.set(
      id,
      Array.from({ length: TOOLS_EACH }, (_, i) => ({
        name: `mcp_${id}_get_thing_${i}`,
        description: `Look up one thing of service ${c}, with all that belongs to it.\n`.repeat(5),
        inputSchema: { type: 'object' },
        contract: inferToolContract(`get_thing_${i}`),
      })),
    );
  }
  // Empties both maps completely, so entries that others have put into the bridge go as well.
  return () => {
    state.clients.clear();
    state.toolCache.clear();
  };
}
