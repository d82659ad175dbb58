import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';
import type { FromWorker, ToWorker } from './protocol.ts';

/** Tavrin's engine, agents and connections in a process of their own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const [dbPath = '', shopUrl = ''] = process.argv.slice(2);
const { startEngineProcess } = await import('./engineProcess.ts');
// Loaded on first use, they would take up most of a life.
await import('@anthropic-ai/sdk');
await import('@modelcontextprotocol/sdk/client/index.js');
await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
// The next process loads while its predecessor still lives, and begins only after that one's end.
await once(process, 'message');
const started = startEngineProcess(dbPath, shopUrl, (message: FromWorker) => process.send?.(message));
process.on('message', (message: ToWorker) => void started.then((carryOut) => carryOut(message)));
await started;
process.send?.({ kind: 'ready' } satisfies FromWorker);
