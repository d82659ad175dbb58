/*
 * Answers an agent's request to read a knowledge document, and tells it in the answer how to ask
 * for the next piece. A request is served from the document's reading model as one section, a page
 * of characters, the sections that match a query, the whole text or, for a long document, an
 * outline with the opening sections. Section ids and character offsets refer to the model's plain
 * text and not to the stored content, so they hold only while that content is unchanged. A
 * separate function describes a document in brief from the same model.
 */
import { rankSections } from './rankSections.ts';
import { type KnowledgeDocText, type ReadingModel, readingModelFor, type Section } from './readingModel.ts';

/** Up to this length, agents get a document in one piece. */
export const FULL_READ_CHARS = 12_000;
/**
 * As long as the longest section the reading model makes, so the first section fits into the
 * opening whole.
 */
const OPENING_CHARS = 4000;
const MAX_PAGE_CHARS = 12_000;
const QUERY_TEXT_BUDGET = 9000;
const MAX_MATCHES = 3;
const MAX_OTHER_MATCHES = 5;
const OUTLINE_CHARS = 6000;
const SHORT_OUTLINE_CHARS = 3000;
/** Tried in turn until the outline fits. */
const LEAD_LENGTHS = [120, 60, 0];

/** A section, else a page in characters, else a query; without any, the whole document or its start. */
export interface KnowledgeReadRequest {
  /**
   * Does not affect what is read; it is only repeated in the instructions for the next call.
   */
  entityType: 'guideline' | 'context_file';
  section?: string;
  offset?: number;
  limit?: number;
  query?: string;
}

/** Ready as the answer of a tool. */
export interface KnowledgeReadResult {
  error?: string;
  sizeChars?: number;
  sectionCount?: number;
  outline?: string;
  section?: string;
  content?: string;
  showing?: string;
  previousSection?: string;
  nextSection?: string;
  matches?: { section: string; content: string }[];
  otherMatchingSections?: string[];
  /** Tells the agent how to make its next call. */
  howToRead?: string;
}

/**
 * Puts a comma before each group of three digits: 13000 becomes "13,000".
 */
const fmt = (number: number): string => String(number).replaceAll(/\B(?=(?:\d{3})+$)/g, ',');
const sectionLabel = ({ id, title }: Section): string => `${id} · ${title}`;
const textOf = ({ text }: ReadingModel, { start, end }: Section): string => text.slice(start, end);
/**
 * NaN becomes 0 before the bounds apply, so the result is a whole number within them for whole
 * bounds.
 */
const clamp = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Math.floor(value) || 0));

/**
 * The order of the checks decides which argument wins when several are given: section, then offset
 * or limit, then query. An empty section or a blank query counts as not given, whereas an offset
 * of 0 is a real request for a page.
 */
export function readKnowledgeDoc(doc: KnowledgeDocText, request: KnowledgeReadRequest): KnowledgeReadResult {
  const { entityType, section, offset, limit, query } = request;
  const model = readingModelFor(doc);
  const how = `get_entity with entityType "${entityType}", id "${doc.id}"`;
  if (section) return readSection(model, how, section, doc.title);
  if (typeof offset === 'number' || typeof limit === 'number') return readPage(model, how, request);
  if (query?.trim()) return readMatches(model, how, query);
  return model.text.length <= FULL_READ_CHARS ? { content: model.text } : readOpening(model, how);
}

function readSection(model: ReadingModel, how: string, id: string, docTitle: string): KnowledgeReadResult {
  const { text, sections } = model;
  const index = sections.findIndex((section) => section.id === id);
  // For an unknown id the index is -1, and `next` would then be the first section; the check below
  // returns before it is used.
  const [previous, section, next] = [sections[index - 1], sections[index], sections[index + 1]];
  if (!section) {
    const outline = renderOutline(model, SHORT_OUTLINE_CHARS);
    return { error: `Section "${id}" not found in "${docTitle}". Its sections are:\n${outline}` };
  }
  return {
    section: sectionLabel(section),
    content: textOf(model, section),
    showing: `section ${fmt(index + 1)} of ${fmt(sections.length)} (characters ${fmt(section.start)}–${fmt(section.end)} of ${fmt(text.length)})`,
    ...(previous && { previousSection: sectionLabel(previous) }),
    ...(next && { nextSection: sectionLabel(next) }),
    howToRead: next ? `Next: ${how} and section "${next.id}".` : 'This is the last section.',
  };
}

/**
 * Out-of-range numbers are moved into range instead of refused. For "abc", offset -4 and limit 0
 * give characters 0 to 1, so a page moves forward unless the text has ended. The next offset is
 * written without commas, so that the agent can pass it on as a number.
 */
function readPage({ text }: ReadingModel, how: string, request: KnowledgeReadRequest): KnowledgeReadResult {
  const start = clamp(request.offset ?? 0, 0, text.length);
  const end = Math.min(text.length, start + clamp(request.limit ?? MAX_PAGE_CHARS, 1, MAX_PAGE_CHARS));
  return {
    // Model vendors refuse half of a character.
    content: text.slice(start, end).toWellFormed(),
    showing: `characters ${fmt(start)}–${fmt(end)} of ${fmt(text.length)}`,
    howToRead: end < text.length ? `Continue: ${how} and offset ${end}.` : 'End of document.',
  };
}

function readMatches(model: ReadingModel, how: string, query: string): KnowledgeReadResult {
  const ranked = rankSections(model, query).map(({ section }) => section);
  if (ranked.length === 0) {
    const outline = renderOutline(model, SHORT_OUTLINE_CHARS);
    return {
      matches: [],
      howToRead: `No section mentions those words. Sections:\n${outline}\nRead one with ${how} and section "<id>".`,
    };
  }
  // The best section is shown whatever its length; later ones only while the total stays within
  // the budget. Three sections of 4,000 characters give two matches, as the third would bring the
  // total to 12,000.
  const matches = [];
  let chars = 0;
  for (const section of ranked.slice(0, MAX_MATCHES)) {
    chars += section.end - section.start;
    if (matches.length > 0 && chars > QUERY_TEXT_BUDGET) break;
    matches.push({ section: sectionLabel(section), content: textOf(model, section) });
  }
  // Starts right behind the matches shown, so a section dropped for its length is the first one
  // named here.
  const others = ranked.slice(matches.length, matches.length + MAX_OTHER_MATCHES).map(sectionLabel);
  return {
    matches,
    ...(others.length > 0 && { otherMatchingSections: others }),
    howToRead: `Showing the ${matches.length} best-matching section(s) of ${fmt(model.sections.length)}. Read any other with ${how} and section "<id>".`,
  };
}

function readOpening(model: ReadingModel, how: string): KnowledgeReadResult {
  const { text, sections } = model;
  // Sections follow each other without gaps, so those that end within the limit are the first
  // ones. With sections of 1,515 characters, the ends 1,515 and 3,030 fit and 4,545 does not: two
  // are shown, and `sections[shown]` is the third, which the instructions offer as the example.
  const shown = Math.max(1, sections.filter(({ end }) => end <= OPENING_CHARS).length);
  return {
    sizeChars: text.length,
    sectionCount: sections.length,
    outline: renderOutline(model),
    content: text.slice(0, sections[shown - 1]?.end),
    showing: `${shown === 1 ? 'section 1' : `sections 1–${fmt(shown)}`} of ${fmt(sections.length)} only — this document is long (${fmt(text.length)} characters)`,
    howToRead: `To read more, call ${how} plus ONE of: section "<id>" from the outline (e.g. "${sections[shown]?.id ?? 's1'}"), query "<words to find>" (returns the best-matching sections), or offset/limit (characters, up to ${fmt(MAX_PAGE_CHARS)} at a time).`,
  };
}

/** Shortens the leads to fit the limit; where that is not enough, it says which sections are left out. */
function renderOutline({ sections }: ReadingModel, limit = OUTLINE_CHARS): string {
  const linesWithin = (room: number, leadLength: number): string[] => {
    // Starts at -1 because joined lines have one line break fewer than there are lines.
    let chars = -1;
    const lines = [];
    for (const section of sections) {
      const line = outlineLine(section, leadLength);
      chars += line.length + 1;
      if (chars > room) break;
      lines.push(line);
    }
    return lines;
  };
  for (const leadLength of LEAD_LENGTHS) {
    const lines = linesWithin(limit, leadLength);
    if (lines.length === sections.length) return lines.join('\n');
  }
  // Called first with the full number of sections, to reserve room for the longest form this note
  // can take. The real number listed is never higher, so lines and note together stay within the
  // limit.
  const rest = (listed: number) =>
    `\n… and so on from s${listed + 1} to s${sections.length}: find them with a query.`;
  const lines = linesWithin(limit - rest(sections.length).length, 0);
  return lines.join('\n') + rest(lines.length);
}

function outlineLine(section: Section, leadLength: number): string {
  const { start, end, subheadings, lead } = section;
  const includes = subheadings.length > 0 ? ` (includes: ${subheadings.join('; ')})` : '';
  const line = `${sectionLabel(section)} · ${fmt(end - start)} chars${includes}`;
  if (leadLength <= 0 || !lead) return line;
  if (lead.length <= leadLength) return `${line} — ${lead}`;
  // Cuts at the last gap, to leave no half word; a lead without a gap is cut inside its word.
  return `${line} — ${lead
    .slice(0, leadLength)
    .replace(/\s+\S*$/, '')
    .toWellFormed()}…`;
}

/** `about` names the sections of a long document, and is the start of a short one. */
export function describeDoc(
  doc: KnowledgeDocText,
  { text, sections }: ReadingModel = readingModelFor(doc),
): { sizeChars: number; sectionCount: number; about: string } {
  // Level 0 leaves out the opening and the later parts of a split section. Its first part stays,
  // without the "(part 1 of 3)" behind its title.
  const titles = sections
    .filter(({ level }) => level > 0)
    .map(({ title }) => title.replace(/ \(part 1 of \d+\)$/, ''));
  // A short document, or one with at most one title, is described by the first lead that is not
  // empty, and by its titles when no section has a lead.
  const about =
    text.length > FULL_READ_CHARS && titles.length > 1
      ? `Covers: ${titles.slice(0, 12).join('; ')}`
      : (sections.find(({ lead }) => lead)?.lead ?? titles.join('; '));
  return { sizeChars: text.length, sectionCount: sections.length, about };
}
