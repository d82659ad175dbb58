import { once } from 'node:events';
import { registerHooks } from 'node:module';
import { loadDrizzleAsCommonJs } from './db/loadDrizzleAsCommonJs.ts';
import { askProxyOnce } from './lib/net/companyProxy.ts';

loadDrizzleAsCommonJs();
findBuiltFilesAtOnce();
if (process.platform === 'win32') (await import('./platform/waitForScanners.ts')).waitForScanners();
const { runTavrin } = await import('./shell/index.ts');
if (process.connected) await waitForStartScript();
await askProxyOnce();

process.exit(await runTavrin(process.argv.slice(2)));

/** The built files name one another as they lie in their folder; Node would look for each of them on the disk first. */
function findBuiltFilesAtOnce(): void {
  registerHooks({
    resolve(specifier, context, nextResolve) {
      const { parentURL = '' } = context;
      if (!specifier.startsWith('./') || !/\/dist\/main\/[^/]+$/.test(parentURL))
        return nextResolve(specifier, context);
      return { url: new URL(specifier, parentURL).href, format: 'module', shortCircuit: true };
    },
  });
}

/** The start script lets this process load while it looks whether everything is ready, and then sends what it needs. */
async function waitForStartScript(): Promise<void> {
  const giveUp = () => process.exit(1);
  process.once('disconnect', giveUp);
  const [env] = (await once(process, 'message')) as [NodeJS.ProcessEnv];
  process.off('disconnect', giveUp);
  Object.assign(process.env, env);
}
