/*
 * Turns records into a search query, and what a search has found into text for a prompt. The query
 * is collected from the strings under a few telling keys, down to a limited depth and length. The
 * findings become one section for each kind that has any, with every item shortened to a single
 * line.
 */
import { isRecord } from '#shared/isRecord.ts';
import { withOrigin } from './originOf.ts';
import type { RelevantContext } from './retrieveRelevantContext.ts';

const MAX_QUERY_CHARS = 1000;
const MAX_DEPTH = 3;
const TELLING_KEYS = new Set(
  'name title role description goal goals intent summary body purpose objective'.split(' '),
);

function* textsOf(value: unknown, depth: number): Generator<string> {
  // Lists and records each cost a level. In `{ goals: [{ title: 'x' }] }` the string lies at depth
  // 3 and is still read; anything nested deeper is ignored.
  if (depth > MAX_DEPTH) return;
  if (typeof value === 'string') {
    if (value.trim()) yield value.trim();
  } else if (Array.isArray(value)) {
    // Elements have no key to be judged by, so the list's own key decides for them.
    for (const element of value) yield* textsOf(element, depth + 1);
  } else if (isRecord(value)) {
    for (const [key, member] of Object.entries(value))
      if (TELLING_KEYS.has(key)) yield* textsOf(member, depth + 1);
  }
}

/** What a record, such as an agent's profile, is about, as a query. */
export function buildRetrievalQuery(input: unknown): string {
  let query = '';
  for (const text of textsOf(input, 0)) {
    query += query ? ` ${text}` : text;
    // The generator is lazy, so stopping here leaves the rest of the record unread. The last text
    // may overshoot, hence the cut below.
    if (query.length > MAX_QUERY_CHARS) break;
  }
  return query.slice(0, MAX_QUERY_CHARS);
}

/**
 * A cut can split a character made of two code units; `toWellFormed` replaces the stray half. Line
 * breaks become blanks, so that an item stays one list entry.
 */
const opening = (text: string, length: number): string =>
  text.slice(0, length).toWellFormed().replaceAll('\n', ' ');

const fileLine = ({ name, content }: { name: string; content: string }): string =>
  `- **${name}**: ${opening(content, 200)}`;

/** A block for a prompt; empty when nothing was found. */
export function formatRelevantContext({
  guidelines,
  contextFiles,
  memories,
  skills,
  artifacts,
}: RelevantContext): string {
  const sections = Object.entries({
    '### Guidelines': guidelines.map(fileLine),
    '### Context Files': contextFiles.map(fileLine),
    '### Workspace Knowledge': memories.map((memory) => `- ${opening(withOrigin(memory), 240)}`),
    '### Relevant Skills': skills.map(
      ({ name, description }) => `- **${name}**: ${opening(description, 150)}`,
    ),
    '### Related Documents': artifacts.map(({ name, type }) => `- "${name}" (${type})`),
  })
    .filter(([, lines]) => lines.length > 0)
    .map(([heading, lines]) => [heading, ...lines].join('\n'));
  return sections.length > 0
    ? ['## Relevant Knowledge (matched to your intent)', ...sections].join('\n\n')
    : '';
}
