import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** A room's e-mail channel, or the RFP pilot, in a process of its own, which may be killed at any moment. */

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { runOutboxProcess } = await import('./outboxProcess.ts');
await once(process, 'message');
await runOutboxProcess(process.argv[2] ?? '', process.argv[3] === 'pilot');
