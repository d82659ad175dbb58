import { z } from 'zod';
import { runWorkerOnce } from '#main/lib/index.ts';
import type { SpreadsheetContent } from '#shared/spreadsheets/index.ts';

const WrittenSchema = z.object({
  bytes: z.instanceof(Uint8Array),
  sheetNames: z.array(z.string()),
  hasOutwardFormulas: z.boolean(),
});

/** An Excel file, and the names that its sheets got. A large one takes seconds, so a worker writes it. */
export async function writeWorkbook(content: SpreadsheetContent): Promise<z.infer<typeof WrittenSchema>> {
  const program = new URL('./workbookWorker.ts', import.meta.url);
  return WrittenSchema.parse(await runWorkerOnce(program, content, { timeoutMs: 120_000, maxHeapMb: 2048 }));
}
