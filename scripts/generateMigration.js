// Writes the migration for what changed in the tables, then drops the snapshots that the generator has outgrown.
import { readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { inProject, runNode } from './project.js';

const code = await runNode([
  inProject('node_modules/drizzle-kit/bin.cjs'),
  'generate',
  ...process.argv.slice(2),
]);

const folder = inProject('src/main/db/migrations/meta');
const snapshots = readdirSync(folder).filter((name) => name.endsWith('_snapshot.json'));
for (const name of snapshots.toSorted().slice(0, -1)) rmSync(path.join(folder, name));
process.exitCode = code;
