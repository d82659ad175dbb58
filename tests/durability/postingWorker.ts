import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** An accounting room and its owner, in a process of its own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { runPostingProcess } = await import('./postingProcess.ts');
await once(process, 'message');
await runPostingProcess(process.argv[2] ?? '');
