import { eventBus, getKnowledgeFlag, unmarkOutsideText } from '#main/lib/index.ts';
import { extractUserVoice } from '../extraction/claimExtractor.ts';
import { EXTRACTED_TYPES, isProperNounName } from '../extraction/parseResult.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { mappingsOf, writeCompat } from './compatAdapter.ts';
import { dropMemoryItem } from './forgetting.ts';
import { factsToldIn } from './lastingFacts.ts';
import { insertMemoryItem, type MemoryItem, type NotePrivacy } from './memoryItems.ts';
import { updateMemory } from './ownerMemories.ts';

const CONFIDENCE = 0.8;

export interface ToldFact {
  statement: string;
  /** The proper name of whom or what it is about, and what that is. */
  about?: string | undefined;
  kind?: string | undefined;
}

interface Exchange extends NotePrivacy {
  workspaceId: string;
  sessionId: string;
  /** The reply that ends it. */
  messageId: string;
  /** The whole exchange. */
  text: string;
}

/** Keeps what the owner has told in a chat, each fact as a memory of its own. */
export function createExchangeMemory(exchange: Exchange, facts: readonly ToldFact[]): MemoryItem[] {
  const { workspaceId, sessionId, messageId: sourceMessageId, private: isPrivate } = exchange;
  const sourceId = fileExchange(exchange);
  const items = facts.map((fact) => {
    const item = insertMemoryItem({
      workspaceId,
      type: 'preference',
      content: fact.statement,
      source: `conversation:${sessionId}`,
      sourceMessageId,
      sessionId,
      confidence: CONFIDENCE,
      private: isPrivate,
    });
    const claimId = sourceId && fileFact(item, fact, sourceId);
    // The exchange that it rests on may hold a stranger's words all the same.
    if (claimId) unmarkOutsideText(claimId);
    return item;
  });
  if (sourceId && items.length > 0) {
    const entityCount = facts.filter(({ about }) => about).length;
    const counts = { entityCount, claimCount: items.length };
    eventBus.emit({ type: 'knowledge.extracted', workspaceId, sourceKind: 'extraction', ...counts });
  }
  return items;
}

/**
 * Answers the exchange's source in the graph, which any model may read. One that holds nothing new is filed as well: a
 * build of the graph then need not read it, and what it tells again rests on it too.
 */
function fileExchange({ workspaceId, text, private: isPrivate, ...metadata }: Exchange): string | undefined {
  if (isPrivate || !getKnowledgeFlag(workspaceId, 'knowledge.dualWrite')) return undefined;
  const { sourceId } = knowledgeCore.captureSource({
    workspaceId,
    kind: 'chat_exchange',
    content: text,
    metadata: { ...metadata, capturedBy: 'memory-summarizer' },
  });
  const toldAgain = factsToldIn(workspaceId, extractUserVoice(text));
  for (const { targetType, targetId } of mappingsOf(toldAgain.map(({ id }) => id))) {
    if (targetType === 'claim') knowledgeCore.linkEvidence({ workspaceId, targetType, targetId, sourceId });
  }
  return sourceId;
}

/** The claim goes with the item: it is archived when that is changed or deleted. */
function fileFact(item: MemoryItem, { statement, about = '', kind }: ToldFact, sourceId: string): string {
  const { workspaceId, confidence } = item;
  const type = EXTRACTED_TYPES.find((known) => known === kind);
  const subjectEntityId =
    type && isProperNounName(about)
      ? knowledgeCore.upsertEntity({ workspaceId, type, canonicalName: about, extracted: true })
      : undefined;
  const claim = { predicate: 'told', objectValue: statement, statement, confidence };
  const targetId = knowledgeCore.writeClaim({ workspaceId, subjectEntityId, ...claim });
  knowledgeCore.linkEvidence({ workspaceId, targetType: 'claim', targetId, sourceId, strength: confidence });
  writeCompat(item, { targetType: 'claim', targetId });
  return targetId;
}

/** For a fact that no longer holds. What the owner wrote himself is only switched off: a model may err. */
export function retireFact(item: MemoryItem): void {
  if (/^(?:agent$|conversation:)/.test(item.source)) dropMemoryItem(item);
  else updateMemory({ workspaceId: item.workspaceId, id: item.id, enabled: false });
}
