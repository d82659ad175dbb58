import { inArray } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { describeDoc, FULL_READ_CHARS } from '#main/knowledge/index.ts';
import { LAYER_CAPS } from '../limits.ts';
import type { KnowledgeFile } from '../material/knowledgeFiles.ts';
import { excerpt, storedText } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

const HEADING = `# Relevance Hints
These items matched your query. Use get_entity(entityType, id) to load full content before answering.
`;

/** The hints stand for what the layers of these kinds would hold. */
const CAP = Object.values(LAYER_CAPS).reduce((sum, cap) => sum + cap, -LAYER_CAPS.principles);

interface Hint {
  kind: string;
  name: string;
  score?: number | undefined;
  line: string;
}

/** One line for each thing that matches the turn, for agents that read on demand. */
export function relevanceHintsLayer({ request, material, budget, items }: PromptDraft): string {
  if (request.loading !== 'lazy') return '';
  const { contextFiles, guidelines, documents, todos, memories, skills } = material;
  const hints: Hint[] = [
    ...fileHints('context_file', contextFiles),
    ...fileHints('guideline', guidelines),
    ...documents.map(({ id, name, type, content, score }) => ({
      kind: 'artifact',
      name,
      score,
      line: `[id:${id}] (${type}, ${content.length} chars)`,
    })),
    ...todos.map(({ id, title, priority, dueDate, description, score }) => ({
      kind: 'todo',
      name: title,
      score,
      line: `[id:${id}] [${priority}]${dueDate ? ` (due ${dueDate})` : ''} — ${excerpt(description, 80)}`,
    })),
    ...memories.filter(isFound).map(({ id, title, content, score }) => {
      const text = storedText(content);
      return {
        kind: 'memory',
        name: title || excerpt(text, 40),
        score,
        line: `[id:${id}] — ${excerpt(text, 80)}`,
      };
    }),
    ...skills.filter(isFound).map(({ id, name, description, score }) => ({
      kind: 'skill',
      name,
      score,
      line: `[id:${id}] — ${excerpt(description, 80)}`,
    })),
  ];
  if (hints.length === 0) return '';
  for (const { kind, name, score } of hints) {
    items.push({ kind, name, activation: 'smart', ...(score !== undefined && { score }) });
  }
  const lines = hints.map(({ kind, name, line }) => `- [${kind}] "${excerpt(name, name.length)}" ${line}`);
  // A message such as "Log this" does not say which of the documents was handed over with it.
  const given = documents
    .filter(({ why }) => why === 'mentioned')
    .map(({ name }) => `"${excerpt(name, 80)}"`);
  if (given.length > 0) lines.push(`The owner gave you ${given.join(', ')} for this: read them first.`);
  return budget.fit(HEADING + lines.join('\n'), CAP);
}

const isFound = ({ why }: { why: string }): boolean => why === 'relevant';

function fileHints(kind: 'context_file' | 'guideline', files: readonly KnowledgeFile[]): Hint[] {
  const found = files.filter(isFound);
  if (found.length === 0) return [];
  const ids = found.map(({ id }) => id);
  const docs = new Map(
    getDb()
      .select()
      .from(knowledgeDocs)
      .where(inArray(knowledgeDocs.id, ids))
      .all()
      .map((doc) => [doc.id, doc]),
  );
  return found.flatMap(({ id, title, sourceUrl, score }) => {
    const doc = docs.get(id);
    if (!doc) return [];
    const { shape, about } = describe(doc);
    const link =
      kind === 'context_file' && sourceUrl ? ' [linked-url — use fetch_linked_content to read]' : '';
    return [{ kind, name: title, score, line: `[id:${id}] (${shape})${link} — ${excerpt(about, 160)}` }];
  });
}

/** How large a document is and how to read it. */
function describe(doc: typeof knowledgeDocs.$inferSelect): { shape: string; about: string } {
  const { sizeChars, sectionCount, about } = describeDoc(doc);
  const isShort = sizeChars <= FULL_READ_CHARS;
  return {
    about,
    shape: isShort
      ? `${sizeChars} chars`
      : `${sizeChars} chars, ${sectionCount} sections — get_entity returns an outline; then read a section or query it`,
  };
}
