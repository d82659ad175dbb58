import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished } from 'vitest';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { actKey, ACTS, playModel, startShop } from './outsideWorld.ts';
import { Owner } from './Owner.ts';
import type { FromWorker } from './protocol.ts';

/**
 * Kills the process that executes runs and starts it again, while an owner answers and approves. Only the model and
 * the shop are played. TAVRIN_DURABILITY_KILLS sets how often; TAVRIN_DURABILITY_SEED varies the choices.
 */
const KILLS = Number(process.env.TAVRIN_DURABILITY_KILLS ?? 4);
const SEED = Number(process.env.TAVRIN_DURABILITY_SEED ?? 20_260_101);
const LIFE_MS = 1500;
const MAX_OPEN_RUNS = 6;
/** For a run that is stuck, not for a machine that is slow. */
const PATIENCE_MS = 60_000;
const APPROVAL_MODES = ['after', 'auto', 'before', 'auto'] as const;
const TOOLS = [...new Set(ACTS.map(({ tool }) => tool))];

let state = SEED;
/** Mulberry32: the same numbers for the same seed. */
function random(): number {
  state = (state + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
}

/** Processes that have loaded everything and wait for their turn, for loading takes longer than a life. */
function preloadWorkers(args: string[], env: NodeJS.ProcessEnv): () => ChildProcess {
  const loading: ChildProcess[] = [];
  const alive = new Set<ChildProcess>();
  let needed = KILLS + 1;
  onTestFinished(async () => {
    await Promise.all([...alive].map(kill));
  });
  return () => {
    for (; loading.length < 4 && needed > 0; needed--) {
      const worker = fork(fileURLToPath(new URL('worker.ts', import.meta.url)), args, {
        env: { ...process.env, ...env, MAX_PARALLEL_RUNS: '3' },
        // Not those of the test runner.
        execArgv: [],
        stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      });
      loading.push(worker);
      alive.add(worker.once('exit', () => alive.delete(worker)));
    }
    const [worker] = loading.splice(0, 1) as [ChildProcess];
    worker.send('begin');
    return worker;
  };
}

const ready = (worker: ChildProcess) =>
  new Promise<void>((resolve, reject) => {
    worker.on('message', (message: FromWorker) => message.kind === 'ready' && resolve());
    worker.once('exit', (code) => reject(new Error(`The process ended with ${code} while it started`)));
  });

async function kill(worker: ChildProcess): Promise<void> {
  if (!worker.kill('SIGKILL')) throw new Error(`The process has ended by itself with ${worker.exitCode}`);
  await once(worker, 'exit');
}

interface StoredRun {
  id: string;
  status: string;
  error: string | null;
  outputs: string;
  question: string | null;
}

const isUnfinished = ({ status }: StoredRun) => !status.startsWith('completed') && status !== 'failed';

it(
  'loses no run, no answer and no approved act, and repeats none, however often the process is killed',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-durability-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    /** The next act of this tool is never confirmed: the process is killed between the act and its record. */
    let trap: { tool: string; spring: () => void } | undefined;
    const shop = await startShop((tool) => {
      if (trap?.tool !== tool) return delay(random() * 40);
      trap.spring();
      return new Promise(() => {});
    });
    onTestFinished(() => shop.stop());
    const models = await startModelStandIns({ answer: (request) => playModel(request, random) });
    onTestFinished(() => models.stop());

    const dbPath = join(folder, 'workspace.db');
    const owner = new Owner(shop.received, random);
    const nextWorker = preloadWorkers([dbPath, shop.url], models.env);
    const start = async (isComplete: boolean) => {
      const worker = nextWorker();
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
      await owner.tell({ kind: 'submit', runId, approvalMode: APPROVAL_MODES[runs % 4] ?? 'auto' });
      submitted.push(runId);
    };

    for (let kills = 0; kills < KILLS; kills++) {
      // Some kills are aimed at each tool, so that a few are enough; the others fall anywhere.
      const tool = TOOLS[kills % (TOOLS.length * 3)];
      void owner.tell({ kind: 'resumeInterrupted' });
      const open = stored.all().filter(isUnfinished);
      const willUseTool = ({ id }: StoredRun) =>
        ACTS.some((act) => act.tool === tool && !shop.received.has(actKey(id, act.to)));
      if (open.length < MAX_OPEN_RUNS || (tool && !open.some(willUseTool))) void submit();
      if (tool) {
        const { promise: sprung, resolve: spring } = Promise.withResolvers<void>();
        trap = { tool, spring };
        await Promise.race([sprung, delay(PATIENCE_MS, undefined, { ref: false })]);
      } else {
        await delay(random() * LIFE_MS);
      }
      await kill(worker);
      trap = undefined;
      models.requests.length = 0;
      // Some kills fall into the start itself.
      worker = await start(random() < 0.85 || kills === KILLS - 1);
    }

    const deadline = performance.now() + PATIENCE_MS;
    while (stored.all().some(isUnfinished) && performance.now() < deadline) {
      void owner.tell({ kind: 'resumeInterrupted' });
      await delay(100);
    }
    await kill(worker);

    const ended = stored.all();
    const lost = submitted.filter((runId) => !ended.some(({ id }) => id === runId));
    const faults = ended.flatMap((run) => faultsOf(run, owner, shop.received));
    expect({ lost, faults }).toEqual({ lost: [], faults: [] });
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
  const colours = stored ? [stored] : (owner.answers.get(id) ?? []);
  const shown = owner.results.get(id) ?? answer;
  return [
    ...(colours.some((colour) => answer.includes(colour))
      ? []
      : [`${id} says "${answer}" for ${colours.join(' or ')}`]),
    ...(shown === answer ? [] : [`${id} delivered "${answer}" after the owner had seen "${shown}"`]),
    ...ACTS.flatMap(({ tool, to }) => {
      const count = received.get(actKey(id, to)) ?? 0;
      return count === 1 ? [] : [`${id} did ${tool} to ${to} ${count} times`];
    }),
  ];
}
