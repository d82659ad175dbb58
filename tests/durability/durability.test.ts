/*
 * Submits runs, kills the process that executes them again and again, and finally compares three
 * records: the database, what the shop received and what the owner answered and saw. The shop, the
 * model and the owner live in the test's process, so their memory outlasts every kill. Some kills
 * wait for a trap in the shop, which takes an act and never confirms it; the others come after a
 * random time. When the kills are over, the remaining runs get time to finish before `faultsOf`
 * judges each one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished } from 'vitest';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { actKey, ACTS, playModel, startShop } from './outsideWorld.ts';
import { Owner } from './Owner.ts';
import { kill, KILLS, PATIENCE_MS, preloadWorkers, random, ready, SEED } from './processes.ts';

/**
 * Kills the process that executes runs and starts it again, while an owner answers and approves. Only the model and
 * the shop are played.
 */
const LIFE_MS = 1500;
const MAX_OPEN_RUNS = 6;
const APPROVAL_MODES = ['after', 'auto', 'before', 'auto'] as const;
const TOOLS = [...new Set(ACTS.map(({ tool }) => tool))];

interface StoredRun {
  id: string;
  status: string;
  error: string | null;
  outputs: string;
  question: string | null;
}

/**
 * Any status that begins with `completed` is an end. So is `failed`, though `faultsOf` reports it
 * as a fault.
 */
const isUnfinished = ({ status }: StoredRun) => !status.startsWith('completed') && status !== 'failed';

it(
  'loses no run, no answer and no approved act, and repeats none, however often the process is killed',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-durability-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    /** The next act of this tool is never confirmed: the process is killed between the act and its record. */
    let trap: { tool: string; spring: () => void } | undefined;
    const shop = await startShop((tool) => {
      // The trap is read at the moment of the act, so it catches whichever run uses the tool
      // first. Other acts are confirmed after at most 40 ms.
      if (trap?.tool !== tool) return delay(random() * 40);
      trap.spring();
      return new Promise(() => {});
    });
    onTestFinished(() => shop.stop());
    const models = await startModelStandIns({ answer: (request) => playModel(request, random) });
    onTestFinished(() => models.stop());

    const dbPath = join(folder, 'workspace.db');
    const owner = new Owner(shop.received, random);
    const nextWorker = preloadWorkers(new URL('engineProcess.ts', import.meta.url), [dbPath, shop.url], {
      ...models.env,
      MAX_PARALLEL_RUNS: '3',
    });
    const start = async (isComplete: boolean) => {
      const worker = nextWorker();
      // The owner listens before the process is ready, so that no question asked during the start
      // is lost.
      owner.serve(worker);
      if (isComplete) await ready(worker);
      return worker;
    };
    let worker = await start(true);
    const database = new Sqlite(dbPath, { readonly: true });
    onTestFinished(() => void database.close());
    const stored = database.prepare<[], StoredRun>(
      'SELECT id, status, error, outputs, pending_input AS question FROM workflow_runs',
    );
    const submitted: string[] = [];
    let runs = 0;
    const submit = async () => {
      const runId = `run-${++runs}`;
      // `runs` is raised first, so run-1 gets `auto`, run-2 `before`, run-3 `auto` and run-4
      // `after`.
      await owner.tell({ kind: 'submit', runId, approvalMode: APPROVAL_MODES[runs % 4] ?? 'auto' });
      // Noted only once the process has confirmed that the run is stored. A submission cut off by
      // a kill never gets here and does not count as lost.
      submitted.push(runId);
    };

    for (let kills = 0; kills < KILLS; kills++) {
      // Some kills are aimed at each tool, so that a few are enough; the others fall anywhere.
      const tool = TOOLS[kills % (TOOLS.length * 3)];
      void owner.tell({ kind: 'resumeInterrupted' });
      const open = stored.all().filter(isUnfinished);
      const willUseTool = ({ id }: StoredRun) =>
        ACTS.some((act) => act.tool === tool && !shop.received.has(actKey(id, act.to)));
      // A trap needs a run that has still to use its tool. Where no open run does, another is
      // submitted even above the limit.
      if (open.length < MAX_OPEN_RUNS || (tool && !open.some(willUseTool))) void submit();
      if (tool) {
        const { promise: sprung, resolve: spring } = Promise.withResolvers<void>();
        trap = { tool, spring };
        await Promise.race([sprung, delay(PATIENCE_MS, undefined, { ref: false })]);
      } else {
        await delay(random() * LIFE_MS);
      }
      await kill(worker);
      // Cleared only after the kill, and before the next process can act, which would otherwise be
      // held by the old trap.
      trap = undefined;
      models.requests.length = 0;
      // Some kills fall into the start itself.
      worker = await start(random() < 0.85 || kills === KILLS - 1);
    }

    const deadline = performance.now() + PATIENCE_MS;
    // Past the deadline the loop just ends, and each run still open appears among the faults with
    // its status.
    while (stored.all().some(isUnfinished) && performance.now() < deadline) {
      void owner.tell({ kind: 'resumeInterrupted' });
      await delay(100);
    }
    await kill(worker);

    const ended = stored.all();
    const lost = submitted.filter((runId) => !ended.some(({ id }) => id === runId));
    const faults = ended.flatMap((run) => faultsOf(run, owner, shop.received));
    expect({ lost, faults }).toEqual({ lost: [], faults: [] });
    // Without a refusal, no kill would have fallen between an act and its record in a way that the
    // owner noticed, and the test would have shown little.
    expect(owner.counts.refusals).toBeGreaterThan(0);
    process.stdout.write(
      `${KILLS} kills, seed ${SEED}: ${ended.length} runs, ${shop.received.size} acts, ${JSON.stringify(owner.counts)}\n`,
    );
  },
  3 * PATIENCE_MS + KILLS * 20_000,
);

function faultsOf(run: StoredRun, owner: Owner, received: ReadonlyMap<string, number>): string[] {
  const { id, status, error, outputs, question } = run;
  if (isUnfinished(run)) return [`${id} is still ${status}: ${question ?? error}`];
  if (status === 'failed') return [`${id} failed: ${error}`];
  const answer = String(normalizeOutputItems(JSON.parse(outputs))[0]);
  const stored = owner.colours.get(id);
  // A colour known to be stored is the only right one. Otherwise any that the owner gave will do,
  // as a kill may have hidden which was kept. The full stop in each colour keeps `colour 1.` from
  // being found in `colour 12.`.
  const colours = stored ? [stored] : (owner.answers.get(id) ?? []);
  // A run that showed the owner no result beforehand is compared with itself and so passes.
  const shown = owner.results.get(id) ?? answer;
  return [
    ...(colours.some((colour) => answer.includes(colour))
      ? []
      : [`${id} says "${answer}" for ${colours.join(' or ')}`]),
    ...(shown === answer ? [] : [`${id} delivered "${answer}" after the owner had seen "${shown}"`]),
    ...ACTS.flatMap(({ tool, to }) => {
      const count = received.get(actKey(id, to)) ?? 0;
      // 0 means a lost act and 2 a repeated one; both are faults.
      return count === 1 ? [] : [`${id} did ${tool} to ${to} ${count} times`];
    }),
  ];
}
