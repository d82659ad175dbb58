import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** A search for bids, in a process of its own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { runRfpScanProcess } = await import('./rfpScanProcess.ts');
await once(process, 'message');
await runRfpScanProcess(process.argv[2] ?? '');
