/*
 * Turns a document's stored content into a small preview: the first lines of a text or page, the
 * corner of a sheet, or the title and subtitle of the first slide. The entry function picks a
 * reader by type, and any type without a reader of its own is read as text, either blocks or
 * markdown. The line readers are lazy, so work stops once enough lines are found. Shown text
 * passes through one clipping function, except the names of sheets, and an error in any reader
 * ends in the empty preview.
 */
import { decodeHTML } from 'entities';
import {
  type ArtifactPreview,
  type Block,
  blockSelfText,
  inlineItemText,
  isBlockNoteDocumentJson,
  parseDocumentJson,
  type PreviewLine,
} from '#shared/documents/index.ts';
import { readSlideContent } from '#shared/slides/index.ts';
import {
  cellOf,
  getCellDisplayValue,
  parseSpreadsheetContent,
  sheetsOf,
} from '#shared/spreadsheets/content.ts';
import { parseSheets, sheetsToSpreadsheet } from '#shared/spreadsheets/workbookText.ts';

const PREVIEW_LIMITS = { lines: 14, cellChars: 40, sheetColumns: 6, sheetRows: 8 };
const LINE_CHARS = 140;
const TITLE_CHARS = 90;
const SUBTITLE_CHARS = 120;
/** Of a longer line nothing more could show, and patterns stay quick on it. */
const READ_LINE_CHARS = 2_000;

const EMPTY: ArtifactPreview = { kind: 'empty' };

/** Never fails: what cannot be read is empty. */
export function buildArtifactPreview(row: { type: string; content?: string | null }): ArtifactPreview {
  const content = row.content ?? '';
  if (row.type === 'folder' || content.trim() === '') return EMPTY;
  try {
    if (row.type === 'spreadsheet') return sheetPreview(content);
    if (row.type === 'slides') return slidesPreview(content);
    if (row.type === 'html') return htmlPreview(content);
    const lines = firstLines(
      isBlockNoteDocumentJson(content) ? blockNoteLines(content) : markdownLines(content),
    );
    return lines.length > 0 ? { kind: 'text', lines } : EMPTY;
  } catch {
    return EMPTY;
  }
}

/**
 * `take` stops pulling from the generator after 14 lines, so the rest of a long document is never
 * turned into lines.
 */
const firstLines = (lines: IteratorObject<PreviewLine>): PreviewLine[] =>
  lines.take(PREVIEW_LIMITS.lines).toArray();

function clip(text: string, limit = LINE_CHARS): string {
  // The cut to 2,000 characters comes before the folding of white space, so the pattern never runs
  // over a huge line.
  const folded = text.trim().slice(0, READ_LINE_CHARS).replaceAll(/\s+/g, ' ');
  // The ellipsis counts towards the limit: of 141 characters with a limit of 140, 139 stay and `…`
  // follows. The cut may split a surrogate pair, and `toWellFormed` replaces the half that is
  // left, which would otherwise be an invalid string.
  return folded.length > limit
    ? `${folded
        .slice(0, limit - 1)
        .toWellFormed()
        .trimEnd()}…`
    : folded;
}

const rowLine = ([first = '', ...others]: string[]): PreviewLine => ({
  kind: 'row',
  text: clip(first),
  value: clip(others.join(' · '), PREVIEW_LIMITS.cellChars),
});

const blockNoteLines = (json: string) => linesOfBlocks(parseDocumentJson(json).blocks);

function* linesOfBlocks(blocks: Block[]): Generator<PreviewLine> {
  for (const block of blocks) {
    const { type, content } = block;
    // Content that is present but no array is a table, and its rows become lines. Its cells come
    // in two shapes, a bare array of inline items or an object that holds them.
    if (content && !Array.isArray(content)) {
      for (const { cells } of content.rows) {
        const texts = cells.map((cell) =>
          (Array.isArray(cell) ? cell : cell.content).map(inlineItemText).join(''),
        );
        if (texts.some((text) => text.trim() !== '')) yield rowLine(texts);
      }
    } else {
      const text = clip(blockSelfText(block));
      const kind = type === 'heading' ? 'heading' : type.endsWith('ListItem') ? 'bullet' : 'paragraph';
      if (text) yield { kind, text };
    }
    // Children follow their parent directly, so nested points come out in reading order, without
    // their depth.
    yield* linesOfBlocks(block.children);
  }
}

/**
 * The passes run from links to stars, strokes and backticks, then underscores, so `**_a_**` loses
 * its stars first and then becomes `a`. Underscores count only where no word character touches
 * them from outside, which leaves `snake_case_name` whole.
 */
const stripInlineMarkup = (text: string): string =>
  text
    .replaceAll(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replaceAll(/(\*{1,3}|~~|`)(?=\S)(.*?\S)\1/g, '$2')
    .replaceAll(/(?<!\w)(_{1,3})(?=\S)(.*?\S)\1(?!\w)/g, '$2');

function* markdownLines(markdown: string): Generator<PreviewLine> {
  for (const [whole] of markdown.matchAll(/[^\n]+/g)) {
    const line = whole.trim().slice(0, READ_LINE_CHARS);
    // Skips lines made only of dashes, bars, colons and spaces, such as `| --- | --- |` or a rule,
    // and the fences of code. The code between the fences is still shown.
    if (/^[-|:\s]*$/.test(line) || line.startsWith('```')) continue;
    if (line.startsWith('|')) {
      const cells = line.split('|').map((cell) => stripInlineMarkup(cell.trim()));
      // The outer bars leave empty pieces: `| Sign | L | 12 |` splits into five, of which the
      // first and last are empty. Without the filter the row would start with an empty name.
      if (cells.some(Boolean)) yield rowLine(cells.filter(Boolean));
      continue;
    }
    // `mark` is the whole prefix with its space, and `hashes` is set only for a heading. `## Plan`
    // gives `## ` and `##`, `1. Lit` gives `1. ` alone, and a plain line matches nothing, so its
    // mark is empty and it is a paragraph.
    const [mark = '', hashes] = /^(?:(#{1,6})|[-*+]|\d+[.)])\s+/.exec(line) ?? [];
    const text = clip(stripInlineMarkup(line.slice(mark.length)));
    if (text) yield { kind: hashes ? 'heading' : mark ? 'bullet' : 'paragraph', text };
  }
}

function sheetPreview(content: string): ArtifactPreview {
  const { sheetColumns, sheetRows, cellChars } = PREVIEW_LIMITS;
  // A workbook that is kept as a file has a text in place of the JSON.
  const sheets = sheetsOf(
    content.trimStart().startsWith('{')
      ? parseSpreadsheetContent(content)
      : sheetsToSpreadsheet(parseSheets(content, sheetRows + 1)),
  );
  const [first] = sheets;
  if (!first || first.columns.length === 0) return EMPTY;
  const columns = first.columns.slice(0, sheetColumns);
  return {
    kind: 'sheet',
    columns: columns.map(({ headerName, field }) => clip(headerName || field, cellChars)),
    rows: first.rows.slice(0, sheetRows).map((row) =>
      columns.map((column) => {
        // The fallback to an empty string also keeps null from the `typeof` test below, where it
        // would count as an object and be shown as `null`.
        const value = getCellDisplayValue(cellOf(row, column)) ?? '';
        return clip(typeof value === 'object' ? JSON.stringify(value) : String(value), cellChars);
      }),
    ),
    sheets: sheets.map(({ name }) => name),
  };
}

function slidesPreview(content: string): ArtifactPreview {
  const { slides } = readSlideContent(content).presentation;
  if (!slides[0]) return EMPTY;
  const texts = slides[0].elements.flatMap(({ role, content: held }) => {
    if (held.kind !== 'text') return [];
    const text = held.paragraphs.map(({ runs }) => runs.map((run) => run.text).join('')).join(' ');
    return text.trim() ? [{ role, text }] : [];
  });
  // Without an element in the title role the first text serves as title. It is then taken out of
  // the others, so a slide with a single text has no subtitle.
  const title = texts.find(({ role }) => role === 'title') ?? texts[0];
  const others = texts.filter((entry) => entry !== title);
  const subtitle = others.find(({ role }) => role === 'subtitle' || role === 'body') ?? others[0];
  return {
    kind: 'slides',
    title: title ? clip(title.text, TITLE_CHARS) : null,
    subtitle: subtitle ? clip(subtitle.text, SUBTITLE_CHARS) : null,
    count: slides.length,
  };
}

// What is never closed runs to the end, as in a browser: no pattern has to look at a page twice.
const TAG = /<[a-z/!?][^<>]*>/gi;
const TITLES = [/<title\b[^<>]*>([^]*?)(?:<\/title\s*>|$)/i, /<h1\b[^<>]*>([^]*?)(?:<\/h1\s*>|$)/i];
/**
 * The lookahead after the name keeps `<header>` from being taken for `<head>`, and `\1` lets only
 * the matching end tag close the piece.
 */
const UNSEEN = /<!--[^]*?(?:-->|$)|<(script|style|head)(?=[\s/>])[^]*?(?:<\/\1\s*>|$)/gi;
const LINE_END = /<\/(?:p|h[1-6]|li|div|section|tr)\s*>/gi;

function htmlPreview(html: string): ArtifactPreview {
  // A blank `<title>` counts as none, and the first `<h1>` is tried next.
  const titleHtml = TITLES.map((pattern) => pattern.exec(html)?.[1]).find((text) => text?.trim());
  const title = titleHtml ? clip(decodeHTML(titleHtml.replaceAll(TAG, '')), TITLE_CHARS) : null;
  const start = html.search(/<body\b/i);
  const end = Array.from(html.matchAll(/<\/body\s*>/gi)).at(-1)?.index ?? -1;
  // The last `</body>` counts, since a script may hold the same words in a string. With no start
  // tag, or no end tag after it, the whole page is read.
  const body = start >= 0 && end > start ? html.slice(start, end) : html;
  // The order matters: unseen parts go while their tags still mark them, ends of blocks become
  // line breaks before tags are removed, and entities are decoded last, so an escaped `&lt;b&gt;`
  // isn't stripped as a tag. Lines are clipped to the title's length for the comparison, so a long
  // heading still matches a clipped title.
  const lines = decodeHTML(body.replaceAll(UNSEEN, ' ').replaceAll(LINE_END, '\n').replaceAll(TAG, ' '))
    .matchAll(/[^\n]+/g)
    .map(([piece]): PreviewLine => ({ kind: 'paragraph', text: clip(piece) }))
    .filter(({ text }) => text !== '' && clip(text, TITLE_CHARS) !== title);
  return { kind: 'html', title, lines: firstLines(lines) };
}
