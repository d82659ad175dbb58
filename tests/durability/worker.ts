import { once } from 'node:events';
import { enableCompileCache, flushCompileCache } from 'node:module';
import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** What a part of Tavrin does in a process of its own, which may be killed at any moment. */
interface Program {
  start: (...args: string[]) => unknown;
}

enableCompileCache();
loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const [program = '', ...args] = process.argv.slice(2);
const { TAVRIN_BUILT_PROGRAMS: built } = process.env;
const address = built
  ? program.replace(/^.*\/tests\/durability\/(?:\w+\/)*(\w+)\.ts$/, `${built}/$1.js`)
  : program;
const { start } = (await import(address)) as Program;
// Whoever is killed stores nothing of what it has compiled.
flushCompileCache();
// The next process loads while its predecessor still lives, and begins only after that one's end.
await once(process, 'message');
await start(...args);
