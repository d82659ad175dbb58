import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { ServiceError } from '#main/lib/index.ts';
import { EMPTY_CONTENT, type StoredContent } from './storedContent.ts';

const TIMEOUT_MS = 180_000;
const WORKER_MEMORY_MB = 2048;
/** The worker takes a second to start, and a folder's notes come in a row. */
const IDLE_MS = 10_000;

let idle: { worker: Worker; timer: NodeJS.Timeout } | undefined;
let queue: Promise<unknown> = Promise.resolve();

/**
 * The content columns for the text of a file or a page. It is converted in another thread, one text at a
 * time: a long one takes seconds.
 */
export function convertText(text: string): Promise<StoredContent> {
  if (text.trim() === '') return Promise.resolve(EMPTY_CONTENT);
  const converted = queue.then(() => convertInWorker(text));
  queue = converted.catch(() => {});
  return converted;
}

async function convertInWorker(text: string): Promise<StoredContent> {
  clearTimeout(idle?.timer);
  const worker = idle?.worker ?? startWorker();
  idle = undefined;
  try {
    worker.ref();
    worker.postMessage(text, []);
    const [content] = await once(worker, 'message', { signal: AbortSignal.timeout(TIMEOUT_MS) });
    worker.unref();
    idle = { worker, timer: setTimeout(() => dismiss(worker), IDLE_MS).unref() };
    return { content: content as string, contentFormat: 'blocknote' };
  } catch (cause) {
    dismiss(worker);
    const message = 'This text is too long or too intricate to be read: split it into smaller files.';
    throw new ServiceError('PRECONDITION_FAILED', message, { cause });
  }
}

function startWorker(): Worker {
  const worker = new Worker(new URL('../../lib/documents/convertWorker.ts', import.meta.url), {
    resourceLimits: { maxOldGenerationSizeMb: WORKER_MEMORY_MB },
  });
  // Without a listener, a failure between two texts would end Tavrin.
  return worker.on('error', () => dismiss(worker));
}

function dismiss(worker: Worker): void {
  if (idle?.worker === worker) idle = undefined;
  void worker.terminate();
}
