import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** Tavrin without its window in a process of its own, which answers the window's procedures. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { runAuthoringProcess } = await import('./authoringProcess.ts');
await once(process, 'message');
runAuthoringProcess();
