import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { headerIndex } from '#shared/documents/headerIndex.ts';
import { isTableLine, isTableSeparator, tableCells } from '#shared/documents/tableLines.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { columnLetter } from '#shared/spreadsheets/content.ts';
import { isProfileInvitation } from '../memory/userProfile.ts';
import { cachedFromDocText } from './docText.ts';

export interface Paper {
  id: string;
  title: string;
  folder: string;
  /** The day of its last change, as its file knows it. */
  changedOn: string;
  /** Of a table file, the headings. */
  columns?: string;
}

const MAX_COLUMNS_CHARS = 300;

/** The day from which a document's text is: of two that contradict each other, the newer holds. */
export const dayOfDoc = (doc: { fileMtime: string | null; updatedAt: string }): string =>
  (doc.fileMtime ?? doc.updatedAt).slice(0, 10);

export const isTableFile = (sourcePath: string | null): boolean =>
  /\.(?:csv|tsv|xlsx)$/i.test(sourcePath ?? '');

/** The first sheet's columns, then those of each other one behind its name, which stands above its table. */
const headingsOf = cachedFromDocText((text) => {
  const sheets: { name: string; lines: string[] }[] = [];
  let above = '';
  for (const line of text.split('\n').filter((filled) => filled.trim())) {
    const isLine = isTableLine(line);
    if (isLine && above !== '|') sheets.push({ name: above, lines: [] });
    if (isLine) sheets.at(-1)?.lines.push(line);
    above = isLine ? '|' : line.replace(/^#+/, '').trim();
  }
  return sheets
    .map(({ name, lines }, at) => (at > 0 ? `sheet "${name}": ` : '') + columnsOf(lines))
    .join('; ')
    .slice(0, MAX_COLUMNS_CHARS);
});

/** In the text of a workbook, a column whose first cell is empty is called by its letter. */
function columnsOf(table: string[]): string {
  const lines = table
    .filter((line) => !isTableSeparator(line))
    .map((line, row) =>
      tableCells(line).filter((cell, at) => cell !== '' && (row > 0 || cell !== columnLetter(at))),
    );
  return (lines[headerIndex(lines.map(({ length }) => length))] ?? []).join(', ');
}

/** What an agent may open when the matter asks for it: no rules, and nothing that every prompt holds. By folder and title. */
export function listPapers(workspaceId: string): Paper[] {
  const { id, title, folder, fileMtime, updatedAt, sourcePath, activationMode, active } = knowledgeDocs;
  return getDb()
    .select({ id, title, folder, fileMtime, updatedAt, sourcePath })
    .from(knowledgeDocs)
    .where(
      and(eq(knowledgeDocs.workspaceId, workspaceId), eq(active, true), eq(activationMode, 'when_relevant')),
    )
    .orderBy(folder, title, id)
    .all()
    .filter((doc) => !isGuideline(doc) && doc.id !== PRODUCT_MAP_DOC_ID && !isProfileInvitation(doc.id))
    .map((doc) => ({
      id: doc.id,
      title: doc.title,
      folder: doc.folder,
      changedOn: dayOfDoc(doc),
      ...(isTableFile(doc.sourcePath) && { columns: headingsOf(doc) }),
    }));
}
