/*
 * Runs one scan for bids through three lives of a worker process on one database file, with
 * models, sources and web played here. The first life is killed while one source hangs, the second
 * while the reducer waits for a model after its first cards, and the third runs to the end. Each
 * kill waits for a state seen in the database or at the model, not for a fixed time. At the end
 * the tables must show one reduction and each notice once.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished, vi } from 'vitest';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { answerWithAssessments } from '#tests/support/standIns/offline/rfpAssessments.ts';
import { startRfpStandIns } from '#tests/support/standIns/rfpStandIns.ts';
import { startWebStandIn } from '#tests/support/standIns/web/webStandIn.ts';
import { kill, PATIENCE_MS, preloadWorkers, ready } from './processes.ts';

/** More than the reducer assesses before it first publishes. Both keyed sources list each of them. */
const NOTICES = Array.from({ length: 14 }, (_, index) => ({
  id: String(100 + index),
  title: `Signs for building ${index}`,
  text: `The town wants aluminium signs made and set up at building ${index}. ${'Work as described. '.repeat(30)}`,
  dueIn: 30,
  naics: '339950',
  state: 'TX',
}));

// The time limit covers several waits, as each life has to start and reach its state before the
// next step.
it(
  'has one reducer publish each notice once, though the process is killed while it collects and while it reduces',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-rfp-scan-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const dbPath = join(folder, 'workspace.db');
    // Opens a connection of its own for each query and closes it even when the query throws, as it
    // does while a table does not exist yet. Read-only, so that the test cannot change what the
    // worker left.
    function rows(query: string): unknown[] {
      const database = new Sqlite(dbPath, { readonly: true });
      try {
        return database.prepare(query).all();
      } finally {
        database.close();
      }
    }
    const cards = () => rows(`SELECT * FROM feed_items WHERE record_type = 'rfp_opportunity'`);
    const until = (query: string, expected: object[]) =>
      vi.waitFor(() => expect(rows(query)).toEqual(expected), { interval: 100 });

    const secondPage = Promise.withResolvers<void>();
    let holdsSecondPage = true;
    const models = await startModelStandIns({
      answer(request) {
        // Friendly answers go out until a card is published. The next request for assessments then
        // stalls, so that the kill meets a reducer which has published some notices and still has
        // others to assess.
        if (!holdsSecondPage || !answerWithAssessments(request) || cards().length === 0)
          return answerFriendly(request);
        secondPage.resolve();
        return [{ stall: true }];
      },
    });
    const [sources, web] = await Promise.all([startRfpStandIns(NOTICES), startWebStandIn()]);
    for (const standIn of [models, sources, web]) onTestFinished(() => standIn.stop());
    const env = { ...web.env, ...models.env, ...sources.env };
    // Three workers are prepared, one for each call of `start` below.
    const nextWorker = preloadWorkers(new URL('rfpScanProcess.ts', import.meta.url), [dbPath], env, 3);
    const start = async () => {
      const worker = nextWorker();
      await ready(worker);
      return worker;
    };

    // Set before the first start, so that the federal collector can finish while the state and
    // local one hangs at its source. The wait below sees just that: one call succeeded, the other
    // still planned.
    sources.trouble('highergov.api', { connection: 'hang' });
    let worker = await start();
    await until(
      `SELECT DISTINCT source_role AS role, call.status FROM rfp_scan_tasks task
       JOIN rfp_scan_source_calls call ON call.task_id = task.id WHERE role <> 'public_web' ORDER BY role`,
      [
        { role: 'federal', status: 'succeeded' },
        { role: 'state_local', status: 'planned' },
      ],
    );
    await kill(worker);

    sources.trouble('highergov.api', undefined);
    worker = await start();
    await secondPage.promise;
    await kill(worker);
    // Read after the kill and before the next start, so that no process adds cards meanwhile.
    const early = cards();

    holdsSecondPage = false;
    worker = await start();
    await until('SELECT lifecycle FROM rfp_scans', [{ lifecycle: 'completed' }]);
    // An empty list means that no run is left open or failed, since every status has to begin with
    // "completed".
    await until(`SELECT status FROM workflow_runs WHERE status NOT LIKE 'completed%'`, []);
    await kill(worker);

    // All runs are listed, so one begun anew by a later life would make a fifth row and fail here.
    expect(rows('SELECT status, error FROM workflow_runs')).toEqual(
      Array.from({ length: 4 }, () => ({ status: 'completed', error: null })),
    );
    // One row shows that the last life took up the reduction it found instead of opening another.
    expect(rows('SELECT stop_reason, lease_generation FROM rfp_scan_reductions')).toEqual([
      { stop_reason: 'all_candidates_settled', lease_generation: 2 },
    ]);
    // Both keyed sources must have delivered, also the one that hung in the first life.
    expect(
      rows(`SELECT DISTINCT source_id FROM rfp_scan_observations WHERE source_id LIKE '%.api'`),
    ).toHaveLength(2);
    // A collector that goes on before its data server is back has nothing to search with.
    const offers = models.requests
      .filter(
        ({ tools, body }) => tools.length > 0 && JSON.stringify(body.messages).includes('only: highergov'),
      )
      .map(({ tools }) => tools.some((name) => name.endsWith('search_rfps')));
    // Fails too if no such collector asked a model at all, as the set would then be empty.
    expect(new Set(offers)).toEqual(new Set([true]));
    // Were all 14 notices out before the second kill, it would have interrupted nothing.
    expect(early.length).toBeLessThan(NOTICES.length);
    expect(cards()).toEqual(expect.arrayContaining(early));
    // Both sides sort as text, so building 10 comes before building 2. A notice stored twice would
    // show as an extra row.
    expect(
      rows(`SELECT title FROM rfp_opportunities WHERE title LIKE 'Signs for building%' ORDER BY title`),
    ).toEqual(
      NOTICES.map(({ title }) => title)
        .toSorted()
        .map((title) => ({ title })),
    );
    // Counts all opportunities, also those beyond the 14 notices, against the cards: a card
    // published twice would make the numbers differ.
    expect(rows('SELECT id FROM rfp_opportunities')).toHaveLength(cards().length);
  },
  5 * PATIENCE_MS,
);
