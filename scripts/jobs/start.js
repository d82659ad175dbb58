import { ensureBrowser } from '../browser.js';
import { canLoadMain, ensureBuilds, mainProgram } from '../builds.js';
import { openKeychain } from '../keychain.js';
import { compileCache, follow, nothingStarted, spawnNode } from '../project.js';
import { openUserDataDir } from '../userData.js';

/** Left alone, Node frees memory in the middle of the owner's first clicks, a quarter of a second at a time. */
const shortPauses = ['--no-memory-reducer-favors-memory', '--max-semi-space-size=8'];

export async function run({ args }) {
  const userDataDir = openUserDataDir();
  const browser = await ensureBrowser(userDataDir);
  /** Tavrin only loads, until it is told the environment that it is to go on with. */
  const load = () => {
    const env = { ...compileCache, TAVRIN_BROWSER: browser };
    const stdio = ['inherit', 'inherit', 'inherit', 'ipc'];
    const tavrin = spawnNode([...shortPauses, mainProgram, ...args], { env, stdio });
    return { tavrin, code: follow(tavrin) };
  };
  // Meanwhile thousands of sources are looked at. Most often none has changed.
  let loading = canLoadMain() ? load() : undefined;
  let keychain = nothingStarted;
  try {
    if (await ensureBuilds('window', 'main')) {
      loading?.tavrin.kill();
      loading = undefined;
    }
    keychain = await openKeychain(userDataDir);
    loading ??= load();
    // It may have ended already, which its exit code tells.
    loading.tavrin.send(keychain.env, () => {});
    return await loading.code;
  } finally {
    loading?.tavrin.kill();
    await keychain.close();
  }
}
