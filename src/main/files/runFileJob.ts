import { z } from 'zod';
import { runWorkerOnce, ServiceError, WorkerStopped } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { FileJob } from './fileWorker.ts';
import { READ_HEAP_MB, READ_TIMEOUT_MS } from './limits.ts';
import { REFUSALS, type RefusalReason } from './refusals.ts';

/** A file that cannot be read. The message is one sentence for the owner. */
export class UnreadableFileError extends ServiceError {
  readonly reason: RefusalReason;

  constructor(reason: RefusalReason, options?: ErrorOptions) {
    super('PRECONDITION_FAILED', REFUSALS[reason], options);
    this.reason = reason;
  }
}

const AnswerSchema = z.union([
  z.object({ refused: z.custom<RefusalReason>((reason) => String(reason) in REFUSALS), detail: z.string() }),
  z.object({ result: z.unknown() }),
]);

/** Opens a file in a thread of its own, where it can neither hold up the application nor use up its memory. */
export async function runFileJob<T>(
  job: FileJob,
  resultSchema: z.ZodType<T>,
  signal?: AbortSignal,
): Promise<T> {
  const message = await runWorkerOnce(new URL('./fileWorker.ts', import.meta.url), job, {
    signal,
    timeoutMs: READ_TIMEOUT_MS,
    maxHeapMb: READ_HEAP_MB,
  }).catch((cause: unknown) => {
    signal?.throwIfAborted();
    throw hitLimit(cause) ? new UnreadableFileError('too_large', { cause }) : cause;
  });
  const answer = AnswerSchema.parse(message);
  if ('refused' in answer) throw new UnreadableFileError(answer.refused, { cause: new Error(answer.detail) });
  return resultSchema.parse(answer.result);
}

/** The files of a zip archive by their paths, unless they would add up to more than `maxBytes`. */
export const unpackArchive = (bytes: Uint8Array, maxBytes: number): Promise<Map<string, Uint8Array>> =>
  runFileJob({ bytes, unpackUpTo: maxBytes }, z.map(z.string(), z.instanceof(Uint8Array)));

/** The text of a PDF's first pages, and how many it has. */
export const readPdfPages = (bytes: Uint8Array, pdfPages: number, signal?: AbortSignal) =>
  runFileJob({ bytes, pdfPages }, z.object({ text: z.string(), totalPages: z.int() }), signal);

const hitLimit = (error: unknown) =>
  error instanceof WorkerStopped &&
  (error.reason === 'timed_out' ||
    (isRecord(error.cause) && error.cause.code === 'ERR_WORKER_OUT_OF_MEMORY'));

/**
 * The rows of one sheet as the JSON of a list of records: parsing it would hold up the application.
 * A name wins over the index. A file that cannot be read fails with an `UnreadableFileError`.
 */
export async function readXlsxRows(
  filePath: string,
  sheetIndex: number,
  sheetName?: string,
): Promise<string> {
  const json = await runFileJob({ filePath, sheet: sheetName || sheetIndex }, z.string().nullable());
  if (json === null)
    throw new ServiceError('NOT_FOUND', `Worksheet not found: ${sheetName || `index ${sheetIndex}`}`);
  return json;
}
