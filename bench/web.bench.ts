import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { runInSandbox } from '#main/lib/index.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { fetchWeb } from '#main/tools/web/fetchWeb.ts';
import { asHtml, PAGES, send } from '#tests/support/standIns/web/site.ts';
import { startWebStandIn } from '#tests/support/standIns/web/webStandIn.ts';
import { computed, measureBlocks, type Figure } from './measuring.ts';

/** How long pages and programs hold up the main thread, which also plays the web here. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const web = await startWebStandIn();
  const environment = { ...process.env };
  Object.assign(process.env, web.env);
  // Throws unless the answer has the expected key, so that a page which fails early cannot pass
  // for a quick one.
  const read = async (url: string, expected: 'evidenceId' | 'error') => {
    const answer = (await fetchWeb.execute({ url }, toolContext())) as object;
    if (!(expected in answer)) throw new Error(`${url} gave ${JSON.stringify(answer).slice(0, 200)}`);
  };
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const paragraphs = Array.from({ length: 3700 }, () => PAGES[0]!.paragraphs).flat();
    web.serve('https://large.example/', send(asHtml({ title: 'Large', paragraphs })));
    return [
      ...(await measureBlocks('the first page', () => read(PAGES[0]!.url, 'evidenceId'), undefined)),
      ...(await measureBlocks('the next page', () => read(PAGES[1]!.url, 'evidenceId'), 50)),
      ...(await measureBlocks('a page of 2 MB', () => read('https://large.example/', 'evidenceId'), 50)),
      ...(await measureBlocks('an endless page', () => read('https://hostile.example/endless', 'error'), 50)),
      ...(await measureBlocks('a compressed bomb', () => read('https://hostile.example/bomb', 'error'), 50)),
      ...(await measureBlocks('a short program', () => runInSandbox('return 1'), 50)),
      ...(await measureBlocks('an endless program', () => runInSandbox('for (;;) {}', {}, 1000), 50)),
      ...(await measureBlocks(
        'a greedy program',
        () => runInSandbox('for (const a = []; ; ) a.push([])'),
        50,
      )),
      searchEvidence(),
    ];
  } finally {
    for (const name of Object.keys(web.env)) delete process.env[name];
    Object.assign(process.env, environment);
    await web.stop();
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}

function searchEvidence(): Figure {
  const task = (index: number) => ({ workspaceId: 'w', runId: `run ${index}` });
  // Page i goes to run i % 50, so run 7 gets pages 7, 57 and so on up to 2457, 50 in all. None of
  // them contains the word that is searched for.
  getSqlite().transaction(() => {
    for (let i = 0; i < 2500; i++) {
      const content = `${i} ${'word '.repeat(10_000)}`;
      runWorkbench.writeEvidence({ task: task(i % 50), sourceTool: 'fetch_web', content });
    }
  })();
  const start = computed();
  runWorkbench.searchEvidence(task(7), 'missing');
  const name = 'searching the 50 pages of one run among 2,500 of 50 KB';
  return { name, value: computed() - start, unit: 'ms', limit: 50 };
}
