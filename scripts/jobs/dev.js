import { ensureBrowser } from '../browser.js';
import { openKeychain } from '../keychain.js';
import { compileCache, inProject, nothingStarted, runNode } from '../project.js';
import { startHelper } from '../startHelper.js';
import { openUserDataDir } from '../userData.js';

/** The window reloads what changes while Tavrin runs; offline, the outside world is stood in for. */
export async function run({ name, args }) {
  const offline = name === 'dev-offline';
  // Unfinished code and invented accounts stay away from the data of daily use.
  const userDataDir = openUserDataDir(process.env.TAVRIN_USER_DATA ? undefined : inProject('.cache', name));
  const browser = await ensureBrowser(openUserDataDir());
  const started = [];
  try {
    const keychain = await openKeychain(userDataDir);
    started.push(keychain);
    const standIns = offline
      ? await startHelper(inProject('tests/support/standIns/main.ts'))
      : nothingStarted;
    started.push(standIns);
    const server = await startHelper(inProject('scripts/viteServer.js'));
    started.push(server);
    const entry = offline ? 'tests/support/offlineTavrin.ts' : 'src/main/main.ts';
    return await runNode([inProject(entry), ...args], {
      TAVRIN_USER_DATA: userDataDir,
      TAVRIN_BROWSER: browser,
      ...keychain.env,
      ...compileCache,
      ...(offline ? { TAVRIN_OFFLINE: '1' } : {}),
      ...standIns.env,
      ...server.env,
    });
  } finally {
    for (const { close } of started.reverse()) await close();
  }
}
