/*
 * Lists what matched the turn but is not shown in full, one line per thing with its id, so that an
 * agent with lazy loading can fetch it. Each kind of material is filtered and turned into hints,
 * which all share the function that adds the day and, for mere matches, the best passage. The
 * hints are then recorded as items, and their lines are filtered for repeats and fitted to the
 * budget.
 */
import { inArray } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import {
  bestWindow,
  dayOfDoc,
  describeDoc,
  FULL_READ_CHARS,
  readingModelFor,
} from '#main/knowledge/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { LAYER_CAPS, SHORT_PAPER_CHARS, SHORT_RULE_CHARS } from '../limits.ts';
import type { Reason } from '../material/choose.ts';
import { documentText } from '../material/documents.ts';
import type { KnowledgeFile } from '../material/knowledgeFiles.ts';
import { excerpt, storedText } from '../material/storedText.ts';
import { isLongMemory } from './memory.ts';
import type { PromptDraft } from './PromptDraft.ts';
import { instructionsOf, isDocumentShown, isShown, knowledgeDocText } from './textLayers.ts';

/**
 * The text ends with a line break, so the joined lines can follow it directly.
 */
const HEADING = `# Relevance Hints
These items matched your query. Use get_entity(entityType, id) to load full content before answering.
`;

const PASSAGE_CHARS = 160;

/** The hints stand for what the layers of these kinds would hold. */
const CAP = Object.values(LAYER_CAPS).reduce((sum, cap) => sum + cap, -LAYER_CAPS.principles);

/** From which day a thing is, and which words of it have matched. */
type Found = (time: string, why: Reason, read: () => string) => string;

/**
 * The name and score also go into the draft's items, while the line holds only what follows the
 * kind and name in the prompt.
 */
interface Hint {
  kind: string;
  name: string;
  score?: number | undefined;
  line: string;
}

/** One line for each thing that matches the turn and is too long for the prompt, for agents that read on demand. */
export function relevanceHintsLayer(draft: PromptDraft): string {
  const { request, material, budget, items, isNew } = draft;
  // Other ways of loading leave here, before any item is recorded or any row is read.
  if (request.loading !== 'lazy') return '';
  const { contextFiles, guidelines, todos, memories, skills } = material;
  const documents = material.documents.filter((document) => !isDocumentShown(draft, document));
  const isHidden = (read: (id: string) => string, shortChars: number) => (row: { id: string; why: Reason }) =>
    !isShown(draft, row, read, shortChars);
  // It may have been found by a mere number, and opening it costs more than seeing that.
  const found: Found = (time, why, read) => {
    // The text comes as a function, so it is read only for a thing that was found as 'relevant'.
    // For other reasons the passage is empty and only the day remains in the brackets.
    const passage = why === 'relevant' ? bestWindow(read(), request.query, PASSAGE_CHARS) : '';
    return ` (of ${time.slice(0, 10)}${passage && `: "${oneLine(passage)}"`})`;
  };
  const hints: Hint[] = [
    ...fileHints('context_file', contextFiles.filter(isHidden(knowledgeDocText, SHORT_PAPER_CHARS)), found),
    ...fileHints('guideline', guidelines.filter(isHidden(knowledgeDocText, SHORT_RULE_CHARS)), found),
    ...documents.map((document) => {
      // The length is that of the stored content, while the passage is searched in what
      // documentText makes of it.
      const { id, name, type, content, why, lastModified, score } = document;
      const rest = found(lastModified, why, () => documentText(document));
      return { kind: 'artifact', name, score, line: `[id:${id}] (${type}, ${content.length} chars)${rest}` };
    }),
    ...todos.map(({ id, title, priority, dueDate, description, score }) => ({
      kind: 'todo',
      name: title,
      score,
      line: `[id:${id}] [${priority}]${dueDate ? ` (due ${dueDate})` : ''} — ${excerpt(description, 80)}`,
    })),
    ...memories.filter(isLongMemory).map(({ id, title, content, why, createdAt, score }) => {
      // Converted once, since the name of an untitled memory, the line and the passage all draw on
      // the same text.
      const text = storedText(content);
      return {
        kind: 'memory',
        name: title || excerpt(text, 40),
        score,
        line: `[id:${id}] — ${excerpt(text, 80)}${found(createdAt, why, () => text)}`,
      };
    }),
    ...skills.filter(isHidden(instructionsOf, SHORT_RULE_CHARS)).map(({ id, name, description, score }) => ({
      kind: 'skill',
      name,
      score,
      line: `[id:${id}] — ${excerpt(description, 80)}`,
    })),
  ];
  // The score is left out as a property when it is undefined, instead of being set to undefined.
  for (const { kind, name, score } of hints) {
    items.push({ kind, name, activation: 'smart', ...(score !== undefined && { score }) });
  }
  // What isNew judges is the finished line with kind, name and id, not the id alone.
  const lines = hints
    .map(({ kind, name, line }) => `- [${kind}] "${excerpt(name, name.length)}" ${line}`)
    .filter(isNew);
  return lines.length > 0 ? budget.fit(HEADING + lines.join('\n'), CAP) : '';
}

function fileHints(
  kind: 'context_file' | 'guideline',
  files: readonly KnowledgeFile[],
  found: Found,
): Hint[] {
  // Without files there is nothing to look up, so no query is run.
  if (files.length === 0) return [];
  const ids = files.map(({ id }) => id);
  // One query fetches the rows of all files. The map finds them by id, so that the hints keep the
  // order of the files whatever order the rows come in.
  const docs = new Map(
    getDb()
      .select()
      .from(knowledgeDocs)
      .where(inArray(knowledgeDocs.id, ids))
      .all()
      .map((doc) => [doc.id, doc]),
  );
  return files.flatMap(({ id, title, sourceUrl, why, score }) => {
    const doc = docs.get(id);
    // A file whose row is not in the table gives no hint.
    if (!doc) return [];
    const { shape, about } = describe(doc);
    // Only context files get this mark. A guideline with a source address is listed without it.
    const link =
      kind === 'context_file' && sourceUrl ? ' [linked-url — use fetch_linked_content to read]' : '';
    const rest = found(dayOfDoc(doc), why, () => readingModelFor(doc).text);
    const line = `[id:${id}] (${shape})${link} — ${excerpt(about, 160)}${rest}`;
    return [{ kind, name: title, score, line }];
  });
}

/** How large a document is and how to read it. */
function describe(doc: typeof knowledgeDocs.$inferSelect): { shape: string; about: string } {
  const { sizeChars, sectionCount, about } = describeDoc(doc);
  // A document of exactly FULL_READ_CHARS still counts as short. Above that the line also tells
  // the number of sections and that an outline comes first.
  const isShort = sizeChars <= FULL_READ_CHARS;
  return {
    about,
    shape: isShort
      ? `${sizeChars} chars`
      : `${sizeChars} chars, ${sectionCount} sections — get_entity returns an outline; then read a section or query it`,
  };
}
