import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, onTestFinished } from 'vitest';
import { localServer, serverPrograms } from '#main/connections/bridge/bridge.fixture.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { standIn } from '#tests/support/standIn.ts';

/**
 * A folder with one file behind the connection `files`: the real file server, started once for the file.
 * Call it after whatever gives the test its database and its keychain.
 */
export function useFileServer(): { folder: string } {
  const server = { folder: '' };
  beforeAll(() => {
    server.folder = mkdtempSync(join(tmpdir(), 'tavrin-files-'));
    writeFileSync(join(server.folder, 'invoice.txt'), 'Due on Friday.');
  });
  beforeEach(async () => {
    onTestFinished(standIn(ownerQuestions, { confirm: async () => true }));
    const config = localServer([serverPrograms.filesystem, server.folder]);
    addConnection('files', config, { status: 'connected' });
    if (!mcpBridge.isConnected('files')) await mcpBridge.connect('files', config);
  });
  afterAll(async () => {
    await mcpBridge.disconnectAll();
    rmSync(server.folder, { recursive: true, force: true });
  });
  return server;
}
