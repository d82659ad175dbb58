import { timestamp } from '#main/db/index.ts';
import { eventBus, getKnowledgeFlag, unmarkOutsideText } from '#main/lib/index.ts';
import { extractUserVoice } from '../extraction/claimExtractor.ts';
import { EXTRACTED_TYPES, isProperNounName } from '../extraction/parseResult.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { mappingsOf, writeCompat } from './compatAdapter.ts';
import { dropMemoryItem, savedDuring } from './forgetting.ts';
import { factsToldIn, lastingFacts, matterOf, shareSaidIn } from './lastingFacts.ts';
import {
  changeMemoryItem,
  findMemoryItem,
  insertMemoryItem,
  memoryText,
  type MemoryItem,
  type NotePrivacy,
} from './memoryItems.ts';
import { updateMemory } from './ownerMemories.ts';

const CONFIDENCE = 0.8;

export interface ToldFact {
  statement: string;
  /** The proper name of whom or what it is about, and what that is. */
  about?: string | undefined;
  kind?: string | undefined;
  /** The last day on which it holds. */
  until?: string | undefined;
  /** It says what must not happen. */
  forbids?: boolean | undefined;
}

/** What the owner's words add to what is known, and what they make untrue of it. */
export interface Told {
  facts: ToldFact[];
  outdated: MemoryItem[];
}

interface Exchange extends NotePrivacy {
  workspaceId: string;
  sessionId: string;
  /** The reply that ends it. */
  messageId: string;
  /** The whole exchange. */
  text: string;
  /** When it took place, where that is long ago. What the owner has told since holds over it. */
  toldAt?: string | undefined;
}

/** Keeps what the owner has told in a chat, each fact as a memory of its own, in place of what it makes untrue. */
export function createExchangeMemory(exchange: Exchange, { facts: told, outdated }: Told): MemoryItem[] {
  const { workspaceId, sessionId, messageId: sourceMessageId, private: isPrivate, toldAt } = exchange;
  const sourceId = fileExchange(exchange);
  const saved = savedDuring(sourceMessageId, sessionId);
  const known =
    told.length + saved.length > 0
      ? lastingFacts(workspaceId, isPrivate).filter(isNoneOf([...outdated, ...saved]))
      : [];
  const toldSince = known.filter(({ createdAt }) => toldAt && createdAt > toldAt);
  const held = known.filter(isNoneOf(toldSince));
  const facts = told.filter(({ statement, forbids }) => {
    if (toldSince.some((item) => matterOf(item) === matterOf(statement))) return false;
    // The agent may have kept it already, together with another.
    const kept =
      held.find((item) => memoryText(item) === statement) ??
      saved.find((item) => shareSaidIn(memoryText(item), statement) === 1);
    // Said anew, it also holds over what he has changed in a workflow or a paper meanwhile.
    if (kept) changeMemoryItem(kept.id, { createdAt: toldAt ?? timestamp(), ...(forbids && { forbids }) });
    return !kept;
  });
  const newer = [...facts, ...saved.map((item) => ({ statement: memoryText(item), until: item.holdsUntil }))];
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
      holdsUntil: fact.until,
      forbids: fact.forbids,
      toldAt,
    });
    // The graph keeps what lasts.
    const claimId = sourceId && !fact.until && fileFact(item, fact, sourceId);
    // The exchange that it rests on may hold a stranger's words all the same.
    if (claimId) unmarkOutsideText(claimId);
    return item;
  });
  // Last, so that nothing is lost where Tavrin ends in between.
  for (const item of [...outdated, ...overtakenBy(newer, held)]) retireFact(item);
  const lasting = facts.filter(({ until }) => !until);
  if (sourceId && lasting.length > 0) {
    const entityCount = lasting.filter(({ about }) => about).length;
    const counts = { entityCount, claimCount: lasting.length };
    eventBus.emit({ type: 'knowledge.extracted', workspaceId, sourceKind: 'extraction', ...counts });
  }
  return items;
}

const isNoneOf = (items: readonly MemoryItem[]) => (item: MemoryItem) =>
  !items.some(({ id }) => id === item.id);

/** What was said before of the very same matter. What soon ends takes nothing lasting along. */
function overtakenBy(
  newer: readonly { statement: string; until?: string | null | undefined }[],
  held: readonly MemoryItem[],
): MemoryItem[] {
  const untilOf = new Map(newer.map(({ statement, until }) => [matterOf(statement), until]));
  return held.filter((item) => {
    const matter = matterOf(item);
    return matter && untilOf.has(matter) && (!untilOf.get(matter) || item.holdsUntil !== null);
  });
}

/**
 * Answers the exchange's source in the graph, which any model may read. One that holds nothing new is filed as well: a
 * build of the graph then need not read it, and what it tells again rests on it too.
 */
function fileExchange({
  workspaceId,
  sessionId,
  messageId,
  text,
  private: isPrivate,
}: Exchange): string | undefined {
  if (isPrivate || !getKnowledgeFlag(workspaceId, 'knowledge.dualWrite')) return undefined;
  const { sourceId } = knowledgeCore.captureSource({
    workspaceId,
    kind: 'chat_exchange',
    content: text,
    metadata: { sessionId, messageId, capturedBy: 'memory-summarizer' },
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
function retireFact({ workspaceId, id }: MemoryItem): void {
  // The owner may have deleted it meanwhile.
  const item = findMemoryItem(workspaceId, id);
  if (!item) return;
  if (/^(?:agent$|conversation:)/.test(item.source)) dropMemoryItem(item);
  else updateMemory({ workspaceId, id, enabled: false });
}
