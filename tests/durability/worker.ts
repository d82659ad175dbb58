import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';
import type { FromWorker, ToWorker } from './protocol.ts';

/** Tavrin's engine in a process of its own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const [dbPath = '', serviceUrl = ''] = process.argv.slice(2);
const { startEngineProcess } = await import('./engineProcess.ts');
// The next process loads while its predecessor still lives, and begins only after that one's end.
await once(process, 'message');
const carryOut = startEngineProcess(dbPath, serviceUrl, (message: FromWorker) => process.send?.(message));
process.on('message', (message: ToWorker) => carryOut(message));
process.send?.({ kind: 'ready' } satisfies FromWorker);
