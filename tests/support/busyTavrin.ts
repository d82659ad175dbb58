/*
 * Starts the application in this process, then creates projects through its router, one after
 * another, until the process is ended.
 */
import { writeSync } from 'node:fs';
import { loadDrizzleAsCommonJs } from '#main/db/loadDrizzleAsCommonJs.ts';

loadDrizzleAsCommonJs();
const { startTavrin } = await import('#main/shell/index.ts');
const { appRouter } = await import('#main/router/index.ts');

await startTavrin();
const { projects } = appRouter.createCaller({});
for (;;) {
  const { id } = await projects.create({ name: 'Workspace' });
  // Written synchronously, so an id is out before the next creation begins.
  writeSync(1, `added ${id}\n`);
}
