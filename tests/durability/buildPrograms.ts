import { globSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'vite';

const project = fileURLToPath(new URL('../..', import.meta.url));

/**
 * Joins the programs of the processes that are killed here, with all of Tavrin that they load, to a few files. A process
 * loads them in a quarter of the time, and a test starts half a dozen.
 */
export async function setup(): Promise<void> {
  const folder = join(project, '.cache/killed');
  // Another run may use the folder at this moment.
  const fresh = `${folder}-${process.pid}`;
  await build({
    configFile: join(project, 'vite.main.config.ts'),
    logLevel: 'error',
    build: {
      ssr: true,
      outDir: fresh,
      rolldownOptions: { input: globSync(join(project, 'tests/durability/**/*Process.ts')) },
    },
  });
  rmSync(folder, { recursive: true, force: true });
  renameSync(fresh, folder);
  process.env.TAVRIN_BUILT_PROGRAMS = pathToFileURL(folder).href;
}
