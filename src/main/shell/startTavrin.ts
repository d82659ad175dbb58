import { setImmediate as nextTurn } from 'node:timers/promises';
import { getAppConfig } from '#main/config/index.ts';
import { claimInstance, startDesktop, type DesktopOptions } from '#main/platform/index.ts';
import { appIcon, pageHosts } from './appDocument.ts';
import { loadInTurns } from './loadInTurns.ts';
import type { RunningTavrin } from './openTavrin.ts';
import { beforeQuit, releaseWhenQuit, unlessQuitting } from './quit.ts';

export interface StartOptions {
  /** `tavrin://` links that the system started Tavrin with. */
  links?: string[];
  env?: NodeJS.ProcessEnv;
  standIns?: DesktopOptions['standIns'];
}

/** A start that can't go on. The message is written for the owner. */
export class StartError extends Error {
  override readonly name = 'StartError';
}

/** Starts Tavrin; null when it was running already and has been handed the links. */
export async function startTavrin({
  links = [],
  env = process.env,
  standIns,
}: StartOptions = {}): Promise<RunningTavrin | null> {
  const { userDataDir } = getAppConfig();
  const instance = await unlessQuitting(claimInstance({ folder: userDataDir, args: links }));
  if (!instance) return null;
  releaseWhenQuit(instance);

  const { secrets, stop: stopDesktop } = startDesktop({
    browserPath: requireBrowser(env),
    userDataDir,
    icon: appIcon(),
    reachableHosts: standIns || env.TAVRIN_OFFLINE === '1' ? [] : pageHosts,
    standIns,
  });
  beforeQuit(stopDesktop);
  // The rest is loaded while the browser and the keychain start, which they do in this turn.
  await nextTurn();
  const { openEarlyWindow } = await unlessQuitting(import('./openEarlyWindow.ts'));
  const early = openEarlyWindow(env);
  await unlessQuitting(loadInTurns());
  const { openTavrin } = await unlessQuitting(import('./openTavrin.ts'));
  return openTavrin({ instance, secrets, links, env, early });
}

function requireBrowser({ TAVRIN_BROWSER }: NodeJS.ProcessEnv): string {
  if (TAVRIN_BROWSER) return TAVRIN_BROWSER;
  throw new StartError('Tavrin found no browser to open its window with. Start it with "npm start".');
}
