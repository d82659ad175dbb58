/*
 * Turns stored markdown or block JSON into one plain text and divides it into sections that an
 * agent can read one by one. The content first becomes units, one for each line or block with
 * text; headings among them group the units into segments, and segments over the limit are cut
 * into pieces. Section bounds are positions in the joined text, so they must be used with the text
 * of the same model. Finished models are kept in a cache by document id and rebuilt when the
 * content or format differs.
 */
import { type Block, headingLevel, parseDocumentJson, shownTexts } from '#shared/documents/index.ts';

export const MAX_SECTION_CHARS = 4000;
/** No piece of a split section is shorter than this share of the limit, except the last. */
const EARLIEST_CUT = 0.4;
const MAX_SUBHEADINGS = 6;
const MAX_TITLE_CHARS = 100;
const LEAD_CHARS = 240;
/**
 * Counts the stored content of the cached documents, not the size of their models.
 */
const MAX_CACHED_CHARS = 30_000_000;

export interface KnowledgeDocText {
  id: string;
  title: string;
  content: string;
  contentFormat: string | null;
}

interface Unit {
  text: string;
  /** 0 for body text. */
  level: number;
}

interface PlacedUnit extends Unit {
  start: number;
}

export interface Section {
  /** "s1", "s2" and so on. */
  id: string;
  title: string;
  /**
   * 0 for an opening without a heading, for the later parts of a split section, and throughout a
   * document without headings.
   */
  level: number;
  start: number;
  /**
   * Exclusive, and equal to the next section's start; the line break between two sections belongs
   * to the earlier one.
   */
  end: number;
  lead: string;
  subheadings: string[];
}

/** A document as one plain text, which its sections cover without gaps. */
export interface ReadingModel {
  text: string;
  sections: Section[];
}

/**
 * Ordered from the least to the most recently read, because a Map keeps the order of insertion.
 */
const cache = new Map<string, { content: string; format: string | null; model: ReadingModel }>();

export function readingModelFor({ id, content, contentFormat: format }: KnowledgeDocText): ReadingModel {
  const known = cache.get(id);
  const isCurrent = known?.content === content && known.format === format;
  const entry = isCurrent ? known : { content, format, model: buildReadingModel({ content, format }) };
  // Setting an existing key would leave it in its old place, so it is removed first to move to the
  // end.
  cache.delete(id);
  cache.set(id, entry);
  if (!isCurrent) forgetOldest();
  return entry.model;
}

function forgetOldest(): void {
  let chars = cache.values().reduce((sum, { content }) => sum + content.length, 0);
  for (const [id, { content }] of cache) {
    // The document just read is last and stays even if it exceeds the limit alone.
    if (chars <= MAX_CACHED_CHARS || cache.size === 1) return;
    cache.delete(id);
    chars -= content.length;
  }
}

export function buildReadingModel(row: { content?: string | null; format: string | null }): ReadingModel {
  let offset = 0;
  const units = unitsOf(row.content ?? '', row.format).map(({ text, level }) => {
    const start = offset;
    // One more for the line break that joins the units below; both have to change together, or
    // every later position is off.
    offset += text.length + 1;
    return { text, level, start };
  });
  const text = units.map((unit) => unit.text).join('\n');
  if (text === '') return { text, sections: [] };

  // Sections break at the two highest levels in use.
  const levels = [...new Set(units.map(({ level }) => level))].filter(Boolean).toSorted((a, b) => a - b);
  // With levels 2, 3 and 4 in use this is 3: levels 2 and 3 open sections, and 4 becomes a
  // subheading. Without headings it is 0, and the whole text is one segment.
  const boundary = levels[1] ?? levels[0] ?? 0;
  const opensSection = ({ level }: Unit) => level > 0 && level <= boundary;
  const segments: PlacedUnit[][] = [];
  for (const unit of units) {
    const current = segments.at(-1);
    if (current && !opensSection(unit)) current.push(unit);
    else segments.push([unit]);
  }

  const sections: Section[] = [];
  for (const [index, segment] of segments.entries()) {
    // Only the first unit of a segment can open a section, so this finds that one or nothing, as
    // for text before the first heading.
    const heading = segment.find(opensSection);
    const title = heading ? headingTitle(heading) : 'Opening';
    const deeper = segment.filter(({ level }) => level > boundary);
    const pieces = splitRange(
      text,
      segment,
      segment[0]?.start ?? 0,
      segments[index + 1]?.[0]?.start ?? text.length,
    );
    for (const [i, { start, end }] of pieces.entries()) {
      const number = sections.length + 1;
      // Only the first piece contains the heading line, which is then left out of the lead.
      const ownHeading = i === 0 ? heading : undefined;
      const pieceTitle = pieces.length > 1 ? `${title} (part ${i + 1} of ${pieces.length})` : title;
      sections.push({
        id: `s${number}`,
        title: boundary === 0 ? `Part ${number}` : pieceTitle,
        level: ownHeading?.level ?? 0,
        start,
        end,
        lead: leadOf(text.slice(start + (ownHeading?.text.length ?? 0), end)),
        subheadings: deeper
          .filter((unit) => unit.start >= start && unit.start < end)
          .slice(0, MAX_SUBHEADINGS)
          .map(headingTitle),
      });
    }
  }
  return { text, sections };
}

function unitsOf(content: string, format: string | null): Unit[] {
  if (format !== 'blocknote') return unitsFromLines(content);
  try {
    return unitsFromBlocks(parseDocumentJson(content).blocks);
  } catch {
    // Content that cannot be read as a block document is treated as plain lines, so it stays
    // readable.
    return unitsFromLines(content);
  }
}

function unitsFromBlocks(blocks: Block[]): Unit[] {
  const texts = shownTexts(blocks);
  // Children follow their parent, even where the parent has no text of its own and gives no unit.
  return blocks.flatMap((block, index) => {
    const text = texts[index];
    const level = block.type === 'heading' ? Math.max(1, headingLevel(block)) : 0;
    return [...(text ? [{ text, level }] : []), ...unitsFromBlocks(block.children)];
  });
}

/** A unit for each line that has text. Inside fenced code, "#" begins a comment and no heading. */
function unitsFromLines(content: string): Unit[] {
  let inCode = false;
  return content.split(/\r?\n/).flatMap((text) => {
    if (/^\s*(?:```|~~~)/.test(text)) inCode = !inCode;
    const marks = inCode ? undefined : /^(#{1,6})\s+\S/.exec(text)?.[1];
    return text.trim() ? [{ text, level: marks?.length ?? 0 }] : [];
  });
}

/**
 * Cuts a range into pieces up to the limit. Each cut lies behind `floor`, which is 1,600
 * characters into the piece, so the loop advances every time. A heading between floor and limit is
 * preferred, the last one if there are several; then the last unit that starts there; then a place
 * inside a unit.
 */
function splitRange(text: string, units: PlacedUnit[], from: number, to: number) {
  const pieces: { start: number; end: number }[] = [];
  let start = from;
  let next = 0;
  while (to - start > MAX_SECTION_CHARS) {
    const limit = start + MAX_SECTION_CHARS;
    const floor = start + Math.floor(MAX_SECTION_CHARS * EARLIEST_CUT);
    // `next` is kept from piece to piece, since starts only grow and units before the floor cannot
    // serve a later cut.
    while ((units[next]?.start ?? Infinity) <= floor) next++;
    let beyond = next;
    while ((units[beyond]?.start ?? Infinity) <= limit) beyond++;
    const cuts = units.slice(next, beyond);
    const end =
      (cuts.findLast(({ level }) => level > 0) ?? cuts.at(-1))?.start ?? cutPoint(text, floor, limit);
    pieces.push({ start, end });
    start = end;
  }
  return [...pieces, { start, end: to }];
}

/** Where to cut between two places: after a sentence, else after a word, and never inside a character. */
export function cutPoint(text: string, floor: number, limit: number): number {
  const window = text.slice(floor, limit);
  for (const gap of ['\n', '. ', ' ']) {
    const at = window.lastIndexOf(gap);
    // The gap stays with the earlier piece, so the next one begins with text.
    if (at >= 0) return floor + at + gap.length;
  }
  // A character outside the basic plane takes two places; when its first half is the last one
  // before the limit, the cut moves in front of it.
  return /[\uD800-\uDBFF]/.test(text.charAt(limit - 1)) ? limit - 1 : limit;
}

/**
 * Cuts before it joins the whitespace, so the result may be shorter than `length`. A character
 * halved by the cut is replaced, to keep the string well formed.
 */
const oneLine = (text: string, length: number): string =>
  text.trimStart().slice(0, length).replaceAll(/\s+/g, ' ').trim().toWellFormed();

const headingTitle = ({ text }: Unit): string => oneLine(text.replace(/^#{1,6}\s+/, ''), MAX_TITLE_CHARS);

const leadOf = (body: string): string => oneLine(body, LEAD_CHARS);
