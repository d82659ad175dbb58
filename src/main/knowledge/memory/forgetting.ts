import { and, asc, desc, eq, gte, inArray, like, lt, or, sql } from 'drizzle-orm';
import {
  chatMessages,
  chatSessions,
  getDb,
  knowledgeMemoryCompat,
  memoryItems,
  timestamp,
} from '#main/db/index.ts';
import { distinctWords, eventBus, searchTerms } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { updateProjection } from '../graph/projections.ts';
import { mappingsOf, topicTextsOf } from './compatAdapter.ts';
import { forgetInGraph, sentencesOf, strikeFromExchanges, type Forgotten } from './forgetInGraph.ts';
import { factsToldIn, isAboutSame, shareSaidIn } from './lastingFacts.ts';
import { changeMemoryItem, memoryText, storedMemoryContent, type MemoryItem } from './memoryItems.ts';
import { replaceMemoryProfile, whatIsKnown } from './memoryProfile.ts';
import { fingerprint, removeEntries } from './topicDocuments.ts';

const log = createLogger('memory-router');

/** Fewer words than these are found together by chance. */
const MIN_TERMS = 3;

const itemsWhere = (condition: ReturnType<typeof and>): MemoryItem[] =>
  getDb().select().from(memoryItems).where(condition).all();

const idsOf = (items: readonly MemoryItem[]): string[] => items.map(({ id }) => id);

/** So much of what a sentence says must stand in a statement for it to say the same in other words. */
const SAME_FACT = 0.7;

function saysAgain(sentence: string, statement: string): boolean {
  const share = shareSaidIn(statement, sentence);
  const isLong = searchTerms(distinctWords(sentence)).length >= MIN_TERMS;
  return isLong ? share >= SAME_FACT : share === 1 && shareSaidIn(sentence, statement) === 1;
}

/** Tells whether a text has a sentence with every telling word of one of the statements, or hardly any other. */
function repeating(statements: readonly string[]): (text: string) => boolean {
  const termLists = statements
    .map((statement) => searchTerms(distinctWords(statement)))
    .filter((terms) => terms.length >= MIN_TERMS);
  return (text) =>
    sentencesOf(text).some((sentence) => {
      const words = distinctWords(sentence);
      return (
        termLists.some((terms) => terms.every((term) => words.has(term))) ||
        statements.some((statement) => saysAgain(sentence, statement))
      );
    });
}

/** Of the exchange that ends with the message, nothing is learnt any more. */
function markForgotten(messageId: string): void {
  getDb().update(chatMessages).set({ forgottenAt: timestamp() }).where(eq(chatMessages.id, messageId)).run();
}

/** Takes back all that was made of the items, which themselves stay. Answers what the archived claims said. */
function withdraw(workspaceId: string, items: readonly MemoryItem[], reply?: Forgotten['reply']): string[] {
  const itemIds = idsOf(items);
  const claims = forgetInGraph(workspaceId, { itemIds, reply });
  if (reply) markForgotten(reply.id);
  if (claims.length > 0) {
    const details = { messageId: reply?.id, count: claims.length };
    log.info(details, 'forgetByMessage: archived claims from knowledge core');
  }
  const filed = new Set(
    items.flatMap((item) => [
      ...(item.distilledInto ?? []),
      ...(item.type === 'long_term' ? topicTextsOf(item).map(fingerprint) : []),
    ]),
  );
  // Only the item's own entry goes: the rest of its topic must not stay hidden as out of date.
  for (const { targetType, targetId } of mappingsOf(itemIds)) {
    if (targetType === 'projection') updateProjection(targetId, { stale: false });
  }
  getDb().delete(knowledgeMemoryCompat).where(inArray(knowledgeMemoryCompat.memoryItemId, itemIds)).run();
  removeEntries(workspaceId, (text) => filed.has(fingerprint(text)));
  for (const item of items) if (item.forbids) endLessonsOf(item);
  return claims.map(({ statement }) => statement);
}

/**
 * What runs have learned of a matter while something was forbidden there: they kept to it, and would go on for ever.
 * It is only switched off, since they may have learned something else as well.
 */
function endLessonsOf(ban: MemoryItem): void {
  const { workspaceId, createdAt } = ban;
  const lessons = itemsWhere(
    and(
      eq(memoryItems.workspaceId, workspaceId),
      eq(memoryItems.type, 'episodic'),
      like(memoryItems.source, 'run:%'),
      eq(memoryItems.enabled, true),
      gte(memoryItems.createdAt, createdAt),
    ),
  ).filter((lesson) => isAboutSame(memoryText(lesson), ban));
  if (lessons.length === 0) return;
  withdraw(workspaceId, lessons);
  for (const { id } of lessons) changeMemoryItem(id, { enabled: false });
}

/** All or nothing: with the items gone, nothing would lead to what was left of them. */
function atOnce<Result>(workspaceId: string, work: () => Result): Result {
  const known = () => whatIsKnown(workspaceId).join('\n');
  const before = known();
  const result = getDb().transaction(work);
  eventBus.emit({ type: 'memory.forgotten' });
  if (known() !== before) {
    replaceMemoryProfile(workspaceId).catch((err: unknown) =>
      log.warn({ err, workspaceId }, 'Forget rebuild failed (non-fatal)'),
    );
  }
  return result;
}

function withDistilled(items: readonly MemoryItem[]): MemoryItem[] {
  const sources = items.map(({ id }) => `distilled:${id}`);
  return [...items, ...itemsWhere(inArray(memoryItems.source, sources))];
}

const deleteItems = (items: readonly MemoryItem[]): number =>
  getDb()
    .delete(memoryItems)
    .where(inArray(memoryItems.id, idsOf(items)))
    .run().changes;

/** Has an item say something else, or nothing. What other notes repeat of its old words goes as well. */
export function rewriteMemoryItem(item: MemoryItem, changes: Partial<MemoryItem>): void {
  const before = memoryText(item);
  atOnce(item.workspaceId, () => {
    withdraw(item.workspaceId, [item]);
    changeMemoryItem(item.id, changes);
    if (memoryText({ ...item, ...changes }) !== before)
      strikeRepetitions(item.workspaceId, sentencesOf(before), item.id);
  });
}

/** For an item that has been overtaken. The exchange that it came from stays what it was. */
export function dropMemoryItem(item: MemoryItem): void {
  withdraw(item.workspaceId, [item]);
  deleteItems([item]);
}

/** With all that was made of it, and so that its chat does not teach it again. */
export function forgetMemoryItem(item: MemoryItem): void {
  const { workspaceId, type, source, sourceMessageId: id, sessionId } = item;
  const items = withDistilled([item]);
  const reply = id && source.startsWith('conversation:') ? { id, sessionId } : undefined;
  atOnce(workspaceId, () => {
    // A note of the whole exchange takes all its claims along; a fact has one of its own.
    withdraw(workspaceId, items, type === 'episodic' ? reply : undefined);
    if (reply) markForgotten(reply.id);
    deleteItems(items);
    strikeRepetitions(workspaceId, sentencesOf(memoryText(item)));
  });
}

/** What the agent saved while it wrote the reply, which had no stored message yet to name, and may have none now. */
export function savedDuring(replyId: string, sessionId: string): MemoryItem[] {
  const row = sql`coalesce((SELECT rowid FROM ${chatMessages} WHERE id = ${replyId}), (SELECT max(rowid) + 1 FROM ${chatMessages}))`;
  const timeOfAsk = (side: 'before' | 'after') =>
    getDb()
      .select({ at: chatMessages.createdAt })
      .from(chatMessages)
      .where(
        and(
          eq(chatMessages.sessionId, sessionId),
          eq(chatMessages.role, 'user'),
          side === 'before' ? sql`rowid < ${row}` : sql`rowid > ${row}`,
        ),
      )
      .orderBy((side === 'before' ? desc : asc)(sql`rowid`))
      .get()?.at;
  const [from, until] = [timeOfAsk('before'), timeOfAsk('after')];
  if (!from) return [];
  return itemsWhere(
    and(
      eq(memoryItems.sessionId, sessionId),
      eq(memoryItems.source, 'agent'),
      gte(memoryItems.createdAt, from),
      until ? lt(memoryItems.createdAt, until) : undefined,
    ),
  );
}

/** A fact that the owner tells a second time is not stored again: it belongs to that exchange as well. */
function toldAgain(replyId: string, sessionId: string): MemoryItem[] {
  const { workspaceId } = chatSessions;
  const asked = getDb()
    .select({ workspaceId, text: chatMessages.content })
    .from(chatMessages)
    .innerJoin(chatSessions, eq(chatSessions.id, chatMessages.sessionId))
    .where(
      and(
        eq(chatMessages.sessionId, sessionId),
        eq(chatMessages.role, 'user'),
        sql`${chatMessages}.rowid < (SELECT rowid FROM ${chatMessages} WHERE id = ${replyId})`,
      ),
    )
    .orderBy(desc(sql`${chatMessages}.rowid`))
    .get();
  return asked ? factsToldIn(asked.workspaceId, asked.text, true) : [];
}

/** The notes of later exchanges and other chats repeat what an answer recalled. They lose those sentences. */
function strikeRepetitions(workspaceId: string, statements: readonly string[], exceptId?: string): number {
  const repeats = repeating(statements);
  const notes = itemsWhere(
    and(
      eq(memoryItems.workspaceId, workspaceId),
      or(like(memoryItems.source, 'conversation:%'), like(memoryItems.source, 'session:%')),
    ),
  ).filter((note) => note.id !== exceptId && repeats(`${note.title ?? ''}\n${memoryText(note)}`));
  if (notes.length > 0) withdraw(workspaceId, notes);
  removeEntries(workspaceId, repeats);
  strikeFromExchanges(workspaceId, repeats);
  const emptied: MemoryItem[] = [];
  for (const note of notes) {
    const rest = sentencesOf(memoryText(note)).filter((sentence) => !repeats(sentence));
    if (rest.length === 0) emptied.push(note);
    else changeMemoryItem(note.id, { ...storedMemoryContent(rest.join('\n')), title: null, tags: null });
  }
  return deleteItems(emptied);
}

/** Forgets all that a reply and its question left behind. A reply without a memory item leaves everything as it is. */
export function forgetByMessage(messageId: string): { forgotten: number } {
  const { sessionId = null } =
    getDb()
      .select({ sessionId: chatMessages.sessionId })
      .from(chatMessages)
      .where(eq(chatMessages.id, messageId))
      .get() ?? {};
  const found = [
    ...itemsWhere(eq(memoryItems.sourceMessageId, messageId)),
    ...(sessionId ? [...savedDuring(messageId, sessionId), ...toldAgain(messageId, sessionId)] : []),
  ];
  const own = [...new Map(found.map((item) => [item.id, item])).values()];
  const [first] = own;
  if (!first) {
    eventBus.emit({ type: 'memory.forgotten' });
    return { forgotten: 0 };
  }
  const { workspaceId } = first;
  const reply = { id: messageId, sessionId: sessionId ?? first.sessionId };
  // The chat's next turn writes its summary anew, without this exchange.
  const summary = reply.sessionId ? itemsWhere(eq(memoryItems.source, `session:${reply.sessionId}`)) : [];
  const items = withDistilled([...own, ...summary]);
  return atOnce(workspaceId, () => {
    const statements = [
      ...withdraw(workspaceId, items, reply),
      ...own.flatMap((item) => sentencesOf(memoryText(item))),
    ];
    return { forgotten: deleteItems(items) + strikeRepetitions(workspaceId, statements) };
  });
}

/** By what a room's reply can be found: its key, and the messages that carry it. */
interface RoomReplyTraces {
  workspaceId: string;
  sessionId: string;
  sourceKey: string;
  messageIds: string[];
}

export const memoriesFromRoomSource = ({
  workspaceId,
  sourceKey,
  messageIds,
}: RoomReplyTraces): MemoryItem[] =>
  itemsWhere(
    and(
      eq(memoryItems.workspaceId, workspaceId),
      or(
        inArray(memoryItems.source, [`manual:${sourceKey}`, `correction:${sourceKey}`]),
        inArray(memoryItems.sourceMessageId, messageIds),
      ),
    ),
  );

/** A room's reply may have left claims and no memory item: then the claims are what is counted. */
export function forgetRoomReply(traces: RoomReplyTraces): { forgotten: number } {
  const { workspaceId, sessionId, messageIds } = traces;
  const own = memoriesFromRoomSource(traces);
  const items = withDistilled(own);
  return atOnce(workspaceId, () => {
    const claims = [
      ...withdraw(workspaceId, items),
      ...messageIds.flatMap((id) => withdraw(workspaceId, [], { id, sessionId })),
    ];
    const statements = [...claims, ...own.flatMap((item) => sentencesOf(memoryText(item)))];
    return { forgotten: deleteItems(items) + strikeRepetitions(workspaceId, statements) || claims.length };
  });
}
