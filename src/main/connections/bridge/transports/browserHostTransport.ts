import { chmod, mkdir } from 'node:fs/promises';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { browserHost } from '#main/contracts/browserHost.ts';
import { buildStdioEnv } from './stdioEnv.ts';

const OWNER_ONLY = 0o700;

/** Starts the browser of a browser connection; its transport leads to the browser's tools. */
export async function createBrowserHostTransport(connectionId: string): Promise<Transport> {
  const { root, profile, output } = browserHost.browserAgentDirs();
  const mcpDir = browserHost.resolveMcpDir();
  const browsersPath = browserHost.getBrowsersPath();
  await browserHost.ensureBrowserForMcp({ mcpDir, browsersPath });

  await mkdir(root, { recursive: true, mode: OWNER_ONLY });
  // A folder of an earlier version may be open to others. Some file systems know no rights.
  if (process.platform !== 'win32') await chmod(root, OWNER_ONLY).catch(() => {});
  for (const folder of [profile, output]) await mkdir(folder, { recursive: true, mode: OWNER_ONLY });
  await browserHost.pruneOldScreenshots(output, 7);

  return browserHost.launchHost(connectionId, {
    hostEntryPath: browserHost.resolveHostEntry(),
    mcpDir,
    profileDir: profile,
    outputDir: output,
    env: buildStdioEnv(browsersPath ? { PLAYWRIGHT_BROWSERS_PATH: browsersPath } : {}),
  });
}
