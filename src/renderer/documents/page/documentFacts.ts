/** What the page derives from a document's row. */
import { markdownOf, plainTextOf } from '#shared/documents/index.ts';
import { TYPE_LABELS } from '#shared/documents/typeLabels.ts';
import { isKeptAsWordFile, type ArtifactType } from '#shared/schemas/artifact.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';

export const UNTITLED = 'Untitled';

export const TEXT_TYPES: readonly ArtifactType[] = ['document', 'report', 'note', 'draft', 'email_draft'];

/**
 * `unconverted` is text whose content is not in the block format; it has no editor of its own
 * kind.
 */
export type EditorKind = 'blocks' | 'slides' | 'spreadsheet' | 'html' | 'file' | 'unconverted';

/**
 * Just the fields that the decision needs, so a caller can pass less than a whole row.
 */
type Form = Pick<ArtifactRow, 'type' | 'fileFormat' | 'docxMode' | 'contentFormat'>;

/**
 * The order of the checks decides. A slides document with a file format is a `file`, as the format
 * is asked before the type. An html document stays `html` with or without one. A Word document
 * edited as text passes the first check and ends as `blocks` when its content is `blocknote`.
 */
export function editorKindOf(document: Form): EditorKind {
  const { type, fileFormat, contentFormat } = document;
  // A Word document counts as text unless it is kept as its file, in which case it is shown as a
  // file.
  const isTextEditedWord = fileFormat === 'docx' && !isKeptAsWordFile(document);
  if (fileFormat && !isTextEditedWord && type !== 'html') return 'file';
  if (type === 'slides' || type === 'spreadsheet' || type === 'html') return type;
  return contentFormat === 'blocknote' ? 'blocks' : 'unconverted';
}

/**
 * Slides are not among them, nor are spreadsheets and files.
 */
export const canPresent = (row: Form): boolean =>
  ['blocks', 'html', 'unconverted'].includes(editorKindOf(row));

/** The bars and rules that stand for a table in plain text are no words. */
export const countWords = (content: string): number =>
  plainTextOf(content, 'blocknote')
    .split(/\s+/)
    .filter((word) => !['', '|', '---'].includes(word)).length;

/**
 * Uses the locale and the time zone of the user, so the same moment can show another day
 * elsewhere.
 */
export const formatDate = (time: string): string =>
  new Date(time).toLocaleDateString(undefined, { dateStyle: 'medium' });

/**
 * Markdown with a heading, the known facts and the text. Name, tags and dates come from the row,
 * but the body from `content`, so a caller can pass what stands in the editor. A missing fact
 * spreads an empty array and leaves no blank line behind.
 */
export function formattedCopy(row: ArtifactRow, content: string): string {
  const tags = row.tags ?? [];
  return [
    `# ${row.name}`,
    '',
    `**Type:** ${TYPE_LABELS[row.type]}`,
    ...(tags.length > 0 ? [`**Tags:** ${tags.join(', ')}`] : []),
    ...(row.createdAt ? [`**Created:** ${formatDate(row.createdAt)}`] : []),
    ...(row.lastModified ? [`**Modified:** ${formatDate(row.lastModified)}`] : []),
    '',
    '---',
    markdownOf(content, row.contentFormat),
  ].join('\n');
}

/** What the chat is asked, for a Word document that is kept as its file. */
export function wordEditRequest({ name, content }: Pick<ArtifactRow, 'name' | 'content'>): string {
  // Null and blank content both make the text part drop out, so the chat gets no heading with
  // nothing under it.
  const text = content?.trim();
  return [
    `I want to edit ${name ? `"${name}"` : 'this document'}, a Word document. Use the \`patch_document\` tool for surgical text replacements that preserve the Word formatting. Ask me what to change.`,
    ...(text ? [`Document text (use exact substrings as patch_document \`find\` values):\n${text}`] : []),
  ].join('\n\n');
}

/** What the chat is asked for an e-mail draft. It sends nothing that the owner has not approved. */
export const sendRequest = ({ name }: Pick<ArtifactRow, 'name'>, content: string): string =>
  [
    `Send this e-mail, "${name}", word for word. Ask me for what it lacks, such as the recipient.`,
    markdownOf(content, 'blocknote'),
  ].join('\n\n');

/** Null for a kind that is not the owner's to check. */
export function warningLine(warning: Record<string, unknown>): string | null {
  // A missing field becomes an empty string and never prints as "undefined". Because of `??` a 0
  // is kept, so a count of 0 still reads "0".
  const field = (name: string) => (warning[name] as string | number | undefined) ?? '';
  // Added only to the kinds below that use it. With `repair_failed` set, an unresolved citation
  // with index 3 reads "Unresolved citation marker [cite:3] (repair failed)".
  const repair = warning.repair_failed ? ' (repair failed)' : '';
  switch (warning.kind) {
    case 'fabricated_url':
      return `URL not verified: ${field('url')}${repair}`;
    case 'url_from_unverified_tool':
      return `URL from unverified tool: ${field('url')}`;
    case 'unsupported_claim':
      return `Unsupported claim: "${field('excerpt')}" — ${field('reason')}`;
    case 'unresolved_citation':
      return `Unresolved citation marker [cite:${field('index')}]${repair}`;
    case 'verifier_unavailable':
      return `Verifier unavailable: ${field('reason')}`;
    case 'unstaged_rows':
      return `Unstaged rows: ${field('count')} in ${field('collection')}`;
    case 'format_mismatch':
      return `Format mismatch (expected ${field('expected')}): ${field('detail')}${repair}`;
    // An unknown or missing kind gives null as well, so callers must be ready to leave a warning
    // out.
    default:
      return null;
  }
}
