import type { INumberingOptions } from 'docx';
import { HALF_INCH } from './typography.ts';

export const MAX_LIST_LEVEL = 8;

/** How one list is numbered, on all its levels. */
const orderedListNumberingConfig = (
  reference: string,
  start: number,
): INumberingOptions['config'][number] => ({
  reference,
  levels: Array.from({ length: MAX_LIST_LEVEL + 1 }, (_, level) => ({
    level,
    start,
    format: 'decimal',
    text: `%${level + 1}.`,
    alignment: 'left',
    suffix: 'space',
    style: { paragraph: { indent: { left: HALF_INCH * (level + 1), hanging: HALF_INCH / 2 } } },
  })),
});

/** The numbered lists of one document. Each has a definition of its own: Word counts on through lists that share one. */
export class NumberedLists {
  readonly #starts: number[] = [];
  readonly #lastOfLevel = new Map<number, { reference: string; next: number }>();

  /** The numbering of a list's items. A list that begins where the last one ended goes on counting. */
  add(level: number, start: number, itemCount: number) {
    const last = this.#lastOfLevel.get(level);
    const isNew = start <= 1 || last?.next !== start;
    const reference = isNew ? `list-${this.#starts.push(start)}` : last.reference;
    this.#lastOfLevel.set(level, { reference, next: start + itemCount });
    return { reference, level };
  }

  /** For the document, once all its lists are known. */
  definitions(): INumberingOptions {
    return {
      config: this.#starts.map((start, index) => orderedListNumberingConfig(`list-${index + 1}`, start)),
    };
  }
}
