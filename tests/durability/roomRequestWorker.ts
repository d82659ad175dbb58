import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** Rooms that work on their owner's requests, in a process of their own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { startRoomRequestProcess } = await import('./roomRequestProcess.ts');
// Loaded on first use, it would take up most of a life.
await import('@anthropic-ai/sdk');
await once(process, 'message');
startRoomRequestProcess(process.argv[2] ?? '');
