import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { closeDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { versionIn } from '#main/shell/updates/installedVersions.js';
import {
  builtTavrin,
  mainProcessMemory,
  mainProcessTime,
  projectDir,
  signIn,
} from '#tests/support/builtTavrin.ts';
import type { Figure } from './measuring.ts';
import { openScreen, SCREENS } from './screens.ts';
import { fillYearOfWork } from './yearOfWork.ts';

const ROUNDS = 3;
/** What the start leaves for later, such as the Inbox's daily chores and the buttons of cards, is over by then. */
const SETTLED_MS = 30_000;
const IDLE_MS = 60_000;

/** The application as its owner meets it after a year: the start, every screen, and at rest. */
export async function run(): Promise<Figure[]> {
  const tavrin = builtTavrin();
  const blocks = join(tavrin.dataDir, 'blocks');
  const longestBlock = () => Math.max(0, ...readFileSync(blocks, 'utf8').split('\n').map(Number));
  const figures: Figure[] = [];
  const note = (name: string, value: number, unit: string, limit?: number) =>
    figures.push({ name: `a year's work: ${name}`, value, unit, ...(limit !== undefined && { limit }) });
  try {
    const first = await tavrin.start('button');
    await signIn(first.page);
    await first.end();
    openWorkspaceDatabase(join(tavrin.dataDir, 'workspaces/default/workspace.db'), {
      appVersion: versionIn(projectDir),
    });
    await fillYearOfWork();
    closeDb();
    await (await tavrin.start('main h1')).end();

    const shares: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const bare = await tavrin.startBare();
      const started = await tavrin.start('main h1');
      await started.end();
      shares.push((started.took - bare) / bare);
    }
    note("Tavrin's own share of a start", Math.min(...shares), 'times', 0.6);

    writeFileSync(blocks, '');
    const watched = await tavrin.start('main h1', {
      NODE_OPTIONS: `--import ${new URL('./watchLoop.ts', import.meta.url).href}`,
      TAVRIN_BENCH_BLOCKS: blocks,
    });
    // Until Home shows, the main process mostly loads its modules.
    writeFileSync(blocks, '');
    await sleep(SETTLED_MS);
    note('longest block after the start', longestBlock(), 'ms', 50);
    for (const [name, clicked, shown] of SCREENS) {
      writeFileSync(blocks, '');
      note(`opening ${name}`, await openScreen(watched.page, clicked, shown), 'ms', 200);
      // What the screen reads after it can be used.
      await sleep(1000);
      note(`opening ${name}, longest block`, longestBlock(), 'ms', 50);
    }
    await watched.end();

    const idle = await tavrin.start('main h1');
    await sleep(SETTLED_MS);
    const before = mainProcessTime(idle);
    await sleep(IDLE_MS);
    note('idle, of a core', ((mainProcessTime(idle) - before) / IDLE_MS) * 100, '%', 2);
    note('idle, memory of the main process', mainProcessMemory(idle), 'MB', 250);
    await idle.end();
    return figures;
  } finally {
    await tavrin.remove();
  }
}
