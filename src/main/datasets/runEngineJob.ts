import { type ChildProcess, fork } from 'node:child_process';
import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import type { EngineJob } from './engine/engineProgram.ts';
import { MAX_ENGINE_PROCESSES } from './limits.ts';

const log = createLogger('datasets');

const STOPPED = 'The work on the data was stopped before it finished.';
const DIED = 'The data engine gave up, probably for lack of memory. Work on fewer rows or smaller values.';
const KEPT_COMPLAINT_CHARS = 2000;

const AnswerSchema = z.union([z.object({ error: z.string() }), z.object({ json: z.string() })]);

export interface JobOptions {
  timeoutMs: number;
  signal?: AbortSignal | undefined;
}

const running = new Set<ChildProcess>();
const waiting: (() => void)[] = [];
let placesTaken = 0;

/**
 * Does one job in a process of its own. Only a process can be stopped in the middle of any statement, and gives
 * all its memory back. It is gone, and its files are closed, when this settles.
 */
export async function runEngineJob<T>(
  job: EngineJob,
  resultSchema: z.ZodType<T>,
  options: JobOptions,
): Promise<T> {
  if (placesTaken < MAX_ENGINE_PROCESSES) placesTaken++;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    const answer = AnswerSchema.parse(await askProcess(job, options));
    if ('error' in answer) throw new Error(answer.error);
    return resultSchema.parse(JSON.parse(answer.json));
  } finally {
    const next = waiting.shift();
    if (next) next();
    else placesTaken--;
  }
}

export function stopEngineJobs(): void {
  for (const child of running) child.kill('SIGKILL');
}

function askProcess(job: EngineJob, { timeoutMs, signal }: JobOptions): Promise<unknown> {
  if (signal?.aborted) return Promise.resolve({ error: STOPPED });
  const cache = getCompileCacheDir();
  const child = fork(new URL('./engine/engineProgram.ts', import.meta.url), {
    env: { ...process.env, ...(cache && { NODE_COMPILE_CACHE: dirname(cache) }) },
    execArgv: [],
    serialization: 'advanced',
    // Nothing is ever written to its input: the end of that tells it that Tavrin is gone.
    stdio: ['pipe', 'ignore', 'pipe', 'ipc'],
  });
  running.add(child);

  let answer: unknown;
  let complaint = '';
  const endWith = (message: unknown) => {
    answer ??= message;
    child.kill('SIGKILL');
  };
  const abort = () => endWith({ error: STOPPED });
  const tooLong = `The query ran longer than ${timeoutMs / 1000} seconds and was stopped. Narrow or simplify it.`;
  const timer = setTimeout(endWith, timeoutMs, { error: tooLong });
  signal?.addEventListener('abort', abort);
  child.stderr?.on(
    'data',
    (text: Buffer) => (complaint = (complaint + text.toString()).slice(-KEPT_COMPLAINT_CHARS)),
  );
  child.on('message', endWith);
  child.on('error', (err) => {
    log.warn({ err }, 'The data engine could not be started');
    endWith({ error: 'The data engine could not be started. Try again in a moment.' });
  });
  // When sending fails the process has ended, which is told below.
  if (child.connected) child.send(job, () => {});

  return new Promise((resolve) => {
    child.once('close', (code, killedBy) => {
      running.delete(child);
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
      if (!answer && !child.killed) log.warn({ code, killedBy, complaint }, 'The data engine ended unasked');
      resolve(answer ?? { error: child.killed ? STOPPED : DIED });
    });
  });
}
