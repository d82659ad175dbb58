import { and, eq, inArray } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { dayOfDoc } from '../docs/listPapers.ts';
import { isDocOn } from './switchedOn.ts';
import { bestFirst, type Found, idsOf } from './ranking.ts';

const MONTHS = new Set(
  ['en', undefined].flatMap((locale) =>
    (['long', 'short'] as const).flatMap((month) => {
      const { format } = new Intl.DateTimeFormat(locale, { month });
      return Array.from({ length: 12 }, (_, at) =>
        format(new Date(2000, at, 15))
          .toLowerCase()
          .replace('.', ''),
      );
    }),
  ),
);

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** What tells one paper of a series from the others: "v2", "2026", "March". */
const isCount = (word: string): boolean => /\p{N}/u.test(word) || MONTHS.has(word);

/** The title without what tells one paper of a series from the others. */
export const seriesName = (title: string): string =>
  wordsOf(title)
    .filter((word) => !isCount(word))
    .join(' ');

/**
 * Adds to each paper that was found the newest one of its series, which may have changed the answer in words that nobody
 * asked with: "Notes 2026-11-16" to "Notes 2026-01-12". Whoever asks for the older one by its date or number wants that.
 */
export function withNewerPapers<Paper extends Found>(
  found: readonly Paper[],
  query: string,
  workspaceId: string,
  read: (found: Found[]) => Paper[],
): Paper[] {
  if (found.length === 0) return [];
  const { id, title, folder, fileMtime, updatedAt } = knowledgeDocs;
  const ownFolders = getDb()
    .select({ folder })
    .from(knowledgeDocs)
    .where(inArray(id, idsOf(found)));
  const papers = getDb()
    .select({ id, title, folder, fileMtime, updatedAt })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), isDocOn(), inArray(folder, ownFolders)))
    .all()
    .filter((paper) => !isGuideline(paper));
  const seriesOf = (paper: (typeof papers)[number]): string =>
    JSON.stringify([paper.folder, seriesName(paper.title)]);
  const all = Map.groupBy(papers, seriesOf);
  const asked = new Set(wordsOf(query));

  const newer = new Map<string, Found>();
  for (const { id: foundId, score } of found) {
    const own = papers.find((paper) => paper.id === foundId);
    if (!own) continue;
    const newest = (all.get(seriesOf(own)) ?? []).reduce((a, b) => (dayOfDoc(b) > dayOfDoc(a) ? b : a), own);
    const others = new Set(wordsOf(newest.title));
    if (wordsOf(own.title).some((word) => asked.has(word) && !others.has(word))) continue;
    if (found.some((one) => one.id === newest.id) || newer.has(newest.id)) continue;
    newer.set(newest.id, { id: newest.id, score });
  }
  return newer.size > 0 ? bestFirst([...found, ...read([...newer.values()])]) : [...found];
}
