/*
 * Registers how browser connections get their host, end it and lose their profile, and where a
 * holder's downloads lie. The environment is kept from registration but read when a connection
 * connects, so a missing browser path fails that connection and not the start of the app. Starting
 * a host prepares the folders, prunes old output and then hands over to the session, which owns
 * the running host.
 */
import { rm } from 'node:fs/promises';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { buildStdioEnv } from '#main/connections/index.ts';
import { browserDownloads } from '#main/contracts/browserDownloads.ts';
import { browserHost } from '#main/contracts/browserHost.ts';
import { desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { WITHOUT_SANDBOX_NOTICE, type BrowserLiveState } from '#shared/browser/index.ts';
import { downloadsFolder } from './agent/browserFiles.ts';
import { browserAgentDirs, makeBrowserFolders, profileDirOf, pruneOldScreenshots } from './host/folders.ts';
import { browserSession } from './session/BrowserSession.ts';

/**
 * Lets browser connections connect; their hosts end when they disconnect. Agents use the browser that draws the
 * window, with profiles of their own, so nothing is downloaded.
 */
export function provideBrowserHost(env: NodeJS.ProcessEnv): void {
  provide(browserHost, {
    createBrowserHostTransport: (connectionId) => createBrowserHostTransport(connectionId, env),
    closeHost: (connectionId) => browserSession.closeHost(connectionId),
    releaseHolder: (holderId) => browserSession.releaseHolder(holderId),
    deleteProfile: (connectionId) =>
      rm(profileDirOf(connectionId), { recursive: true, force: true, maxRetries: 3 }),
  });
  provide(browserDownloads, {
    folderOf({ runId, sessionId }) {
      // A run comes before the session it may belong to; with neither there is no folder.
      const holderId = runId ?? sessionId;
      return holderId ? downloadsFolder(holderId) : null;
    },
  });
  // Removed before it is added, so that repeated calls, as in the test fixture, leave one listener
  // and not several.
  browserSession.off('state', tellOnceOfMissingSandbox).on('state', tellOnceOfMissingSandbox);
}

async function createBrowserHostTransport(connectionId: string, env: NodeJS.ProcessEnv): Promise<Transport> {
  const browserPath = env.TAVRIN_BROWSER;
  if (!browserPath) throw new Error('Tavrin found no browser for agents to use. Start it with "npm start".');
  const outputDir = browserAgentDirs().output;
  // Must come before the launch, since the host process has the output folder as its working
  // folder and cannot start without it.
  await makeBrowserFolders(connectionId);
  await pruneOldScreenshots(outputDir);
  return browserSession.launchHost(connectionId, {
    browserPath,
    profileDir: profileDirOf(connectionId),
    outputDir,
    loopbackOnly: env.TAVRIN_BROWSER_LOOPBACK_ONLY === '1',
    env: buildStdioEnv(),
  });
}

function tellOnceOfMissingSandbox({ withoutSandbox }: BrowserLiveState): void {
  if (!withoutSandbox) return;
  // Stops listening at the first notice, as the state may be sent many times.
  browserSession.off('state', tellOnceOfMissingSandbox);
  desktop.showNotification({ title: "The agents' browser is less protected.", body: WITHOUT_SANDBOX_NOTICE });
}
