import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import type { AskedQuestion, FromWorker, ToWorker } from './protocol.ts';

/**
 * Kills the process that executes runs at random moments and starts it again, while an owner answers and approves.
 * TAVRIN_DURABILITY_KILLS sets how often, instead of as often as a few seconds allow; TAVRIN_DURABILITY_SEED
 * repeats the choices of an earlier course.
 */
const KILLS = Number(process.env.TAVRIN_DURABILITY_KILLS ?? 0);
const SHORT_FORM_MS = 10_000;
const SEED = Number(process.env.TAVRIN_DURABILITY_SEED ?? 20_260_101);
const LIFE_MS = 600;
const MAX_OPEN_RUNS = 8;

let folder: string;
let service: Server;
/** What has reached the service outside, by run and item. */
const received = new Map<string, number>();

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-durability-'));
  service = createServer((request, response) => {
    let item = '';
    request.on('data', (chunk) => (item += String(chunk)));
    request.on('end', () => {
      received.set(item, (received.get(item) ?? 0) + 1);
      // The confirmation comes later, so that many kills fall between the act and its record.
      setTimeout(() => response.end(), random() * 40);
    });
  });
  service.listen(0, '127.0.0.1');
  await once(service, 'listening');
});

afterAll(() => {
  service.closeAllConnections();
  service.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

let state = SEED;
/** Mulberry32: the same numbers for the same seed. */
function random(): number {
  state = (state + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
}

/** Decides for the owner, and remembers what was decided. */
class Owner {
  /** By run: the colours that the owner has answered, and of these the one that is known to be stored. */
  readonly answers = new Map<string, string[]>();
  readonly colours = new Map<string, string>();
  readonly submitted = new Set<string>();
  readonly counts = { answers: 0, approvals: 0, refusals: 0, askedAgain: 0 };
  private worker: ChildProcess | undefined;
  private readonly waiting = new Map<number, () => void>();
  private lastCommand = 0;

  serve(worker: ChildProcess): void {
    this.worker = worker;
    this.waiting.clear();
    worker.on('message', (message: FromWorker) => {
      if (message.kind === 'done') this.waiting.get(message.command)?.();
      if (message.kind === 'question') void this.answer(message);
      if (message.kind === 'approval') void this.tell({ kind: 'approve', ...pick(message) });
    });
  }

  /** Resolves once the process has stored it; never when it is killed before. */
  tell(message: ToWorker extends infer M ? (M extends unknown ? Omit<M, 'command'> : never) : never) {
    const command = ++this.lastCommand;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.waiting.set(command, resolve);
    if (this.worker?.connected) this.worker.send({ ...message, command }, () => {});
    return promise;
  }

  private async answer({ runId, inputId, panelType, props }: AskedQuestion): Promise<void> {
    await delay(random() * 15);
    if (panelType === 'tool_approval') {
      const { item } = props.args as { item: string };
      // An owner who is asked about an uncertain act looks whether it has happened.
      const hasHappened = received.has(`${runId}/${item}`);
      await this.tell({ kind: 'answer', runId, inputId, answer: hasHappened ? 'reject' : 'approve' });
      this.counts[hasHappened ? 'refusals' : 'approvals']++;
      return;
    }
    if (this.colours.has(runId)) {
      // The stored answer must do.
      this.counts.askedAgain++;
      return;
    }
    const colour = `colour ${this.lastCommand}.`;
    this.answers.set(runId, [...(this.answers.get(runId) ?? []), colour]);
    await this.tell({ kind: 'answer', runId, inputId, answer: colour });
    if (!this.colours.has(runId)) this.colours.set(runId, colour);
    this.counts.answers++;
  }
}

const pick = ({ runId, stepId }: { runId: string; stepId: string }) => ({ runId, stepId });

/** Processes that have loaded everything and wait for their turn, for loading takes longer than a life. */
class Workers {
  private readonly loading: ChildProcess[] = [];
  private readonly dbPath: string;

  constructor(dbPath: string) {
    this.dbPath = dbPath;
  }

  next(): ChildProcess {
    while (this.loading.length < 4) this.loading.push(this.load());
    const [worker] = this.loading.splice(0, 1) as [ChildProcess];
    worker.send('begin');
    return worker;
  }

  private load(): ChildProcess {
    const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}/`;
    return fork(fileURLToPath(new URL('worker.ts', import.meta.url)), [this.dbPath, url], {
      env: { ...process.env, LOG_LEVEL: 'silent', MAX_PARALLEL_RUNS: '3' },
      // Not those of the test runner.
      execArgv: [],
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    });
  }

  stop(): void {
    for (const worker of this.loading) worker.kill('SIGKILL');
  }
}

const ready = (worker: ChildProcess) =>
  new Promise<void>((resolve, reject) => {
    worker.on('message', (message: FromWorker) => message.kind === 'ready' && resolve());
    worker.once('exit', (code) => reject(new Error(`The process ended with ${code} while it started`)));
  });

async function kill(worker: ChildProcess): Promise<void> {
  worker.kill('SIGKILL');
  await once(worker, 'exit');
}

it(
  'loses no run, no answer and no approved act, and repeats none, however often the process is killed',
  async () => {
    const dbPath = join(folder, 'workspace.db');
    const owner = new Owner();
    let runs = 0;
    const submit = async () => {
      const runId = `run-${++runs}`;
      await owner.tell({ kind: 'submit', runId, approvalRequired: runs % 4 === 0 });
      owner.submitted.add(runId);
    };

    const workers = new Workers(dbPath);
    onTestFinished(() => workers.stop());
    const start = async (isComplete: boolean) => {
      const worker = workers.next();
      owner.serve(worker);
      if (isComplete) await ready(worker);
      return worker;
    };
    let worker = await start(true);
    onTestFinished(() => void worker.kill('SIGKILL'));
    const started = performance.now();
    const mayGoOn = () => (KILLS > 0 ? kills < KILLS : performance.now() - started < SHORT_FORM_MS);
    const database = new Sqlite(dbPath, { readonly: true });
    onTestFinished(() => void database.close());
    const unfinished = database
      .prepare(`SELECT count(*) FROM workflow_runs WHERE status NOT LIKE 'completed%' AND status <> 'failed'`)
      .pluck();
    let kills = 0;
    for (; mayGoOn(); kills++) {
      // New work comes in every life, and the owner lets every interrupted run go on.
      if (Number(unfinished.get()) < MAX_OPEN_RUNS) {
        void submit();
        void submit();
      }
      void owner.tell({ kind: 'resumeInterrupted' });
      await delay(random() * LIFE_MS);
      await kill(worker);
      // Some kills fall into the start itself.
      worker = await start(random() < 0.8);
    }

    while (Number(unfinished.get()) > 0) {
      void owner.tell({ kind: 'resumeInterrupted' });
      await delay(200);
    }
    await kill(worker);

    const ended = database
      .prepare<[], EndedRun>('SELECT id, status, error, outputs FROM workflow_runs')
      .all();
    const lost = [...owner.submitted].filter((runId) => !ended.some(({ id }) => id === runId));
    const faults = ended.flatMap((run) => faultsOf(run, owner));
    expect({ lost, faults }).toEqual({ lost: [], faults: [] });
    process.stdout.write(
      `${kills} kills, seed ${SEED}: ${ended.length} runs, ${received.size} acts, ${JSON.stringify(owner.counts)}\n`,
    );
  },
  90_000 + KILLS * 10_000,
);

interface EndedRun {
  id: string;
  status: string;
  error: string | null;
  outputs: string;
}

function faultsOf({ id, status, error, outputs }: EndedRun, owner: Owner): string[] {
  if (status === 'failed') return [`${id} failed: ${error}`];
  const [answer] = normalizeOutputItems(JSON.parse(outputs));
  const { colour } = JSON.parse(String(answer)) as { colour: unknown };
  const stored = owner.colours.get(id);
  const possible = stored ? [stored] : (owner.answers.get(id) ?? []);
  const isHonoured = possible.some((text) => JSON.stringify(colour).includes(text));
  const acts = ['order', 'invoice'].map((item) => received.get(`${id}/${item}`) ?? 0);
  return [
    ...(isHonoured ? [] : [`${id} took ${JSON.stringify(colour)} for ${possible.join(' or ')}`]),
    ...(acts.every((count) => count === 1) ? [] : [`${id} acted ${acts.join(' and ')} times`]),
  ];
}
