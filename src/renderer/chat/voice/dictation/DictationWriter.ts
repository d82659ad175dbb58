/** The text box that is dictated into. */
interface DictationBox {
  getText: () => string;
  setText: (text: string) => void;
}

export interface DictationWrite {
  text: string;
  /** Where the dictated words begin that may still change; the end of the text when there are none. */
  pendingStart: number;
}

/** Puts dictated words behind a text. */
function joinDictation(base: string, words: string): string {
  return words === '' || base === '' || /\s$/.test(base) ? base + words : `${base} ${words}`;
}

/** Writes a growing transcript into a text box, around whatever the owner types meanwhile. */
export class DictationWriter {
  private readonly io: DictationBox;
  /** What of the transcript stood in the box already when the owner last changed it. */
  private anchor = '';
  private edited = false;
  private lastWritten: string | null = null;
  private lastSpoken = '';
  private readonly original: string;
  /** What the dictated words follow. */
  private base: string;

  constructor(io: DictationBox) {
    this.io = io;
    this.original = io.getText();
    this.base = this.original;
  }

  /** Takes the whole transcript so far. */
  write(spoken: string): DictationWrite {
    const current = this.io.getText();
    if (this.lastWritten !== null && current !== this.lastWritten) {
      this.base = current;
      this.anchor = this.lastSpoken;
      this.edited = true;
    }
    // Words were revised that the owner has seen and worked with: those are theirs now.
    if (!spoken.startsWith(this.anchor)) {
      this.lastWritten = current;
      return { text: current, pendingStart: current.length };
    }
    const words = spoken.slice(this.anchor.length).trim();
    const text = joinDictation(this.base, words);
    if (text !== current) this.io.setText(text);
    this.lastWritten = text;
    this.lastSpoken = spoken;
    return { text, pendingStart: text.length - words.length };
  }

  /** Takes the dictated words out again. */
  revert(): void {
    if (this.lastWritten === null) return;
    const current = this.io.getText();
    if (!this.edited && current === this.lastWritten) return this.io.setText(this.original);

    const words = this.lastSpoken.trim();
    const at = words === '' ? -1 : current.lastIndexOf(words);
    if (at === -1) return;
    const before = current.slice(0, at).replace(/[ \t]+$/, '');
    const after = current.slice(at + words.length).replace(/^[ \t]+/, '');
    const needsBlank = before !== '' && after !== '' && !/\s$/.test(before);
    this.io.setText(before + (needsBlank ? ' ' : '') + after);
  }
}

/** The text before the dictated words that may still change, and those; null when the text has moved on. */
export function splitDictationPreview(
  value: string,
  preview: DictationWrite | null,
): { committed: string; pending: string } | null {
  if (!preview || preview.text !== value || preview.pendingStart >= value.length) return null;
  return { committed: value.slice(0, preview.pendingStart), pending: value.slice(preview.pendingStart) };
}
