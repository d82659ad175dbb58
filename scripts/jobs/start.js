import { ensureBrowser } from '../browser.js';
import { ensureBuilds, mainProgram } from '../builds.js';
import { openKeychain } from '../keychain.js';
import { compileCache, runNode } from '../project.js';
import { openUserDataDir } from '../userData.js';

export async function run({ args }) {
  const userDataDir = openUserDataDir();
  const browser = await ensureBrowser(userDataDir);
  await ensureBuilds('window', 'main');
  const { env, close } = await openKeychain(userDataDir);
  try {
    return await runNode([mainProgram, ...args], { ...env, ...compileCache, TAVRIN_BROWSER: browser });
  } finally {
    await close();
  }
}
