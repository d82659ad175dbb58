import { createHash } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeProjections, timestamp } from '#main/db/index.ts';
import { jaccardSimilarity } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findMemoryTopic, type MemoryTopic } from '#shared/memoryTopics.ts';
import { oneLine } from '#shared/oneLine.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { updateProjection, type KnowledgeProjection } from '../graph/projections.ts';

const log = createLogger('topic-documents');

const GENERATOR = 'topic-documents:v2';
/** A merge replaces the older entry, so two entries must share most of their words. */
const MERGE_THRESHOLD = 0.6;

/** Splits a body into what stands before the first entry, and the entries. */
const BEFORE_ENTRY = /\n+---\n+(?=### )|\n+(?=### )/;
const DIVIDER = '\n\n---\n\n';

export interface TopicEntry {
  title: string;
  description: string;
  tags: string[];
}

const headOf = ({ label, description }: MemoryTopic): string => `# ${label}\n> ${description}\n`;

/** A line that only looks like the start of an entry is indented. */
export const asTopicText = (text: string): string => text.trim().replaceAll(/^(?=### |---)/gm, ' ');

/** As it stands in a body. */
export const entryText = ({ title, description, tags }: TopicEntry): string =>
  [
    `### ${oneLine(title)}`,
    ...(tags.length > 0 ? [`Tags: ${oneLine(tags.join(', '))}`] : []),
    asTopicText(description),
  ]
    .join('\n')
    .trim();

/** Names an entry without repeating it. */
export const fingerprint = (text: string): string =>
  createHash('sha256').update(text.trim()).digest('hex').slice(0, 16);

export const countEntries = (body: string): number => body.match(/^### /gm)?.length ?? 0;

export const listTopicDocs = (workspaceId: string): KnowledgeProjection[] =>
  getDb()
    .select()
    .from(knowledgeProjections)
    .where(and(eq(knowledgeProjections.workspaceId, workspaceId), eq(knowledgeProjections.kind, 'topic')))
    .all();

export function getOrCreateTopicDoc(workspaceId: string, category: string): KnowledgeProjection {
  const topic = findMemoryTopic(category);
  if (!topic) throw new Error(`"${category}" is not a memory topic`);
  const known = knowledgeCore.findProjection(workspaceId, 'topic', category);
  if (known) return known;
  const page = { title: topic.label, body: headOf(topic), generator: GENERATOR };
  knowledgeCore.writeProjection({ workspaceId, kind: 'topic', key: category, ...page });
  return getOrCreateTopicDoc(workspaceId, category);
}

function writeBody(id: string, body: string): void {
  updateProjection(id, { body, generatedAt: timestamp(), stale: false });
}

const withEntry = (body: string, entry: TopicEntry): string =>
  `${body.trimEnd()}${DIVIDER}${entryText(entry)}`;

/** Takes a document under any key, not only those of the six topics. */
export function appendToTopicDoc({ id, body }: KnowledgeProjection, entries: readonly TopicEntry[]): void {
  writeBody(id, entries.reduce(withEntry, body));
}

export function appendEntries(workspaceId: string, category: string, entries: readonly TopicEntry[]): void {
  if (entries.length > 0) appendToTopicDoc(getOrCreateTopicDoc(workspaceId, category), entries);
}

/** An entry takes the place of the older one that says nearly the same. New entries are not compared. */
export function appendEntriesWithDedupe(
  workspaceId: string,
  category: string,
  entries: readonly TopicEntry[],
): { created: number; merged: number; skipped: number } {
  const counts = { created: 0, merged: 0, skipped: 0 };
  if (entries.length === 0) return counts;
  const doc = getOrCreateTopicDoc(workspaceId, category);
  const [head = '', ...older] = doc.body.split(BEFORE_ENTRY);
  const texts = [...older];
  const compared = older.map((text) => text.slice('### '.length).replace(/\nTags: .*/, ''));
  const replaced = new Set<number>();
  for (const entry of entries) {
    const scores = compared.map((text) => jaccardSimilarity(`${entry.title}\n${entry.description}`, text));
    const similarity = Math.max(...scores);
    const index = scores.indexOf(similarity);
    if (similarity < MERGE_THRESHOLD || replaced.has(index)) {
      texts.push(entryText(entry));
      counts.created++;
      continue;
    }
    texts[index] = entryText(entry);
    replaced.add(index);
    counts.merged++;
    const existing = compared[index]?.split('\n')[0];
    log.debug({ title: entry.title, existing, similarity }, 'Merged duplicate entry');
  }
  writeBody(doc.id, [head.trimEnd(), ...texts].join(DIVIDER));
  return counts;
}

/** Takes entries out of all topic documents. What is left of a document is up to date. */
export function removeEntries(workspaceId: string, isGone: (text: string) => boolean): void {
  for (const { id, key, body } of listTopicDocs(workspaceId)) {
    const [head = '', ...entries] = body.split(BEFORE_ENTRY);
    const kept = entries.filter((text) => !isGone(text));
    // A document that began with a long-term memory has that for its head, and its name for a title.
    const losesHead = isGone(head);
    if (!losesHead && kept.length === entries.length) continue;
    const topic = findMemoryTopic(key);
    if (losesHead) updateProjection(id, { title: topic?.label ?? key });
    const plainHead = topic ? headOf(topic) : `# ${key}`;
    writeBody(id, [(losesHead ? plainHead : head).trimEnd(), ...kept].join(DIVIDER));
  }
}
