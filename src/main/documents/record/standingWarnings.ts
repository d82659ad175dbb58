import type { artifacts } from '#main/db/index.ts';
import { findUrls } from '#main/tools/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import { isRecord } from '#shared/isRecord.ts';

type Row = typeof artifacts.$inferSelect;
type Text = Pick<Row, 'content' | 'contentFormat'>;

/** The same words are found whatever marks them as bold, as a list or as a table. */
const wordsOf = (text: string): string => text.replaceAll(/[^\p{L}\p{N}]+/gu, ' ').trim();

/** Those of a document's warnings whose passage the new text still has. */
export function standingWarnings(warnings: Row['warnings'], before: Text, after: Text): Row['warnings'] {
  if (!warnings?.length || before.content === after.content) return warnings;
  const [old, fresh] = [before, after].map(({ content, contentFormat }) => ({
    content,
    urls: findUrls(content),
    words: wordsOf(plainTextOf(content, contentFormat)),
  }));
  const isIn = (text: typeof old, { url, excerpt, index }: Record<string, unknown>): boolean => {
    if (!text) return false;
    if (typeof url === 'string') return text.urls.has(url);
    if (typeof excerpt === 'string') return text.words.includes(wordsOf(excerpt));
    return typeof index === 'number' && text.content.includes(`[cite:${index}]`);
  };
  // What cannot be found in the old text either is about the whole, or was quoted loosely.
  return warnings.filter((warning) => !isRecord(warning) || isIn(fresh, warning) || !isIn(old, warning));
}
