/*
 * Times what one keystroke costs in a document of 500 blocks: the blocks are serialized and
 * `makeDraft` gets the new text together with the unedited one. This is repeated for 101 different
 * edits, and the middle time is reported.
 */
import { serializeBlocks } from '#renderer/documents/editor/storedBlocks.ts';
import { makeDraft } from '#renderer/documents/session/makeDraft.ts';
import type { Figure } from './measuring.ts';

const BLOCKS = 500;
const KEYS = 101;

const paragraph = (id: number, text: string) => ({
  id: `block-${id}`,
  type: 'paragraph',
  props: { textColor: 'default', backgroundColor: 'default', textAlignment: 'left' },
  content: [
    { type: 'text', text: 'Sixteen letters, cut from brushed brass. '.repeat(5), styles: {} },
    { type: 'text', text, styles: { bold: true } },
  ],
  children: [],
});

/** What a key costs from the editor's blocks to the session's draft. The editor's own drawing is left out. */
export async function run(): Promise<Figure[]> {
  const blocks = Array.from({ length: BLOCKS }, (_, id) => paragraph(id, 'As it was'));
  const clean = serializeBlocks(blocks)!.text;
  const times = Array.from({ length: KEYS }, (_, key) => {
    // `with` copies the array and replaces the middle block, so the other 499 stay the same
    // objects and each edit starts from the original text.
    const edited = blocks.with(BLOCKS / 2, paragraph(BLOCKS / 2, `Typed ${key}`));
    const start = performance.now();
    makeDraft(serializeBlocks(edited)!.text, clean, 'document');
    return performance.now() - start;
  }).sort((a, b) => a - b);
  // With an odd number of times, index 50 has as many below it as above.
  return [{ name: 'editor: one change among 500 blocks', value: times[KEYS >> 1]!, unit: 'ms', limit: 16 }];
}
