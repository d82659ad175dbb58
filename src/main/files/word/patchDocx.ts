import { statSync, writeFileSync } from 'node:fs';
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

export interface PatchedDocx {
  /** The new markdown. */
  content: string;
  fileSize: number;
  /** For each operation the number of parts that it changed. */
  replacements: number[];
  /** Until then the stored file is as it was. */
  replaceFile: () => void;
}

let lastPatch: Promise<unknown> = Promise.resolve();

/**
 * Applies all operations to a Word file of the managed files folder, and gives the result to `store`. Answers a failure
 * when one of them found its text nowhere, or twice in one part.
 */
export function patchDocx<Stored>(
  filePath: string,
  ops: ReplaceTextOp[],
  store: (patched: PatchedDocx) => Stored,
): Promise<Stored | { failure: string }> {
  // One after another, or the later of two patches would write the earlier one's text back.
  const outcome = lastPatch.then(async () => {
    for (;;) {
      const before = stateOf(filePath);
      const answer = await runFileJob({ filePath, patch: ops }, PatchAnswerSchema);
      // The owner has restored an earlier version meanwhile, or saved the file in Word: that is what counts.
      if (stateOf(filePath) !== before) continue;
      if ('failure' in answer) return answer;
      const { bytes, content, replacements } = answer;
      const replaceFile = () =>
        replaceStoredFile(filePath, (draftPath) => writeFileSync(draftPath, bytes, { flush: true }));
      return store({ content: capText(content), fileSize: bytes.length, replacements, replaceFile });
    }
  });
  lastPatch = Promise.allSettled([outcome]);
  return outcome;
}

function stateOf(filePath: string): string {
  const { ino, size, mtimeMs } = statSync(filePath, { throwIfNoEntry: false }) ?? {};
  return `${ino} ${size} ${mtimeMs}`;
}
