import { eq } from 'drizzle-orm';
import { getDb, knowledgeDocs, skills } from '#main/db/index.ts';
import { LAYER_CAPS, MAX_ARTIFACT_CHARS, readOn, truncate } from '../limits.ts';
import { documentText, type TurnDocument } from '../material/documents.ts';
import { storedText } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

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

export function knowledgeDocText(id: string): string {
  const row = getDb()
    .select({ content: knowledgeDocs.content })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.id, id))
    .get();
  return storedText(row?.content);
}

/** The rules that the owner has set, which the agent must keep. */
export function guidelinesLayer({ request, material, budget, items }: PromptDraft): string {
  const documents = material.guidelines.filter(({ why }) => request.loading === 'full' || why !== 'relevant');
  for (const { name } of material.rules) items.push({ kind: 'guideline', name, activation: 'always' });
  for (const { title, why, score } of documents) {
    const activation = why === 'relevant' ? 'smart' : 'always';
    items.push({ kind: 'guideline', name: title, activation, ...(score !== undefined && { score }) });
  }
  function* blocks() {
    for (const { name, rule } of material.rules) yield `## ${name}\n${truncate(rule)}`;
    for (const { id, title } of documents) {
      yield `## ${title}\n${truncate(knowledgeDocText(id), 'guideline', id)}`;
    }
  }
  const cap = LAYER_CAPS.guidelines;
  return budget.fit(joinBlocks('# Guidelines — follow them', blocks(), cap), cap);
}

/** The start of each document that the turn is about, for agents that cannot read it on demand. */
export function relevantDocumentsLayer({ request, material, budget, items }: PromptDraft): string {
  if (request.loading === 'lazy') return '';
  for (const { name, score } of material.documents) {
    items.push({ kind: 'artifact', name, activation: 'smart', ...(score !== undefined && { score }) });
  }
  const cap = LAYER_CAPS.artifacts;
  const blocks = material.documents.values().map(documentBlock);
  return budget.fit(joinBlocks('# Relevant Documents', blocks, cap), cap);
}

function documentBlock(document: TurnDocument): string {
  const { id, name, type } = document;
  const text = documentText(document);
  const isWhole = type === 'spreadsheet' || text.length <= MAX_ARTIFACT_CHARS;
  return `## ${name} (${type})\n${isWhole ? text : `${text.slice(0, MAX_ARTIFACT_CHARS)}\n${readOn('artifact', id)}`}`;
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

/** Instructions for kinds of work that this turn may be about. */
export function skillsLayer({ request, material, budget, items }: PromptDraft): string {
  const loaded = material.skills.filter(({ why }) => request.loading === 'full' || why !== 'relevant');
  for (const { name, why, score } of loaded) {
    const activation = why === 'relevant' ? 'smart' : 'always';
    items.push({ kind: 'skill', name, activation, ...(score !== undefined && { score }) });
  }
  const cap = LAYER_CAPS.skills;
  const blocks = loaded.values().map(({ id, name, description }) => {
    const instructions = truncate(instructionsOf(id), 'skill', id);
    return [`## ${name}`, description, instructions].filter(Boolean).join('\n');
  });
  return budget.fit(joinBlocks('# Skills — use them where they fit', blocks, cap), cap);
}

function instructionsOf(id: string): string {
  const row = getDb()
    .select({ instructions: skills.instructions })
    .from(skills)
    .where(eq(skills.id, id))
    .get();
  return storedText(row?.instructions);
}
