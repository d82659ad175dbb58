import { once } from 'node:events';
import { enableCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** What a part of Tavrin does in a process of its own, which may be killed at any moment. */
interface Program {
  start: (...args: string[]) => unknown;
}

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const [program = '', ...args] = process.argv.slice(2);
const { start } = (await import(program)) as Program;
// The next process loads while its predecessor still lives, and begins only after that one's end.
await once(process, 'message');
await start(...args);
