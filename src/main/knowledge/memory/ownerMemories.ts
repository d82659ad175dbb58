import { and, eq } from 'drizzle-orm';
import { chatMessages, chatSessions, getDb } from '#main/db/index.ts';
import { eventBus, getKnowledgeFlag, ServiceError, unmarkOutsideText } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isPrivateRun } from '#main/models/index.ts';
import { MEMORY_FORMAT_MACHINE } from '#shared/documents/index.ts';
import type {
  Correction,
  MemoryCreate,
  MemoryRating,
  MemoryRef,
  MemoryUpdate,
  QuickCapture,
  RepliedIn,
} from '#shared/schemas/memory.ts';
import { correctCompanyFact } from '../company/organizationFacts.ts';
import { extractIntoGraph } from '../extraction/extractIntoGraph.ts';
import { clampToUnit } from '../graph/claims.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { claimsFromCapturedMemories, compatAdapter } from './compatAdapter.ts';
import { forgetMemoryItem, rewriteMemoryItem } from './forgetting.ts';
import { memoryDistiller } from './memoryDistiller.ts';
import {
  changeMemoryItem,
  findMemoryItem,
  insertMemoryItem,
  memoryText,
  storedMemoryContent,
  type MemoryItem,
  type NotePrivacy,
} from './memoryItems.ts';

const log = createLogger('memory-router');

const RATING_STEPS = { positive: 0.1, negative: -0.15 };
const CAPTURE_BOOST = 0.15;
const CONTRADICTION_STEP = -0.2;

const hasGraph = (workspaceId: string): boolean => getKnowledgeFlag(workspaceId, 'knowledge.dualWrite');

/** Mirrors the item into the graph, which any model may read. Answers the source that it became there, if any. */
function shadowWrite(item: MemoryItem): string | undefined {
  if (item.private) return undefined;
  const { workspaceId } = item;
  try {
    const source = hasGraph(workspaceId) ? compatAdapter.memoryItemToKnowledge(item)?.source : undefined;
    if (item.type === 'episodic' && source?.deduped === false) {
      const { sourceId, kind: sourceKind } = source;
      // A saved reply may quote a line that looks like the owner's next turn.
      const [content = ''] = memoryText(item).split(/^Assistant:/m);
      extractIntoGraph({ workspaceId, sourceId, sourceKind, content }).catch((err: unknown) =>
        log.warn({ err, sourceId }, 'knowledge extraction failed (non-fatal)'),
      );
    }
    return source?.sourceId;
  } catch (err) {
    log.warn({ err, memoryId: item.id }, 'knowledge compat shadow-write failed (non-fatal)');
    return undefined;
  }
}

export function createMemory(input: MemoryCreate & NotePrivacy): MemoryItem {
  const item = insertMemoryItem(input);
  shadowWrite(item);
  if (item.type === 'episodic') {
    memoryDistiller
      .maybeDistill(item.workspaceId)
      .catch((err: unknown) => log.warn({ err }, 'Auto-distillation failed (non-fatal)'));
  }
  return item;
}

function requireItem({ workspaceId, id }: MemoryRef): MemoryItem {
  const item = findMemoryItem(workspaceId, id);
  if (!item)
    throw new ServiceError('NOT_FOUND', 'This memory no longer exists. Choose another one from the list.');
  return item;
}

/** What the graph and the topics had of the old wording goes with it. */
export function updateMemory({ content, ...input }: MemoryUpdate): MemoryItem {
  const before = requireItem(input);
  if (content !== undefined && before.contentFormat === MEMORY_FORMAT_MACHINE) {
    throw new ServiceError(
      'BAD_REQUEST',
      'Tavrin keeps these figures itself. You can switch them off or delete them.',
    );
  }
  const { title = before.title, enabled = before.enabled } = input;
  // New words may name another end, so they hold until the owner changes them.
  const rewritten = content !== undefined && { ...storedMemoryContent(content), holdsUntil: null };
  const changes = { title, enabled, ...rewritten };
  const after = { ...before, ...changes };
  const isSame =
    enabled === before.enabled && title === before.title && memoryText(after) === memoryText(before);
  if (isSame) changeMemoryItem(before.id, changes);
  else rewriteMemoryItem(before, changes);
  // The owner has seen all of it, and chosen these words.
  if (content !== undefined) unmarkOutsideText(before.id);
  if (!isSame && enabled && after.contentFormat !== MEMORY_FORMAT_MACHINE) shadowWrite(after);
  return after;
}

export function deleteMemory(ref: MemoryRef): void {
  forgetMemoryItem(requireItem(ref));
}

/** Of the ids that a reply's context names, the workspace's claims and items. Pages and entities have no say. */
function resolveContext(workspaceId: string, ids: readonly string[]) {
  const distinct = [...new Set(ids)];
  return {
    claimIds: distinct
      .flatMap((id) => /^claim:(.+)$/.exec(id)?.[1] ?? [])
      .filter((id) => knowledgeCore.getClaim(id)?.workspaceId === workspaceId),
    items: distinct.flatMap((id) => findMemoryItem(workspaceId, id) ?? []),
  };
}

function moveConfidence(items: readonly MemoryItem[], step: number): void {
  for (const { id, confidence } of items)
    changeMemoryItem(id, { confidence: clampToUnit(confidence + step) });
}

export function rateMemories({ workspaceId, signal, revert, memoryIds = [] }: MemoryRating): void {
  if (memoryIds.length === 0) {
    throw new ServiceError('PRECONDITION_FAILED', 'This reply has no recorded memory context to rate.');
  }
  const step = revert ? -RATING_STEPS[signal] : RATING_STEPS[signal];
  const { claimIds, items } = resolveContext(workspaceId, memoryIds);
  for (const id of claimIds) knowledgeCore.bumpClaimConfidence(id, step);
  moveConfidence(items, step);
}

function workspaceOf({ workspaceId, sessionId }: RepliedIn): string {
  const chat = getDb().select().from(chatSessions).where(eq(chatSessions.id, sessionId)).get();
  if (!chat || (workspaceId ?? chat.workspaceId) !== chat.workspaceId) {
    throw new ServiceError('NOT_FOUND', 'This chat no longer exists, so nothing of it can be remembered.');
  }
  return chat.workspaceId;
}

interface FiledUnder {
  /** Of a room's reply that is no message of a chat. */
  sourceKey?: string;
  /** The run that wrote it. */
  runId?: string;
}

function isPrivateReply({ assistantMessageId: id, runId }: RepliedIn & FiledUnder): boolean {
  if (runId) return isPrivateRun(runId);
  const isPrivate = and(eq(chatMessages.id, id ?? ''), eq(chatMessages.private, true));
  return getDb().select({ id: chatMessages.id }).from(chatMessages).where(isPrivate).get() !== undefined;
}

/** Saves a reply with its question as a memory. */
export function quickCapture(input: QuickCapture & FiledUnder): MemoryItem {
  const { sessionId, assistantMessageId, userMessage, assistantMessage, title } = input;
  const workspaceId = workspaceOf(input);
  // Two paragraphs read as two lines. After a single break the reply would pass for the owner's words.
  const exchange = `User: ${userMessage.slice(0, 200)}\n\nAssistant: ${assistantMessage.slice(0, 500)}`;
  const item = createMemory({
    workspaceId,
    type: 'episodic',
    content: title ? `## ${title}\n\n${exchange}` : exchange,
    source: `manual:${input.sourceKey ?? sessionId}`,
    confidence: 0.9,
    title: title || userMessage.slice(0, 60),
    sourceMessageId: assistantMessageId,
    private: isPrivateReply(input),
  });
  if (hasGraph(workspaceId)) queueMicrotask(() => boostClaims(item));
  return item;
}

function boostClaims({ id, workspaceId, sourceMessageId }: MemoryItem): void {
  try {
    const claimIds = sourceMessageId
      ? knowledgeCore.listClaimsFromMessage(workspaceId, sourceMessageId)
      : claimsFromCapturedMemories(workspaceId, [id]);
    for (const claimId of claimIds) knowledgeCore.bumpClaimConfidence(claimId, CAPTURE_BOOST);
  } catch (err) {
    log.warn({ err, memoryId: id }, 'Quick capture confidence boost failed (non-fatal)');
  }
}

/** Keeps what the owner says is right, over what the reply drew on. */
export function recordCorrection(input: Correction & FiledUnder): MemoryItem {
  const { sessionId, assistantMessageId, content, contradictedMemoryIds = [] } = input;
  const workspaceId = workspaceOf(input);
  const item = insertMemoryItem({
    workspaceId,
    type: 'preference',
    content,
    source: `correction:${input.sourceKey ?? sessionId}`,
    sourceMessageId: assistantMessageId,
    private: isPrivateReply(input),
  });
  eventBus.emit({ type: 'memory.forgotten' });
  const sourceId = shadowWrite(item);
  const { claimIds, items } = resolveContext(workspaceId, contradictedMemoryIds);
  for (const claimId of claimIds) {
    if (item.private) {
      // The claim's new words would be read by any model.
      knowledgeCore.bumpClaimConfidence(claimId, CONTRADICTION_STEP);
      continue;
    }
    const claim = knowledgeCore.getClaim(claimId);
    // A claim that was forgotten since the reply must not come back under new words.
    if (claim?.status === 'archived') continue;
    try {
      if (claim?.authority && claim.status !== 'candidate') {
        correctCompanyFact(claim, content, claimIds.length === 1);
        continue;
      }
      const targetId = knowledgeCore.supersedeClaim(claimId, content);
      // So that it is forgotten with the correction.
      if (sourceId) knowledgeCore.linkEvidence({ workspaceId, targetType: 'claim', targetId, sourceId });
    } catch (err) {
      log.warn({ err, claimId }, 'supersedeClaim failed (non-fatal)');
    }
  }
  moveConfidence(items, CONTRADICTION_STEP);
  return item;
}
