// Runs on the project's own Node: measures one file and writes the figures to the fourth channel.
import { writeSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { loadDrizzleAsCommonJs } from '../src/main/db/loadDrizzleAsCommonJs.ts';
import { provideIdleAreas } from '../tests/support/idleAreas.ts';

process.env.LOG_LEVEL ??= 'silent';
// As in the application: the other way leaves much for the garbage collection to do meanwhile.
loadDrizzleAsCommonJs();
provideIdleAreas();
const { run } = await import(pathToFileURL(process.argv[2]).href);
writeSync(3, JSON.stringify(await run()));
process.exit();
