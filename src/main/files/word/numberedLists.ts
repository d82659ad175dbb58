import type { INumberingOptions } from 'docx';
import { HALF_INCH } from './typography.ts';

const REFERENCE = 'default-numbering';

export const MAX_LIST_LEVEL = 8;

export const orderedListNumberingConfig = (): INumberingOptions => ({
  config: [
    {
      reference: REFERENCE,
      levels: Array.from({ length: MAX_LIST_LEVEL + 1 }, (_, level) => ({
        level,
        format: 'decimal',
        text: `%${level + 1}.`,
        alignment: 'left',
        suffix: 'space',
        style: { paragraph: { indent: { left: HALF_INCH * (level + 1), hanging: HALF_INCH / 2 } } },
      })),
    },
  ],
});

/** The numbered lists of one document. They share one definition, and each instance of it counts from 1. */
export class NumberedLists {
  #instances = 0;
  readonly #lastOfLevel = new Map<number, { instance: number; next: number }>();

  /** The numbering of a list's items. A list that begins where the last one ended goes on counting. */
  add(level: number, start: number, itemCount: number) {
    const last = this.#lastOfLevel.get(level);
    const instance = start > 1 && last?.next === start ? last.instance : ++this.#instances;
    this.#lastOfLevel.set(level, { instance, next: start + itemCount });
    return { reference: REFERENCE, level, instance };
  }
}
