/** The thread in which files are opened. It loads the one reader that its job needs. */
import { readFileSync, statSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import type { Extraction, FileFormat } from './formats.ts';
import { MAX_IMPORT_BYTES } from './limits.ts';
import { Refusal } from './refusals.ts';
import type { ReplaceTextOp } from './word/replaceOps.ts';

/**
 * A job pairs one source, a path or the bytes themselves, with one task. loadWork tells the tasks
 * apart by which key is present, so a new task needs a key of its own and a branch there.
 */
export type FileJob = ({ filePath: string } | { bytes: Uint8Array }) &
  (
    | { unpackUpTo: number }
    | { extract: FileFormat }
    | { patch: ReplaceTextOp[] }
    | { sheet: number | string }
    | { pictureUrl: string }
    | { workbookText: true }
    | { pdfPages: number }
  );

/**
 * Each value is a function, so a reader's module loads when its entry is called and not when this
 * table is built. The Record type makes the compiler demand an entry for a new format.
 */
const extractors: Record<FileFormat, () => Promise<(bytes: Buffer) => Extraction | Promise<Extraction>>> = {
  pdf: async () => (await import('./reading/extractPdf.ts')).extractPdf,
  docx: async () => (await import('./reading/extractDocx.ts')).extractDocx,
  xlsx: async () => (await import('./reading/extractXlsx.ts')).extractXlsx,
  pptx: async () => (await import('./slides/importPptx.ts')).extractPptx,
  html: async () => (await import('./reading/extractHtml.ts')).extractHtml,
};

async function loadWork(job: FileJob): Promise<(bytes: Buffer) => unknown> {
  if ('extract' in job) return extractors[job.extract]();
  if ('unpackUpTo' in job) {
    const { openPackage } = await import('./office/officePackage.ts');
    // With undefined, openPackage falls back to its default filter, which wants every part.
    return (bytes) => openPackage(bytes, undefined, job.unpackUpTo);
  }
  if ('pdfPages' in job) {
    const { firstPdfPages } = await import('./reading/extractPdf.ts');
    return (bytes) => firstPdfPages(bytes, job.pdfPages);
  }
  if ('sheet' in job) {
    const { sheetRecords } = await import('./reading/sheetRecords.ts');
    return (bytes) => sheetRecords(bytes, job.sheet);
  }
  if ('pictureUrl' in job) {
    const { readWordBlocks } = await import('./word/readWordBlocks.ts');
    return (bytes) => readWordBlocks(bytes, job.pictureUrl);
  }
  if ('workbookText' in job) return (await import('./reading/extractXlsx.ts')).workbookTextOf;
  // The patch job has no test of its own: it is what remains once the other keys are ruled out.
  const { patchPackage } = await import('./word/patchPackage.ts');
  return (bytes) => patchPackage(bytes, job.patch);
}

function readBytes(filePath: string): Buffer {
  try {
    const status = statSync(filePath);
    // Reading a pipe or a device would never end.
    if (!status.isFile()) throw new Refusal('missing');
    // The size is checked before the read, so a file over the limit is not loaded into memory. A
    // file of exactly the limit passes.
    if (status.size > MAX_IMPORT_BYTES) throw new Refusal('too_large');
    return readFileSync(filePath);
  } catch (cause) {
    // The two refusals thrown above keep their reason; a failure of statSync or readFileSync
    // becomes 'missing', with the system's error as its cause.
    throw cause instanceof Refusal ? cause : new Refusal('missing', { cause });
  }
}

const job = workerData as FileJob;
// Outside the guard: a reader that does not load is no fault of the file.
const work = await loadWork(job);
try {
  const bytes = 'bytes' in job ? Buffer.from(job.bytes) : readBytes(job.filePath);
  // The await keeps a rejected promise of a reader inside this try, so it is answered with a
  // refusal too.
  parentPort?.postMessage({ result: await work(bytes) });
} catch (error) {
  const refusal = error instanceof Refusal ? error : new Refusal('damaged', { cause: error });
  const detail = refusal.cause instanceof Error ? refusal.cause.message : refusal.reason;
  parentPort?.postMessage({ refused: refusal.reason, detail });
}
