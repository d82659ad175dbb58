import { type ChildProcess, fork } from 'node:child_process';
import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import type { EngineAnswer, EngineJob } from './engine/engineProgram.ts';
import { IDLE_PROCESS_MS, MAX_ENGINE_PROCESSES } from './limits.ts';

const log = createLogger('datasets');

const STOPPED = 'The work on the data was stopped before it finished.';
const DIED = 'The data engine gave up, probably for lack of memory. Work on fewer rows or smaller values.';
const KEPT_COMPLAINT_CHARS = 2000;

const AnswerSchema = z.union([
  z.object({ error: z.string() }),
  z.object({ json: z.string(), isReady: z.boolean() }),
]);

export interface JobOptions {
  timeoutMs: number;
  signal?: AbortSignal | undefined;
}

const running = new Set<ChildProcess>();
/** The last one that has answered, kept for the next job: to start one takes longer than most queries. */
let idle: ChildProcess | undefined;
let idleTimer: NodeJS.Timeout | undefined;
const waiting: (() => void)[] = [];
let placesTaken = 0;

/**
 * Does one job in a process that does nothing else meanwhile. Only a process can be stopped in the middle of any
 * statement, and gives all its memory back. Its files are closed when this settles, and unless it may do the next job
 * it is gone.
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

function startProcess(): ChildProcess {
  const cache = getCompileCacheDir();
  const child = fork(new URL('./engine/engineProgram.ts', import.meta.url), {
    env: { ...process.env, ...(cache && { NODE_COMPILE_CACHE: dirname(cache) }) },
    execArgv: [],
    serialization: 'advanced',
    // Nothing is ever written to its input: the end of that tells it that Tavrin is gone.
    stdio: ['pipe', 'ignore', 'pipe', 'ipc'],
  });
  running.add(child);
  child.once('close', () => running.delete(child));
  return child;
}

/** Whether it keeps Tavrin from ending. */
function holdOpen(child: ChildProcess, holds: boolean): void {
  for (const part of [child, child.channel, child.stdin, child.stderr] as (ChildProcess | null)[]) {
    if (holds) part?.ref();
    else part?.unref();
  }
}

function takeProcess(): ChildProcess {
  const kept = idle;
  clearTimeout(idleTimer);
  idle = undefined;
  if (!kept?.connected) return startProcess();
  holdOpen(kept, true);
  return kept;
}

function keepProcess(child: ChildProcess): void {
  endIdleProcess();
  idle = child;
  holdOpen(child, false);
  idleTimer = setTimeout(endIdleProcess, IDLE_PROCESS_MS).unref();
}

function endIdleProcess(): void {
  clearTimeout(idleTimer);
  idle?.kill('SIGKILL');
  idle = undefined;
}

function askProcess(job: EngineJob, { timeoutMs, signal }: JobOptions): Promise<unknown> {
  if (signal?.aborted) return Promise.resolve({ error: STOPPED });
  const child = takeProcess();
  const { promise, resolve } = Promise.withResolvers<unknown>();

  let answer: unknown;
  let complaint = '';
  const endWith = (message: unknown) => {
    answer ??= message;
    child.kill('SIGKILL');
  };
  const listeners = {
    message(message: EngineAnswer) {
      if (answer || 'error' in message || !message.isReady) return endWith(message);
      settle(message);
      keepProcess(child);
    },
    error(err: Error) {
      log.warn({ err }, 'The data engine could not be started');
      endWith({ error: 'The data engine could not be started. Try again in a moment.' });
    },
    close(code: number | null, killedBy: string | null) {
      if (!answer && !child.killed) log.warn({ code, killedBy, complaint }, 'The data engine ended unasked');
      settle(answer ?? { error: child.killed ? STOPPED : DIED });
    },
  };
  const complain = (text: Buffer) => (complaint = (complaint + text.toString()).slice(-KEPT_COMPLAINT_CHARS));
  const abort = () => endWith({ error: STOPPED });
  const tooLong = `The query ran longer than ${timeoutMs / 1000} seconds and was stopped. Narrow or simplify it.`;
  const timer = setTimeout(endWith, timeoutMs, { error: tooLong });
  const settle = (settled: unknown) => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
    child.stderr?.off('data', complain);
    for (const [name, listener] of Object.entries(listeners)) child.off(name, listener);
    resolve(settled);
  };

  signal?.addEventListener('abort', abort);
  child.stderr?.on('data', complain);
  for (const [name, listener] of Object.entries(listeners)) child.on(name, listener);
  // When sending fails the process has ended, which is told above.
  if (child.connected) child.send(job, () => {});
  return promise;
}
