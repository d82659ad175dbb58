import type { Words } from './Wish.ts';

/** The pieces in which a text says one thing each: paragraphs, points, rows, mails and objects of a list. */
export const passagesIn = (text: string): string[] =>
  text
    .replaceAll(String.raw`\n`, '\n')
    .replaceAll(String.raw`\"`, '"')
    .split(/\n\s*(?:\n|(?=[-#]|.*\t))|\},\{/)
    .filter((passage) => passage.trim() !== '');

const escaped = (word: string): string => word.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);

export const findPassage = (passages: readonly string[], words: Words): string | undefined => {
  const each = words.split(/\s+/).map((word) => new RegExp(`(?<![\\p{L}\\d])${escaped(word)}`, 'iu'));
  return passages.find((passage) => each.every((word) => word.test(passage)));
};

/** What stands behind a label in the passage with these words. */
export function valueIn(passages: readonly string[], label: string, words: Words): string | undefined {
  const value = new RegExp(`(?<![\\p{L}])${escaped(label)}"?:\\s*"?([\\w-]+)`, 'u');
  return value.exec(
    findPassage(
      passages.filter((passage) => value.test(passage)),
      words,
    ) ?? '',
  )?.[1];
}
