import { ensureBrowser } from '../browser.js';
import { canLoadMain, mainProgram, renewBuilds } from '../builds.js';
import { startEarlyBrowser } from '../earlyBrowser.js';
import { compileCache, exitCode, follow, nothingStarted, spawnNode } from '../project.js';
import { SetupError } from '../setupError.js';
import { openUserDataDir } from '../userData.js';

/**
 * Left alone, Node frees memory in the middle of the owner's first clicks, a quarter of a second at a time, and looks
 * ten times for something to free while Tavrin loads, when there is nothing.
 */
const shortPauses = [
  '--no-memory-reducer-favors-memory',
  '--max-semi-space-size=8',
  '--min-semi-space-size=8',
];

export async function run({ args }) {
  if (process.platform === 'win32') await requireWindowsRuntime();
  const userDataDir = openUserDataDir();
  const browser = await ensureBrowser(userDataDir);
  /** Tavrin only loads, until it is told the environment that it is to go on with. */
  const load = (early) => {
    const env = { ...compileCache, TAVRIN_BROWSER: browser, ...early?.env };
    const stdio = ['inherit', 'inherit', 'inherit', 'ipc', ...(early?.pipes ?? [])];
    const tavrin = spawnNode([...shortPauses, mainProgram, ...args], { env, stdio });
    early?.letGo();
    const code = follow(tavrin).finally(() => early?.endAtLast());
    return { tavrin, browserEnded: early?.ended, code };
  };
  // Meanwhile thousands of sources are looked at. Most often none has changed.
  let loading = canLoadMain() ? load(startEarlyBrowser(userDataDir, browser)) : undefined;
  let keychain = nothingStarted;
  try {
    await renewBuilds(['window', 'main'], () => {
      loading?.tavrin.kill();
      loading = undefined;
    });
    // What this loads is not to hold up the browser.
    const { openKeychain } = await import('../keychain.js');
    keychain = await openKeychain(userDataDir);
    loading ??= load();
    // It may have ended already, which its exit code tells.
    const { tavrin, browserEnded, code } = loading;
    tavrin.send(keychain.env, () => {});
    void browserEnded?.then((end) => tavrin.connected && tavrin.send(end, () => {}));
    return await code;
  } finally {
    loading?.tavrin.kill();
    await keychain.close();
  }
}

/** Without it Tavrin would open and then store no key, so no model would work. */
async function requireWindowsRuntime() {
  const { hasWindowsRuntime, WINDOWS_RUNTIME } =
    await import('../../src/main/platform/keychain/windowsRuntime.js');
  // Some other program's folder may hold it too.
  const loads = () => exitCode(spawnNode(['-e', 'require("@napi-rs/keyring")'], { stdio: 'ignore' }));
  if (!hasWindowsRuntime() && (await loads()) !== 0)
    throw new SetupError(
      `Windows lacks a part that Tavrin needs. ${WINDOWS_RUNTIME}, then start Tavrin again.`,
    );
}
