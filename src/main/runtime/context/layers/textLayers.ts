import { eq } from 'drizzle-orm';
import { getDb, knowledgeDocs, skills } from '#main/db/index.ts';
import { holdOutsideText } from '#main/lib/index.ts';
import {
  LAYER_CAPS,
  MAX_ARTIFACT_CHARS,
  readOn,
  SHORT_PAPER_CHARS,
  SHORT_RULE_CHARS,
  truncate,
} from '../limits.ts';
import type { Reason } from '../material/choose.ts';
import { documentText, type TurnDocument } from '../material/documents.ts';
import { storedText } from '../material/storedText.ts';
import { countKnowledgeUse } from './countKnowledgeUse.ts';
import type { PromptDraft } from './PromptDraft.ts';

/** What stands in every prompt of an agent, and what was chosen for one message. */
export type Part = 'standing' | 'chosen';

export const isOf =
  (part: Part) =>
  ({ why }: { why: Reason }): boolean =>
    (why === 'always' || why === 'linked') === (part === 'standing');

/**
 * Whether a text stands in the prompt. A long one that only matches is named, and the agent reads it on demand: opening
 * a short one would cost more than its words do.
 */
export const isShown = (
  { request }: PromptDraft,
  { id, why }: { id: string; why: Reason },
  read: (id: string) => string,
  shortChars: number,
): boolean => request.loading === 'full' || why !== 'relevant' || isShort(read(id), shortChars);

/** Files and pages that have not been read yet have no text. */
const isShort = ({ length }: string, shortChars: number): boolean => length > 0 && length <= shortChars;

/** One that the owner has handed over can be long as well. */
export const isDocumentShown = ({ request }: PromptDraft, document: TurnDocument): boolean =>
  request.loading === 'full' || isShort(documentText(document), SHORT_PAPER_CHARS);

/**
 * Blocks with blank lines between them. Reading stops once they fill the layer: a workspace may have a thousand
 * documents, and what comes after would be cut off anyway.
 */
export function joinBlocks(heading: string, blocks: Iterable<string>, cap: number): string {
  let text = '';
  for (const block of blocks) {
    if (!block) continue;
    text += text ? `\n\n${block}` : block;
    if (text.length > cap) break;
  }
  return text && `${heading}\n${text}`;
}

/** A text under its title, which many texts begin with. */
export function titled(title: string, text: string, heading = title, remark = ''): string {
  const [first = '', ...others] = text.split('\n');
  const isRepeated = first.replace(/^#+ */, '').trim() === title.trim();
  return `## ${heading}\n${remark}${isRepeated ? others.join('\n').trim() : text.trim()}`;
}

/** Under the title of what an agent or somebody else may have written: the agent weighs it by that. */
export const byWhom = (id: string): string =>
  holdOutsideText([id]) ? '(Not in the owner’s own words: an agent or somebody else wrote it.)\n' : '';

export function knowledgeDocText(id: string): string {
  const row = getDb()
    .select({ content: knowledgeDocs.content })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.id, id))
    .get();
  return storedText(row?.content);
}

/** The rules that the owner has set, which the agent must keep. */
export function guidelinesLayer(draft: PromptDraft, part: Part): string {
  const { material, budget, items, isNew } = draft;
  const rules = material.rules.filter(isOf(part));
  const documents = material.guidelines.filter(
    (row) => isOf(part)(row) && isShown(draft, row, knowledgeDocText, SHORT_RULE_CHARS),
  );
  countKnowledgeUse(documents.map(({ id }) => id));
  for (const { name } of rules) items.push({ kind: 'guideline', name, activation: 'always' });
  for (const { title, why, score } of documents) {
    const activation = why === 'relevant' ? 'smart' : 'always';
    items.push({ kind: 'guideline', name: title, activation, ...(score !== undefined && { score }) });
  }
  function* blocks() {
    for (const { name, rule } of rules) yield `## ${name}\n${truncate(rule)}`;
    for (const { id, title } of documents) {
      yield titled(title, truncate(knowledgeDocText(id), 'guideline', id));
    }
  }
  const heading = part === 'standing' ? '# Guidelines — follow them' : '# Guidelines for this — follow them';
  const cap = LAYER_CAPS.guidelines;
  return budget.fit(joinBlocks(heading, blocks().filter(isNew), cap), cap);
}

/**
 * The documents that the message is about: short ones, and for agents that cannot read on demand the start of each. One
 * that the message quotes whole, as a standing job's does, is there already.
 */
export function relevantDocumentsLayer(draft: PromptDraft): string {
  const { budget, items, isNew } = draft;
  const { message } = draft.request;
  const isQuoted = (document: TurnDocument) =>
    documentText(document)
      .split('\n')
      .every((line) => message.includes(line));
  const documents = draft.material.documents.filter(
    (document) => isDocumentShown(draft, document) && !isQuoted(document),
  );
  for (const { name, score } of documents) {
    items.push({ kind: 'artifact', name, activation: 'smart', ...(score !== undefined && { score }) });
  }
  const cap = LAYER_CAPS.artifacts;
  // An agent with tools may be asked to change it.
  const mark = ({ id }: TurnDocument) => (draft.request.loading === 'lazy' ? ` [id:${id}]` : '');
  const blocks = documents
    .values()
    .map((document) => documentBlock(document, mark(document)))
    .filter(isNew);
  return budget.fit(joinBlocks('# Relevant Documents', blocks, cap), cap);
}

/** Beside what was only found: of two that disagree the newer one holds. */
export const whenFound = (why: Reason, time: string): string =>
  why === 'relevant' ? `(Last changed on ${time.slice(0, 10)}.)\n` : '';

function documentBlock(document: TurnDocument, mark: string): string {
  const { id, name, type, why, lastModified } = document;
  const text = documentText(document);
  const isWhole = type === 'spreadsheet' || text.length <= MAX_ARTIFACT_CHARS;
  return `## ${name} (${type})${mark}\n${whenFound(why, lastModified)}${byWhom(id)}${isWhole ? text : `${text.slice(0, MAX_ARTIFACT_CHARS)}\n${readOn('artifact', id)}`}`;
}

/** The owner's to-dos that the turn is about, for agents that cannot read them on demand. */
export function todosLayer({ request, material, budget, items }: PromptDraft): string {
  if (request.loading === 'lazy' || material.todos.length === 0) return '';
  const lines = material.todos.map(({ title, status, priority, dueDate, description, score }) => {
    items.push({ kind: 'todo', name: title, activation: 'smart', ...(score !== undefined && { score }) });
    const facts = [status, priority, dueDate && `due ${dueDate}`].filter(Boolean).join(', ');
    return `- ${title} (${facts})${description && `: ${description}`}`;
  });
  return budget.fit(`# To-dos\n${lines.join('\n')}`, LAYER_CAPS.tasks);
}

/** Instructions for kinds of work. */
export function skillsLayer(draft: PromptDraft, part: Part): string {
  const { material, budget, items, isNew } = draft;
  const loaded = material.skills.filter(
    (row) => isOf(part)(row) && isShown(draft, row, instructionsOf, SHORT_RULE_CHARS),
  );
  for (const { name, why, score } of loaded) {
    const activation = why === 'relevant' ? 'smart' : 'always';
    items.push({ kind: 'skill', name, activation, ...(score !== undefined && { score }) });
  }
  const cap = LAYER_CAPS.skills;
  const blocks = loaded.values().map(({ id, name, description }) => {
    const instructions = truncate(instructionsOf(id), 'skill', id);
    return [`## ${name}`, description, instructions].filter(Boolean).join('\n');
  });
  const heading = part === 'standing' ? '# Skills — use them where they fit' : '# Skills for this — use them';
  return budget.fit(joinBlocks(heading, blocks.filter(isNew), cap), cap);
}

export function instructionsOf(id: string): string {
  const row = getDb()
    .select({ instructions: skills.instructions })
    .from(skills)
    .where(eq(skills.id, id))
    .get();
  return storedText(row?.instructions);
}
