/** How the documents of a workspace are named, narrowed and grouped. */
import type { ArtifactType } from '#shared/schemas/artifact.ts';

export interface Origin {
  by: string;
  from: string | null;
  iconKey?: string;
  colorKey?: string;
}

/** A document, or a row that stands for a folder. */
export interface ListedDocument {
  id: string;
  name: string;
  type: ArtifactType;
  folder: string | null;
  fileFormat: string | null;
  lastModified: string | null;
  contentModifiedAt?: string | null;
  /** Null for what the owner wrote or imported. */
  origin: Origin | null;
}

export const KIND_LABELS = {
  document: 'Documents',
  spreadsheet: 'Spreadsheets',
  slides: 'Slides',
  pdf: 'PDFs',
  page: 'Pages',
};
export type DocumentKind = keyof typeof KIND_LABELS;
/**
 * Object.keys keeps the order in which the labels are written, so that order is also the order of
 * the groups by type.
 */
export const KINDS = Object.keys(KIND_LABELS) as DocumentKind[];

export interface DocumentFilter {
  kind: DocumentKind | 'all';
  folder: string | null;
  maker: string | null;
  query: string;
}

export const NO_FILTER: DocumentFilter = { kind: 'all', folder: null, maker: null, query: '' };

export type GroupBy = 'date' | 'type' | 'maker';

export interface DocumentGroup {
  key: string;
  title: string;
  subtitle?: string | null;
  items: ListedDocument[];
}

/**
 * Stands in for the maker where the origin is null. It is the value that a maker filter compares
 * with and the key under which groupsOf finds the owner's documents.
 */
const OWNER = 'You';
const DAY_MS = 24 * 60 * 60 * 1000;

const TYPE_LABELS: Partial<Record<ArtifactType, string>> = {
  spreadsheet: 'Spreadsheet',
  slides: 'Slides',
  email_draft: 'Email draft',
  html: 'Page',
  report: 'Report',
  note: 'Note',
  draft: 'Draft',
};

/**
 * A file format wins over the type: a report with the format "pdf" is labelled "PDF". Types
 * without a label of their own read "Document".
 */
export const typeLabel = (type: ArtifactType, fileFormat: string | null): string =>
  fileFormat?.toUpperCase() ?? TYPE_LABELS[type] ?? 'Document';

/**
 * The order of the checks matters: a PDF counts as one whatever its type, and an xlsx file is a
 * spreadsheet even if its type says document. Notes, reports and e-mail drafts fall through to
 * "document". So does a folder row, so callers that want documents alone have to sort out folders
 * with isDocument first.
 */
export function kindOf({ type, fileFormat }: { type: string; fileFormat?: string | null }): DocumentKind {
  if (fileFormat === 'pdf') return 'pdf';
  if (type === 'spreadsheet' || fileFormat === 'xlsx') return 'spreadsheet';
  if (type === 'slides' || fileFormat === 'pptx') return 'slides';
  return type === 'html' || fileFormat === 'html' ? 'page' : 'document';
}

export const isDocument = ({ type }: ListedDocument): boolean => type !== 'folder';

export const makerOf = ({ origin }: ListedDocument): string => origin?.by ?? OWNER;

/**
 * Ignores case and accents and reads digits as numbers, so "Part 2" comes before "Part 10".
 */
export const compareNames = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true }).compare;

/**
 * Drops blank segments, so "/Old/x" and "Old/x" both give Old and x, and null gives an empty list.
 * The segments that stay are not trimmed.
 */
export const segmentsOf = (path: string | null): string[] =>
  (path ?? '').split('/').filter((segment) => segment.trim() !== '');

/** As it was written. Thousands of documents have the same few. */
export const storedPathOf = (row: ListedDocument): string =>
  isDocument(row) ? (row.folder ?? '') : `${row.folder ?? ''}/${row.name}`;

/** A folder row's own path, and for a document that of its folder. */
export const folderPathOf = (row: ListedDocument): string => segmentsOf(storedPathOf(row)).join('/');

/** A document in a subfolder lies in the folder too. */
export const liesIn = (row: ListedDocument, path: string): boolean =>
  `${folderPathOf(row)}/`.startsWith(`${path}/`);

export function filterDocs(items: readonly ListedDocument[], filter: DocumentFilter): ListedDocument[] {
  // Spaces around and between words leave empty pieces, which are removed: "  budget   q3 "
  // becomes budget and q3.
  const words = filter.query.toLowerCase().split(/\s+/).filter(Boolean);
  return items.filter((doc) => {
    if (filter.kind !== 'all' && kindOf(doc) !== filter.kind) return false;
    // The comparison ends both paths with a slash. "Clients/North/" starts with "Clients/", but
    // "Clients old/" does not.
    if (filter.folder !== null && !liesIn(doc, filter.folder)) return false;
    if (filter.maker !== null && makerOf(doc) !== filter.maker) return false;
    if (words.length === 0) return true;
    // Join writes null and undefined as nothing, so missing fields add no text. Each word may
    // match in a different field and in any order: "odile weekly" finds a maker and where the
    // document is from.
    const text = [doc.name, doc.folder, makerOf(doc), doc.origin?.from].join(' ').toLowerCase();
    return words.every((word) => text.includes(word));
  });
}

/**
 * A missing or unreadable date parses to NaN and becomes 0, which puts the document last and under
 * "Earlier". NaN itself would break the sort.
 */
const timeOf = ({ lastModified }: ListedDocument): number => Date.parse(lastModified ?? '') || 0;

export function groupDocs(items: readonly ListedDocument[], groupBy: GroupBy, now: number): DocumentGroup[] {
  // Dates are parsed once per document instead of in each comparison. Sorting comes before
  // grouping because Map.groupBy keeps the order it meets, so each group is newest first too. The
  // caller's list is not changed.
  const newestFirst = items
    .map((doc) => ({ doc, time: timeOf(doc) }))
    .toSorted((a, b) => b.time - a.time)
    .map(({ doc }) => doc);
  return groupsOf(newestFirst, groupBy, now).filter((group) => group.items.length > 0);
}

function groupsOf(docs: ListedDocument[], groupBy: GroupBy, now: number): DocumentGroup[] {
  if (groupBy === 'date') {
    // The week is seven times 24 hours back from now, not a calendar week, and its limit is
    // included.
    const byAge = Map.groupBy(docs, (doc) => timeOf(doc) >= now - 7 * DAY_MS);
    return [
      { key: 'week', title: 'This week', items: byAge.get(true) ?? [] },
      { key: 'earlier', title: 'Earlier', items: byAge.get(false) ?? [] },
    ];
  }
  if (groupBy === 'type') {
    const byKind = Map.groupBy(docs, kindOf);
    return KINDS.map((kind) => ({ key: kind, title: KIND_LABELS[kind], items: byKind.get(kind) ?? [] }));
  }
  // The Map keeps the makers in the order of their newest document. The owner's entry is taken out
  // before the rest is listed, so that it can come last under its own title.
  const byMaker = Map.groupBy(docs, makerOf);
  const own = byMaker.get(OWNER) ?? [];
  byMaker.delete(OWNER);
  return [
    ...Array.from(byMaker, ([title, items]) => ({
      key: `who:${title}`,
      title,
      subtitle: items[0]?.origin?.from,
      items,
    })),
    { key: 'who:you', title: 'Made by you', subtitle: 'Written or imported by you', items: own },
  ];
}

export function topLevelFolders(rows: readonly ListedDocument[]) {
  const counts = new Map<string, number>();
  // Grouping by the path as it is stored means that each distinct path is split once, however many
  // documents share it.
  for (const [path, inside] of Map.groupBy(rows, storedPathOf)) {
    const [name] = segmentsOf(path);
    // Documents at the top level have no first segment and are skipped. A folder row adds 0, which
    // still creates the entry, so an empty folder is listed. "Old" and "/Old/x" with one document
    // each add up to Old 2.
    if (name) counts.set(name, (counts.get(name) ?? 0) + inside.filter(isDocument).length);
  }
  return Array.from(counts, ([name, count]) => ({ path: name, name, count })).toSorted((a, b) =>
    compareNames(a.name, b.name),
  );
}

/** Every folder there is, also one that only the path of another mentions. */
export function allFolderPaths(rows: readonly ListedDocument[]): string[] {
  // Each path yields its ancestors as well: "Clients/North" gives "Clients" and "Clients/North".
  // Siblings repeat their parents, hence the second Set below.
  const paths = [...new Set(rows.map(storedPathOf))].flatMap((path) =>
    segmentsOf(path).map((_, index, segments) => segments.slice(0, index + 1).join('/')),
  );
  return [...new Set(paths)].toSorted(compareNames);
}

const MONTH_AND_DAY = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });

export function shortDate(iso: string | null, now: number): string {
  const date = new Date(iso ?? '');
  if (Number.isNaN(date.getTime())) return '';
  // Local midnight at the start of today. Anything from then on is "Today", also a time later than
  // now.
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  if (date.getTime() >= midnight) return 'Today';
  if (date.getTime() >= midnight - DAY_MS) return 'Yesterday';
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return `${MONTH_AND_DAY.format(date)}${isThisYear ? '' : `, ${date.getFullYear()}`}`;
}
