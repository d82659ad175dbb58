import { writeSync } from 'node:fs';
import { loadDrizzleAsCommonJs } from '../loadDrizzleAsCommonJs.ts';

loadDrizzleAsCommonJs();
const { getSqlite, openWorkspaceDatabase } = await import('../index.ts');

/** A program to be killed: opens a database, then adds pairs of rows and reports each pair it has added. */
const [dbPath = '', migrationsFolder = '', appVersion = ''] = process.argv.slice(2);

writeSync(1, 'loaded\n');
openWorkspaceDatabase(dbPath, { appVersion, migrationsFolder });
const sqlite = getSqlite();
const addLeft = sqlite.prepare('INSERT INTO left_rows (id) VALUES (?)');
const addRight = sqlite.prepare('INSERT INTO right_rows (id) VALUES (?)');
for (let count = 0; count < 20_000; count++) {
  const id = `${appVersion}/${count}`;
  sqlite.transaction(() => {
    addLeft.run(id);
    addRight.run(id);
  })();
  writeSync(1, `${id}\n`);
}
