/** Text that other parts of the document refer to: such a document is only understood as a whole. */
const DEFINITION = /^[ \t>*+-]*\[[^\]\n]+\]:/m;

export interface Block {
  /** Where it begins; stays the same while the text grows. */
  start: number;
  text: string;
}

/**
 * Cuts a growing markdown text where more text can no longer change what stands before, so that a long
 * answer is not read again from its start for every few words that arrive.
 */
export function createBlockSplitter() {
  let known = '';
  let cuts: number[] = [0];

  return {
    split(text: string): Block[] {
      const last = cuts.at(-1) ?? 0;
      if (!text.startsWith(known.slice(0, last)) || DEFINITION.test(text)) cuts = [0];
      known = text;
      return cuts.map((start, index) => ({ start, text: text.slice(start, cuts[index + 1]) }));
    },

    /** Told where the last part begins of what was read from `start` on. */
    learn(start: number, lastPart: number): void {
      if (start !== cuts.at(-1)) return;
      const cut = known.lastIndexOf('\n', start + lastPart - 1) + 1;
      // A line that is still coming may yet turn out to belong to what stands before.
      if (cut > start && known.includes('\n', start + lastPart)) cuts = [...cuts, cut];
    },
  };
}
