import { once } from 'node:events';
import { loadDrizzleAsCommonJs } from './db/loadDrizzleAsCommonJs.ts';

loadDrizzleAsCommonJs();
const { runTavrin } = await import('./shell/index.ts');
if (process.connected) await waitForStartScript();

process.exit(await runTavrin(process.argv.slice(2)));

/** The start script lets this process load while it looks whether everything is ready, and then sends what it needs. */
async function waitForStartScript(): Promise<void> {
  const giveUp = () => process.exit(1);
  process.once('disconnect', giveUp);
  const [env] = (await once(process, 'message')) as [NodeJS.ProcessEnv];
  process.off('disconnect', giveUp);
  Object.assign(process.env, env);
}
