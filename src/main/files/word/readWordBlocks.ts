/** Reads a Word file into the blocks of the editor. Runs in the file worker. */
import { createHash, randomUUID } from 'node:crypto';
import mammoth from 'mammoth';
import type { Block, InlineItem, TextItem } from '#shared/documents/index.ts';
import type { WordBlocks } from '../formats.ts';
import { checkedArchive, openPackage, partText } from '../office/officePackage.ts';
import { isListNumber, settleLists } from './settleLists.ts';
import { withListNumbers } from './withListNumbers.ts';
import type { WordNode } from './WordNode.ts';

/** The most that Word lets a table have. */
const MAX_COLUMNS = 63;
/**
 * The captured part also becomes the ending of the picture's key.
 */
const SHOWN_PICTURE = /^image\/(png|jpeg|gif|webp|bmp)$/;
/**
 * Text under a link of another kind is kept, but without that address.
 */
const SAFE_LINK = /^(?:https?|mailto|tel):/i;
/**
 * An alignment that is not listed here becomes left.
 */
const ALIGNMENTS = new Map(
  Object.entries({ center: 'center', right: 'right', end: 'right', both: 'justify' }),
);
const STYLES = {
  isBold: 'bold',
  isItalic: 'italic',
  isUnderline: 'underline',
  isStrikethrough: 'strike',
} as const;
/**
 * `paragraphBlock` spreads this into a new object for each block. That matters because `toBlocks`
 * may later write `start` into a block's props.
 */
const PLAIN = { backgroundColor: 'default', textColor: 'default', textAlignment: 'left' };

const WARNINGS = {
  picture: 'Some pictures are linked or in a format that cannot be shown here, and were left out.',
  pictureInTable: 'Pictures inside a table were placed below it.',
  merged: 'Merged table cells were split.',
  nested: 'A table inside a table was kept as text.',
  numbers:
    'Numbers such as "1.1" or "(a)", and those of a list that goes on after a text, stay as they are. When you add or remove one, change the others by hand.',
  notes: 'Footnotes and endnotes were placed at the end of the document.',
  comments: 'Comments were left out.',
  margins: 'Headers and footers were left out. Copy what you need of them from the Word file.',
  unread: 'Some parts, such as drawings, charts or equations, were left out.',
};

/**
 * What one reading gathers on its way through the tree. The functions below add to it, and
 * `readWordBlocks` evaluates it at the end.
 */
interface Reading {
  warnings: Set<string>;
  /** Image blocks, whose addresses are filled in at the end. */
  pictures: { node: WordNode; block: Block }[];
  /**
   * In the order of the text: a reference's place in this list, counted from 1, is the number
   * shown for it.
   */
  noteReferences: WordNode[];
}

/** A picture's address is `pictureUrl` followed by its key. */
export async function readWordBlocks(bytes: Buffer, pictureUrl: string): Promise<WordBlocks> {
  let root: WordNode = { type: 'document' };
  const { messages } = await mammoth.convertToHtml(
    { buffer: checkedArchive(bytes, (name) => /(?:^|\/)media\//i.test(name), withListNumbers) },
    {
      includeEmbeddedStyleMap: false,
      externalFileAccess: false,
      // The tree is all that is wanted: HTML would lose alignment and list levels.
      transformDocument(document: WordNode) {
        // Taken out here as a side effect, because mammoth hands over its tree only in this
        // callback. The document it gets back has no children, so it has next to nothing to
        // convert.
        root = settleLists(document);
        return { ...document, children: [] };
      },
    },
  );
  const reading: Reading = { warnings: new Set(), pictures: [], noteReferences: [] };
  const blocks = toBlocks(root.children, reading);
  // Must follow the body's `toBlocks`, which collects the note references. It must also precede
  // the picture loop, since notes can hold pictures too.
  blocks.push(...noteBlocks(root, reading));
  // Mammoth reports what it skipped only as text, so the messages are searched for equations,
  // embedded objects, old-style drawings and missing images.
  if (
    messages.some(({ message }) =>
      /unrecognised element.*(?:oMath|object|v:)|Could not find image/i.test(message),
    )
  ) {
    reading.warnings.add(WARNINGS.unread);
  }
  if (hasHeaderOrFooter(bytes)) reading.warnings.add(WARNINGS.margins);

  const pictures = new Map<string, WordBlocks['pictures'][number]>();
  const unshown = new Set<Block>();
  for (const { node, block } of reading.pictures) {
    // An unknown or absent type leaves both undefined, and the picture is then treated like one
    // that cannot be read.
    const [mimeType, ending] = SHOWN_PICTURE.exec(node.contentType ?? '') ?? [];
    const data = mimeType && (await readPicture(node));
    if (!data) {
      unshown.add(block);
      reading.warnings.add(WARNINGS.picture);
      continue;
    }
    // A logo that stands on every page is stored once.
    const key = `${createHash('sha256').update(data).digest('hex').slice(0, 24)}.${ending}`;
    pictures.set(key, { key, mimeType, bytes: data });
    // The block already stands in the tree, so setting its address here is enough.
    block.props.url = pictureUrl + key;
  }
  // Blocks without a picture go before the emptiness check: a file with nothing but an unreadable
  // picture still yields one empty paragraph.
  const kept = without(unshown, blocks);
  return {
    document: {
      schemaVersion: 1,
      warnings: [],
      blocks: kept.length > 0 ? kept : [newBlock('paragraph', PLAIN, [])],
    },
    pictures: [...pictures.values()],
    warnings: [...reading.warnings],
  };
}

/** Word writes empty ones into many files. */
function hasHeaderOrFooter(bytes: Buffer): boolean {
  const parts = openPackage(bytes, (name) => /^word\/(?:header|footer)\d*\.xml$/i.test(name));
  // Counts a text element only when something other than white space follows its opening tag, so
  // `<w:t/>` or a single space is no header. A drawing or picture counts without text.
  return [...parts.keys()].some((name) =>
    /<w:t(?: [^<>]*)?(?<!\/)>\s*[^\s<]|<w:drawing\b|<w:pict\b/.test(partText(parts, name) ?? ''),
  );
}

/**
 * A failure costs only this picture: the caller drops its block and adds a warning, while the rest
 * of the file is still read.
 */
async function readPicture(node: WordNode): Promise<Uint8Array<ArrayBuffer> | undefined> {
  try {
    return node.readAsBuffer && new Uint8Array(await node.readAsBuffer());
  } catch {
    return undefined;
  }
}

/**
 * Goes into the children as well, because pictures of a list item hang under it. The blocks are
 * changed in place, not copied.
 */
const without = (unwanted: Set<Block>, blocks: Block[]): Block[] =>
  blocks
    .filter((block) => !unwanted.has(block))
    .map((block) => Object.assign(block, { children: without(unwanted, block.children) }));

/**
 * Images and dividers get no `content` key at all, while an empty array is kept as content.
 */
const newBlock = (type: string, props: Block['props'], content?: Block['content']): Block => ({
  id: randomUUID(),
  type,
  props,
  ...(content && { content }),
  children: [],
});

/**
 * Turns sibling nodes into blocks and nests list items by their level. For levels 0, 1, 1, 0 the
 * second and third item become children of the first, and the fourth stands beside it.
 */
function toBlocks(nodes: WordNode[] = [], reading: Reading): Block[] {
  const blocks: Block[] = [];
  /** The list items that a deeper one may hang under. */
  let open: { level: number; block: Block }[] = [];
  for (const node of nodes) {
    // Reading a node appends its pictures to `reading.pictures`. Whatever lies beyond this count
    // afterwards belongs to this node.
    const known = reading.pictures.length;
    const isTable = node.type === 'table';
    const block = isTable ? tableBlock(node, reading) : paragraphBlock(node, reading);
    // The number remains in the text here instead of being counted by the editor, so the user is
    // told that it will not adjust itself.
    if (block && !node.listNumber && isListNumber(node.children?.[0])) reading.warnings.add(WARNINGS.numbers);
    const pictures = reading.pictures.slice(known).map((picture) => picture.block);
    if (isTable && pictures.length > 0) reading.warnings.add(WARNINGS.pictureInTable);

    if (block && node.listLevel !== undefined) {
      const level = node.listLevel;
      // Drops items of the same or a deeper level, so the last one left is the parent. An item
      // that skips a level hangs under the nearest shallower one.
      open = open.filter((item) => item.level < level);
      const siblings = open.at(-1)?.block.children ?? blocks;
      // The editor counts on by itself after an item of the same type. A start is needed only
      // where something else comes before: "3. c" after a plain paragraph gets 3, but "2. b" right
      // after "1. a" gets none.
      if (node.listNumber && node.listNumber > 1 && siblings.at(-1)?.type !== block.type) {
        block.props.start = node.listNumber;
        reading.warnings.add(WARNINGS.numbers);
      }
      siblings.push(block);
      // As children, the pictures do not come between this item and the next, which would
      // interrupt the counting.
      block.children.push(...pictures);
      open.push({ level, block });
    } else if (block || pictures.length > 0) {
      // Other content ends the nesting. An empty paragraph without pictures does not get here, so
      // mere spacing leaves the list open.
      open = [];
      blocks.push(...(block ? [block] : []), ...pictures);
    }
  }
  return blocks;
}

/** None for a paragraph without text: in Word those only make space, unless they have a number. */
function paragraphBlock(node: WordNode, reading: Reading): Block | undefined {
  // With a `listNumber` the first child is the number itself, which the editor will show on its
  // own.
  const content = inlineItems(node.listNumber ? node.children?.slice(1) : node.children, reading);
  // Pictures are noted in `reading` and add no item, so a paragraph with only a picture gives no
  // block, and `toBlocks` places the picture alone.
  if (!node.listNumber && content.every((item) => item.type === 'text' && item.text.trim() === ''))
    return undefined;
  const props = { ...PLAIN, textAlignment: ALIGNMENTS.get(node.alignment ?? '') ?? 'left' };
  const style = node.styleName ?? node.styleId ?? '';
  // Another style gives NaN, which counts as no level. Headings 7 to 9 become 6 below.
  const level = /^title$/i.test(style) ? 1 : Number(/^heading ?(\d)$/i.exec(style)?.[1]);
  // Comes before the list check, so a numbered heading stays a heading.
  if (level)
    return newBlock('heading', { ...props, level: Math.min(level, 6), isToggleable: false }, content);
  if (node.numbering) {
    return newBlock(node.numbering.isOrdered ? 'numberedListItem' : 'bulletListItem', props, content);
  }
  if (/quote$/i.test(style)) {
    return newBlock('quote', { backgroundColor: 'default', textColor: 'default' }, content);
  }
  return newBlock('paragraph', props, content);
}

/** A merged cell leaves empty ones in the places that it covers, so that each value stays under its heading. */
function tableBlock(table: WordNode, reading: Reading): Block | undefined {
  const ofType = (node: WordNode, type: string) =>
    (node.children ?? []).filter((child) => child.type === type);
  const rows = ofType(table, 'tableRow');
  const grid = rows.map((): InlineItem[][] => []);
  rows.forEach((row, rowIndex) => {
    let column = 0;
    for (const cell of ofType(row, 'tableCell')) {
      // Skips places that a taller cell from a row above has filled. An empty array counts as
      // filled, which is why covered places get `[]`.
      while (grid[rowIndex]?.[column]) column++;
      // A missing or zero span counts as 1, and the upper limit keeps a damaged file from asking
      // for an enormous table.
      const width = Math.min(Math.max(1, cell.colSpan || 1), MAX_COLUMNS);
      const height = cell.rowSpan || 1;
      if (width * height > 1) reading.warnings.add(WARNINGS.merged);
      // The slice ends with the last row, so too large a `rowSpan` adds none. A cell two columns
      // wide at column 0 puts its text in 0 and `[]` in 1, and the next cell then moves on to
      // column 2.
      grid.slice(rowIndex, rowIndex + height).forEach((line, down) => {
        for (let across = 0; across < width; across++) {
          line[column + across] = down + across === 0 ? inlineItems(cell.children, reading) : [];
        }
      });
    }
  });
  const width = grid.reduce((widest, line) => Math.max(widest, line.length), 0);
  if (width === 0) return undefined;
  const props = { ...PLAIN, colspan: 1, rowspan: 1 };
  // Rows can differ in length, so shorter ones are filled up with empty cells to the widest.
  return newBlock(
    'table',
    { textColor: 'default' },
    {
      type: 'tableContent',
      columnWidths: Array.from({ length: width }, () => null),
      ...(rows[0]?.isHeader && { headerRows: 1 }),
      rows: grid.map((line) => ({
        cells: Array.from({ length: width }, (_, at) => ({
          type: 'tableCell',
          content: line[at] ?? [],
          props,
        })),
      })),
    },
  );
}

function noteBlocks(root: WordNode, reading: Reading): Block[] {
  if (reading.noteReferences.length === 0) return [];
  reading.warnings.add(WARNINGS.notes);
  // The body sits in a node of its own so that its first paragraph is a first child. Beside the
  // "[1] " it would be a second one, and `ownText` would begin a new line.
  const paragraphs = reading.noteReferences.map((reference, at) => ({
    type: 'paragraph',
    children: [
      { type: 'text', value: `[${at + 1}] ` },
      { type: 'note', children: root.notes?.resolve(reference)?.body ?? [] },
    ],
  }));
  return [newBlock('divider', {}), ...toBlocks(paragraphs, reading)];
}

/** The text of some nodes, with a line for each paragraph among them. Their pictures are noted in `reading`. */
function inlineItems(nodes: WordNode[] = [], reading: Reading): InlineItem[] {
  const items: InlineItem[] = [];
  const write = (text: string, styles: TextItem['styles'], href: string | undefined) => {
    if (text === '') return;
    let last = items.at(-1);
    // Runs with the same address next to each other go on in one link. Text without an address
    // goes to `items` and thereby ends it.
    if (href && (last?.type !== 'link' || last.href !== href))
      items.push((last = { type: 'link', href, content: [] }));
    const target: InlineItem[] = href && last?.type === 'link' ? last.content : items;
    const before = target.at(-1);
    // Word cuts a sentence into many runs that look alike. The editor counts a line's end to the run before it.
    const continues = (run: TextItem) =>
      text === '\n' || JSON.stringify(run.styles) === JSON.stringify(styles);
    if (before?.type === 'text' && continues(before)) before.text += text;
    else target.push({ type: 'text', text, styles });
  };
  const walk = (siblings: WordNode[], styles: TextItem['styles'], href?: string) => {
    for (const [at, node] of siblings.entries()) {
      if (node.type === 'table') reading.warnings.add(WARNINGS.nested);
      if (node.type === 'commentReference') reading.warnings.add(WARNINGS.comments);
      if (node.type === 'image') reading.pictures.push({ node, block: imageBlock(node) });
      // `push` returns the new length, so the first reference writes "[1]" and `noteBlocks` can
      // number the notes by position.
      if (node.type === 'noteReference') write(`[${reading.noteReferences.push(node)}]`, {}, undefined);
      write(ownText(node, at === 0), styles, href);
      // Only runs carry styles; other nodes pass on those they were given.
      const inner = node.type === 'run' ? stylesOf(node) : styles;
      walk(node.children ?? [], inner, node.href && SAFE_LINK.test(node.href) ? node.href : href);
    }
  };
  walk(nodes, {});
  return items;
}

function ownText({ type, value, breakType, checked }: WordNode, isFirst: boolean): string {
  if (type === 'text') return value ?? '';
  if (type === 'tab') return '\t';
  if (type === 'checkbox') return checked ? '☒' : '☐';
  // Page and column breaks become a space, so that the words around them do not run together.
  if (type === 'break') return breakType === 'line' ? '\n' : ' ';
  // Separators stand between siblings, not before the first. A nested table of two rows thus reads
  // "a | b", then "c | d" on a new line.
  if (isFirst) return '';
  if (type === 'tableCell') return ' | ';
  return ['paragraph', 'table', 'tableRow'].includes(type) ? '\n' : '';
}

/**
 * The styles are added in a fixed order, which lets `inlineItems` compare two runs by their JSON.
 * A highlight of whatever colour becomes yellow.
 */
function stylesOf(run: WordNode): TextItem['styles'] {
  const styles: TextItem['styles'] = {};
  for (const [flag, style] of Object.entries(STYLES))
    if (run[flag as keyof typeof STYLES]) styles[style] = true;
  if (run.highlight) styles.backgroundColor = 'yellow';
  return styles;
}

/**
 * The address stays empty until `readWordBlocks` has read the picture and knows its key.
 */
const imageBlock = ({ altText = '' }: WordNode): Block =>
  newBlock('image', {
    textAlignment: 'left',
    backgroundColor: 'default',
    name: altText,
    url: '',
    caption: '',
    showPreview: true,
  });
