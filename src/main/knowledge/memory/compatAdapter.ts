/*
 * Copies memory items into the knowledge graph and records what each became. The item's type picks
 * a mirror function, which writes a source, a claim or a topic page through `knowledgeCore` and
 * returns its target; a mapping row then ties the item to that target. Forgetting follows the
 * mapping rows back to archive claims and mark pages stale. The adapter's methods log failures
 * instead of throwing them.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { getDb, knowledgeEvidence, knowledgeMemoryCompat, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findMemoryTopic } from '#shared/memoryTopics.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import type { SourceKind, SourceMetadata } from '../graph/sources.ts';
import { memoryText, type MemoryItem } from './memoryItems.ts';
import { buildCleanPatternStatement, extractToolOperation, parseMcpSource } from './patternWording.ts';
import {
  appendToTopicDoc,
  asTopicText,
  entryText,
  getOrCreateTopicDoc,
  type TopicEntry,
} from './topicDocuments.ts';

const log = createLogger('compat-adapter');

const TITLE_CHARS = 80;
const OBJECT_CHARS = 120;

type Mapping = typeof knowledgeMemoryCompat.$inferSelect;

export interface Mirrored extends Pick<Mapping, 'targetType' | 'targetId'> {
  /** Of the types that become a source. */
  source?: { sourceId: string; deduped: boolean; kind: SourceKind };
}

/**
 * Empty ids are left out of the metadata altogether. `messageId` is the member by which
 * `listClaimsFromMessage` finds the claims of an exchange.
 */
const buildSourceMetadata = ({ sessionId, runId, sourceMessageId }: MemoryItem): SourceMetadata => ({
  ...(sessionId && { sessionId }),
  ...(runId && { runId }),
  ...(sourceMessageId && { messageId: sourceMessageId }),
  capturedBy: 'compat-adapter',
});

/**
 * When `deduped` is true the source was there before, so its `refId` and metadata may be those of
 * an earlier item with the same text.
 */
function capture(item: MemoryItem, kind: SourceKind, content: string) {
  const { workspaceId, id: refId } = item;
  const metadata = buildSourceMetadata(item);
  return {
    ...knowledgeCore.captureSource({ workspaceId, kind, content, refTable: 'memory_items', refId, metadata }),
    kind,
  };
}

/**
 * Only a source is written, no claim. Claims that are later drawn from it are found through
 * `claimsBackedBy`.
 */
function mirrorEpisodic(item: MemoryItem, text: string): Mirrored {
  const source = capture(item, item.runId ? 'run_summary' : 'chat_exchange', text);
  return { targetType: 'source', targetId: source.sourceId, source };
}

function mirrorPreference(item: MemoryItem, text: string): Mirrored {
  const { workspaceId, sessionId, confidence: strength } = item;
  // Both kinds count as the owner's own words in `isFromOutside`, so evidence from them does not
  // mark the claim as outside text.
  const source = capture(item, item.source.startsWith('correction:') ? 'correction' : 'manual', text);
  // The claim itself is held with full confidence; the item's own confidence goes into the
  // strength of the evidence instead.
  const targetId = knowledgeCore.writeClaim({
    workspaceId,
    predicate: 'prefers',
    objectValue: text,
    statement: text,
    confidence: 1,
    ...(sessionId && { scope: { topic: `session:${sessionId}` } }),
  });
  knowledgeCore.linkEvidence({
    workspaceId,
    targetType: 'claim',
    targetId,
    sourceId: source.sourceId,
    strength,
  });
  return { targetType: 'claim', targetId, source };
}

function inferTitle(text: string): string | undefined {
  const plainLine = text.split('\n').find((line) => /^[^#]/.test(line.trim()));
  // A heading of level one to three wins wherever it stands: "Hello" followed by "## Prices" gives
  // "Prices". Otherwise the first line that is neither blank nor begins with # is cut to 80
  // characters. With neither, the result is undefined and callers fall back to the topic key.
  return /^#{1,3}[ \t]+(\S.*)$/m.exec(text)?.[1]?.trim() ?? plainLine?.trim().slice(0, TITLE_CHARS).trim();
}

const topicKey = ({ category }: MemoryItem): string => category || 'uncategorized';

/** Without the heading and description that the item of a topic begins with. */
function asEntry(item: MemoryItem, text: string): TopicEntry {
  const topic = findMemoryTopic(item.category);
  // Only whole lines that equal the label or description go, so a sentence that mentions the label
  // stays. Without a known topic every line stays. An item that holds nothing but its heading ends
  // up with an empty description.
  const description = text
    .split('\n')
    .filter((line) => line !== topic?.label && line !== topic?.description)
    .join('\n')
    .trim();
  return { title: item.title || inferTitle(description) || topicKey(item), description, tags: [] };
}

/** The forms in which a long-term item can stand in a topic document: as its beginning, or as an entry. */
export function topicTextsOf(item: MemoryItem): string[] {
  const text = memoryText(item);
  return [asTopicText(text), entryText(asEntry(item, text))];
}

function mirrorLongTerm(item: MemoryItem, text: string): Mirrored {
  const [{ workspaceId }, key, entry] = [item, topicKey(item), asEntry(item, text)];
  // An item with nothing beyond the heading of a known topic just makes sure that the topic's
  // document exists. Any other item looks for an existing page and may find none.
  const doc =
    !entry.description && findMemoryTopic(key)
      ? getOrCreateTopicDoc(workspaceId, key)
      : knowledgeCore.findProjection(workspaceId, 'topic', key);
  // The check against the body keeps an item that is mirrored twice from adding its entry twice.
  if (doc && entry.description && !doc.body.includes(entryText(entry))) appendToTopicDoc(doc, [entry]);
  const page = { title: item.title || inferTitle(text) || key, body: asTopicText(text) };
  // Without a page yet, the item's text becomes the body of a new one. Several items of a category
  // thus share one page, and each is mapped to the same id.
  const targetId =
    doc?.id ??
    knowledgeCore.writeProjection({
      workspaceId,
      kind: 'topic',
      key,
      ...page,
      generator: 'compat-adapter:v1',
    });
  return { targetType: 'projection', targetId };
}

function mirrorPattern({ workspaceId, source, title, confidence }: MemoryItem, text: string): Mirrored {
  // The integration and the operation both become entities of type `tool`. They are written first
  // because the edge and the claim need their ids.
  const tool = (canonicalName: string) =>
    knowledgeCore.upsertEntity({ workspaceId, type: 'tool', canonicalName, summary: title });
  const integration = parseMcpSource(source);
  const operation = extractToolOperation(text, title);
  const fromEntityId = tool(integration);
  const toEntityId = operation && tool(operation);
  if (toEntityId) knowledgeCore.writeEdge({ workspaceId, fromEntityId, toEntityId, relation: 'part_of' });
  // The claim is about the operation if one was found, else about the integration. Its object is
  // the title, or the first 120 characters of the text when the title is empty.
  const targetId = knowledgeCore.writeClaim({
    workspaceId,
    subjectEntityId: toEntityId ?? fromEntityId,
    predicate: 'uses_pattern',
    objectValue: title || text.slice(0, OBJECT_CHARS),
    statement: buildCleanPatternStatement(integration, operation, title, text),
    confidence,
  });
  return { targetType: 'claim', targetId };
}

const MIRRORS: Partial<Record<string, (item: MemoryItem, text: string) => Mirrored>> = {
  episodic: mirrorEpisodic,
  long_term: mirrorLongTerm,
  preference: mirrorPreference,
  pattern: mirrorPattern,
};

/** The first mapping of an item stays. */
export function writeCompat(
  { id: memoryItemId, workspaceId }: MemoryItem,
  { targetType, targetId }: Mirrored,
): void {
  const direction = 'memory_to_knowledge';
  getDb()
    .insert(knowledgeMemoryCompat)
    .values({ memoryItemId, workspaceId, targetType, targetId, direction, createdAt: timestamp() })
    .onConflictDoNothing()
    .run();
}

export const mappingsOf = (memoryItemIds: readonly string[]): Mapping[] =>
  getDb()
    .select()
    .from(knowledgeMemoryCompat)
    .where(inArray(knowledgeMemoryCompat.memoryItemId, memoryItemIds))
    .all();

/**
 * Several evidence rows can join the same claim to these sources, hence the distinct select.
 */
export const claimsBackedBy = (sourceIds: readonly string[]): string[] =>
  getDb()
    .selectDistinct({ id: knowledgeEvidence.targetId })
    .from(knowledgeEvidence)
    .where(and(eq(knowledgeEvidence.targetType, 'claim'), inArray(knowledgeEvidence.sourceId, sourceIds)))
    .all()
    .map(({ id }) => id);

/** The claims that the items became, and those that were drawn from the sources that they became. */
export function claimsFromCapturedMemories(workspaceId: string, memoryItemIds: readonly string[]): string[] {
  // `mappingsOf` searches by item id alone, so the workspace has to be checked here.
  const mappings = mappingsOf(memoryItemIds).filter((mapping) => mapping.workspaceId === workspaceId);
  const targets = (type: Mapping['targetType']) =>
    mappings.filter(({ targetType }) => targetType === type).map(({ targetId }) => targetId);
  return [...targets('claim'), ...claimsBackedBy(targets('source'))];
}

/** Mirrors memory items into the graph, and retires what they became. It never fails its caller. */
export class CompatAdapter {
  memoryItemToKnowledge(item: MemoryItem): Mirrored | undefined {
    const details = { memoryId: item.id, type: item.type };
    try {
      // A type without an entry in `MIRRORS` gives undefined here, which is logged as unknown and
      // leaves no mapping.
      const mirrored = MIRRORS[item.type]?.(item, memoryText(item));
      if (mirrored) writeCompat(item, mirrored);
      else log.warn(details, 'compat: unknown memory type; no mirror written');
      return mirrored;
    } catch (err) {
      log.warn({ err, ...details }, 'compat: mirror failed (non-fatal)');
      return undefined;
    }
  }

  /** Before the items are deleted: their mappings go with them. */
  cascadeForget(memoryItemIds: readonly string[]): void {
    try {
      // `retire` catches its own errors, so one failed target does not keep the rest from being
      // retired. The outer catch is for reading the mappings.
      for (const mapping of mappingsOf(memoryItemIds)) retire(mapping);
    } catch (err) {
      log.warn({ err, count: memoryItemIds.length }, 'compat: cascadeForget failed (non-fatal)');
    }
  }
}

function retire(mapping: Mapping): void {
  try {
    // A mapping to a source is passed over: the source and the claims drawn from it stay as they
    // are. A stale mark applies to the whole topic page, including the entries of other items.
    if (mapping.targetType === 'claim') knowledgeCore.archiveClaim(mapping.targetId);
    else if (mapping.targetType === 'projection') knowledgeCore.markProjectionStale(mapping.targetId);
  } catch (err) {
    log.warn({ err, mapping }, 'compat: cascadeForget step failed (non-fatal)');
  }
}

export const compatAdapter = new CompatAdapter();
