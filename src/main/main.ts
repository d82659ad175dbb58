import { loadDrizzleAsCommonJs } from './db/loadDrizzleAsCommonJs.ts';

loadDrizzleAsCommonJs();
const { runTavrin } = await import('./shell/index.ts');

process.exit(await runTavrin(process.argv.slice(2)));
