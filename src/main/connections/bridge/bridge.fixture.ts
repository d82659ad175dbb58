import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, vi } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { createBridgeState, type BridgeState } from './bridgeState.ts';
import { MCPBridge } from './MCPBridge.ts';

export interface TestBridge {
  bridge: MCPBridge;
  state: BridgeState;
  /** A folder of this test. */
  folder: string;
  /** What the owner was asked, and answers from now on. */
  questions: Parameters<typeof ownerQuestions.confirm>[0][];
  answer: boolean;
}

/** Gives each test of the file a bridge, a database, a vault and an owner who approves of everything. */
export function useTestBridge(): TestBridge {
  useTestDatabase();
  // Empty until the first `beforeEach` has run, so its fields must be read inside a test and not
  // destructured when the file loads.
  const test = {} as TestBridge;
  let takeBack: (() => void)[];

  beforeEach(() => {
    // Created without observers, so no tool knowledge is gathered in these tests.
    const state = createBridgeState();
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-bridge-'));
    Object.assign(test, { state, folder, bridge: new MCPBridge(state), questions: [], answer: true });
    takeBack = [
      provide(keychain, testKeychain()),
      standIn(ownerQuestions, {
        // Reads `test.answer` at the moment of the question, so a test can set it to false halfway
        // and have the next question declined.
        confirm: async (question) => {
          test.questions.push(question);
          return test.answer;
        },
      }),
    ];
  });

  afterEach(async () => {
    await test.bridge.disconnectAll();
    for (const undo of takeBack) undo();
    vi.unstubAllEnvs();
    rmSync(test.folder, { recursive: true, force: true });
  });
  return test;
}

/**
 * Finds the path of a package's file without importing it; the servers have to run as programs of
 * their own.
 */
const { resolve } = createRequire(import.meta.url);

/** The programs of MCP servers that others wrote. */
export const serverPrograms = {
  everything: resolve('@modelcontextprotocol/server-everything/dist/index.js'),
  filesystem: resolve('@modelcontextprotocol/server-filesystem/dist/index.js'),
  memory: resolve('@modelcontextprotocol/server-memory/dist/index.js'),
};

/**
 * Runs under the same executable as the tests, so `args` starts with a script, such as
 * `serverPrograms.memory`, followed by that script's own arguments.
 */
export const localServer = (
  args: string[],
  env: Record<string, string> = {},
): Extract<ConnectionConfig, { transport: 'stdio' }> => ({
  transport: 'stdio',
  command: process.execPath,
  args,
  env,
});
