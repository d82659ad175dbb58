/** Takes out of a text what exists only on this computer, and counts it. */
import { isRecord } from '#shared/isRecord.ts';

export interface Omitted {
  images: number;
  files: number;
}

/** Whether an address may travel. */
export type KeepRule = (address: string) => boolean;

const MEDIA_BLOCKS = new Set<unknown>(['image', 'video', 'audio', 'file']);
const IMAGE_NOTICE = 'An image was not shared.';
const FILE_NOTICE = 'A file was not shared.';

/** An address on this computer, wherever it stands. In JSON the letter before one may belong to an escape. */
const LOCAL_URL =
  /(?:tavrin-(?:attachment|file):|(?<!(?<!\\)[a-z])file:\/\/|https:\/\/[\w.-]{0,100}tavrin\.invalid\b)[^\s"<>()\]\\]*/gi;

export const isWebAddress: KeepRule = (address) => /^https?:\/\//i.test(address);
const textIn = (value: unknown): string => (typeof value === 'string' ? value : '');

/** A link that cannot travel leaves its text behind. */
export function cleanInline(content: unknown, keep: KeepRule = isWebAddress): unknown {
  if (!Array.isArray(content)) return content;
  return content.flatMap((item: unknown) =>
    isRecord(item) && item.type === 'link' && !keep(textIn(item.href)) ? (item.content ?? []) : [item],
  );
}

function cleanContent(content: unknown, keep: KeepRule): unknown {
  if (!isRecord(content) || !Array.isArray(content.rows)) return cleanInline(content, keep);
  const cleanCell = (cell: unknown) =>
    isRecord(cell) ? { ...cell, content: cleanInline(cell.content, keep) } : cleanInline(cell, keep);
  const rows = content.rows.map((row: unknown) =>
    isRecord(row) && Array.isArray(row.cells) ? { ...row, cells: row.cells.map(cleanCell) } : row,
  );
  return { ...content, rows };
}

export function cleanBlock(block: unknown, counts: Omitted, keep: KeepRule = isWebAddress): unknown {
  if (!isRecord(block)) return block;
  const children = Array.isArray(block.children) ? cleanBlockNoteBlocks(block.children, counts, keep) : [];
  if (MEDIA_BLOCKS.has(block.type) && !keep(textIn(isRecord(block.props) && block.props.url))) {
    const isImage = block.type === 'image';
    counts[isImage ? 'images' : 'files']++;
    const notice = { type: 'text', text: isImage ? IMAGE_NOTICE : FILE_NOTICE, styles: { italic: true } };
    return { id: block.id, type: 'paragraph', props: {}, content: [notice], children };
  }
  return { ...block, content: cleanContent(block.content, keep), children };
}

export const cleanBlockNoteBlocks = (
  blocks: unknown[],
  counts: Omitted,
  keep: KeepRule = isWebAddress,
): unknown[] => blocks.map((block) => cleanBlock(block, counts, keep));

// They match without the closing bracket too: failing there would read a long text again from every opening one.
const IMAGE = /!\[[^[\]]*\]\(([^\s)]*)(?:(?:\s[^)]{0,500})?(\)))?/g;
const LINK = /\[([^[\]]*)\]\(([^\s)]*)(?:(?:\s[^)]{0,500})?(\)))?/g;

export const cleanMarkdown = (markdown: string, counts: Omitted, keep: KeepRule = isWebAddress): string =>
  markdown
    .replace(IMAGE, (image, address: string, closed?: string) => {
      if (!closed || keep(address)) return image;
      counts.images++;
      return `_${IMAGE_NOTICE}_`;
    })
    .replace(LINK, (link, text: string, address: string, closed?: string) =>
      !closed || keep(address) ? link : text,
    );

/** Removes the local addresses that are neither a link nor a picture, or stand in a text of another form. */
export const scrubLeftovers = (text: string, counts?: Omitted, keep?: KeepRule): string =>
  text.replace(LOCAL_URL, (address) => {
    const isAttachment = /^tavrin-attachment:/i.test(address);
    if (isAttachment && keep?.(address)) return address;
    if (counts) counts[isAttachment ? 'images' : 'files']++;
    return '';
  });

export function parseBlockNoteEnvelope(
  raw: string,
  declaredFormat?: string | null,
): { blocks: unknown[] } | null {
  if (declaredFormat !== 'blocknote' && !/^\s*[[{]/.test(raw)) return null;
  let parsed: unknown;
  try {
    parsed = JSON.parse(raw);
  } catch {
    return null;
  }
  // Any other JSON list is a text that the owner wrote.
  const isBlockList = Array.isArray(parsed) && parsed.every((block) => isRecord(block) && 'type' in block);
  const envelope = isBlockList ? { schemaVersion: 1, warnings: [], blocks: parsed } : parsed;
  return isRecord(envelope) && Array.isArray(envelope.blocks)
    ? { ...envelope, blocks: envelope.blocks }
    : null;
}

/** A knowledge document, or anything else with a stored text, as it may leave this computer. */
export function serializeSharedDoc(row: {
  title: string;
  folder?: string;
  content: string;
  contentFormat?: string | null;
}) {
  const counts = { images: 0, files: 0 };
  const envelope = parseBlockNoteEnvelope(row.content, row.contentFormat);
  const content = envelope
    ? JSON.stringify({ ...envelope, blocks: cleanBlockNoteBlocks(envelope.blocks, counts) })
    : cleanMarkdown(row.content, counts);
  const contentFormat = envelope ? ('blocknote' as const) : ('markdown' as const);
  return {
    doc: {
      title: scrubLeftovers(row.title).trim() || 'Untitled',
      folder: row.folder?.trim() || 'General',
      content: scrubLeftovers(content),
      contentFormat,
    },
    omittedImages: counts.images,
    omittedFiles: counts.files,
  };
}
