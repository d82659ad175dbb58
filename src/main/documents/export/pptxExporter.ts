/*
 * Hands a presentation to a worker, checks the shape of its answer, and returns the file's bytes
 * with the warnings.
 */
import { z } from 'zod';
import { runWorkerOnce } from '#main/lib/index.ts';
import type { Presentation } from '#shared/slides/index.ts';

const WrittenSchema = z.object({ bytes: z.instanceof(Uint8Array), warnings: z.array(z.string()) });

/** A presentation as a PowerPoint file. */
export const createPptxExporter = () => ({
  async exportPresentation(
    presentation: Presentation,
    title = '',
  ): Promise<{ buffer: Buffer; warnings: string[] }> {
    const answer = await runWorkerOnce(
      new URL('../../files/slides/pptxWorker.ts', import.meta.url),
      { presentation, title },
      { timeoutMs: 120_000, maxHeapMb: 2048 },
    );
    const { bytes, warnings } = WrittenSchema.parse(answer);
    // Wraps the same memory without copying; offset and length matter because the array may cover
    // only part of its buffer.
    return { buffer: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength), warnings };
  },
});
