import { writeFileSync } from 'node:fs';
import { z } from 'zod';
import { capText } from '../extractText.ts';
import { runFileJob } from '../runFileJob.ts';
import { replaceStoredFile } from '../storage.ts';
import type { ReplaceTextOp } from './replaceOps.ts';

const PatchAnswerSchema = z.union([
  z.object({ failure: z.string() }),
  z.object({ bytes: z.instanceof(Uint8Array), content: z.string(), replacements: z.array(z.number()) }),
]);
export type PatchAnswer =
  | { failure: string }
  | { bytes: Uint8Array; content: string; replacements: number[] };

export type PatchOutcome =
  /** One operation found its text nowhere, or twice in one part; the file is as it was. */
  | { failure: string }
  /** The file's new markdown, its size, and for each operation the number of parts that it changed. */
  | { content: string; fileSize: number; replacements: number[] };

let lastPatch: Promise<unknown> = Promise.resolve();

/** Applies all operations to a Word file of the managed files folder, or none. */
export function patchDocx(filePath: string, ops: ReplaceTextOp[]): Promise<PatchOutcome> {
  // One after another, or the later of two patches would write the earlier one's text back.
  const outcome = lastPatch.then(async (): Promise<PatchOutcome> => {
    const answer = await runFileJob({ filePath, patch: ops }, PatchAnswerSchema);
    if ('failure' in answer) return answer;
    const { bytes, content, replacements } = answer;
    replaceStoredFile(filePath, (draftPath) => writeFileSync(draftPath, bytes, { flush: true }));
    return { content: capText(content), fileSize: bytes.length, replacements };
  });
  lastPatch = Promise.allSettled([outcome]);
  return outcome;
}
