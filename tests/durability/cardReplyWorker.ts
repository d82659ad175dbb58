import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** A room whose owner sends replies, in a process of its own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { runCardReplyProcess } = await import('./cardReplyProcess.ts');
await once(process, 'message');
await runCardReplyProcess(process.argv[2] ?? '');
