import { once } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { WebError } from '../errors.ts';
import type { PageQuality } from './markdownQuality.ts';

/** More than one, so that a page that takes all its time does not hold up the others. */
const MAX_WORKERS = 2;
const WORKER_MEMORY_MB = 768;
const TIMEOUT_MS = 45_000;
/** A worker takes most of a second to start, and pages are mostly read in a row. */
const IDLE_MS = 30_000;

export type PageJob = { html: string; url: string } | { markdown: string };

export interface LinksJob {
  linksOf: string;
  url: string;
}

export interface PageLink {
  href: string;
  /** The text of the row, list item or article around it; else its own. */
  context: string;
}

export interface ReadPage {
  title: string;
  description: string;
  markdownRaw: string;
  markdownClean: string;
  wordCount: number;
  quality: PageQuality;
  qualityReasons: string[];
  /** A reader that runs the page's scripts may find more. */
  isIncomplete: boolean;
}

const idle = new Map<Worker, NodeJS.Timeout>();
const waiting: (() => void)[] = [];
let working = 0;

export const readInWorker = (job: PageJob, signal?: AbortSignal, timeoutMs = TIMEOUT_MS) =>
  inWorker(job, signal, timeoutMs) as Promise<ReadPage>;

/** The links of a page that stay on its host. */
export const readPageLinks = (html: string, url: string, signal?: AbortSignal) =>
  inWorker({ linksOf: html, url }, signal, TIMEOUT_MS) as Promise<PageLink[]>;

async function inWorker(job: PageJob | LinksJob, signal: AbortSignal | undefined, timeoutMs: number) {
  if (working < MAX_WORKERS) working++;
  else await new Promise<void>((start) => waiting.push(start));
  try {
    // Copying megabytes to and from the worker gets turns of its own, apart from decoding and storing them.
    await nextTurn();
    signal?.throwIfAborted();
    return await nextTurn(await ask(takeWorker(), job, signal, timeoutMs));
  } finally {
    const next = waiting.shift();
    if (next) next();
    else working--;
  }
}

function takeWorker(): Worker {
  for (const [worker, timer] of idle) {
    clearTimeout(timer);
    idle.delete(worker);
    return worker;
  }
  const worker = new Worker(new URL('./pageWorker.ts', import.meta.url), {
    resourceLimits: { maxOldGenerationSizeMb: WORKER_MEMORY_MB },
  });
  // Whoever waits for a page hears of the failure; without a listener one between pages would end Tavrin.
  return worker.on('error', () => idle.delete(worker));
}

async function ask(
  worker: Worker,
  job: PageJob | LinksJob,
  signal: AbortSignal | undefined,
  timeoutMs: number,
) {
  const timeLimit = AbortSignal.timeout(timeoutMs);
  try {
    worker.ref();
    worker.postMessage(job);
    const [page] = await once(worker, 'message', {
      signal: AbortSignal.any(signal ? [signal, timeLimit] : [timeLimit]),
    });
    worker.unref();
    idle.set(worker, setTimeout(() => dismiss(worker), IDLE_MS).unref());
    return page as unknown;
  } catch (cause) {
    dismiss(worker);
    signal?.throwIfAborted();
    throw new WebError('unreadable', 'The page is too complex to be read. Try another page.', { cause });
  }
}

function dismiss(worker: Worker): void {
  idle.delete(worker);
  void worker.terminate();
}
