/** Whether a text holds nothing worth keeping. Stored documents are guarded against such drafts. */
import { isRecord } from '../isRecord.ts';
import { parseRecord } from '../parseJson.ts';
import { parseSpreadsheetContent, sheetsOf } from '../spreadsheets/content.ts';

type Content = string | null | undefined;

export function isEffectivelyEmpty(content: Content, type: string): boolean {
  switch (type) {
    case 'folder':
      return true;
    case 'html':
      return !content?.trim();
    case 'slides':
    case 'dashboard':
      return isJsonContainerEmpty(content, 'slides');
    case 'spreadsheet':
      return isSpreadsheetEmpty(content);
    default:
      return isMarkdownEmpty(content);
  }
}

function isJsonContainerEmpty(content: Content, arrayKey: string): boolean {
  const list = parseRecord(content ?? '')[arrayKey];
  return !Array.isArray(list) || list.length === 0;
}

function isSpreadsheetEmpty(content: Content): boolean {
  return sheetsOf(parseSpreadsheetContent(content)).every(({ rows }) =>
    rows.every((row) => Object.values(row).every((cell) => cell === null || cell === '')),
  );
}

/** The marks of a heading, a list item, a check box or a quotation, with nothing behind them. */
const BARE_MARKS = /^(?:#{1,6}|[-*+>]|\d{1,2}[.)]|\[|\]|\[[xX]\])?$/;

function isMarkdownEmpty(content: Content): boolean {
  const { schemaVersion, blocks } = parseRecord(content ?? '');
  if (schemaVersion === 1 && Array.isArray(blocks)) return areBlocksEmpty(blocks);
  return (content ?? '').split(/\s+/).every((word) => BARE_MARKS.test(word));
}

/** Every other kind of block (a picture, a table, a rule, a claim) is worth keeping without any text. */
const TEXT_BLOCK = /^(?:paragraph|heading|quote|codeBlock|\w+ListItem)$/;

// Read without the schema: this runs as the owner types, and stops at the first word.
function areBlocksEmpty(blocks: unknown): boolean {
  if (!Array.isArray(blocks)) return true;
  return blocks.every(
    (block: unknown) =>
      isRecord(block) &&
      TEXT_BLOCK.test(String(block.type)) &&
      isInlineEmpty(block.content ?? []) &&
      areBlocksEmpty(block.children),
  );
}

const isInlineEmpty = (items: unknown): boolean =>
  Array.isArray(items) &&
  items.every((item: unknown) => isRecord(item) && typeof item.text === 'string' && item.text.trim() === '');
