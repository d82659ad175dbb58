/** Reads materials into the graph: capture, extract, write, a few at a time. */
import { setImmediate as breathe } from 'node:timers/promises';
import { getDb, getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { claimExtractor } from '../extraction/claimExtractor.ts';
import { extractClaimsCached } from '../extraction/extractClaimsCached.ts';
import type { ExtractionResult } from '../extraction/extractionResult.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { CAPTURED_BY_BUILD } from '../graph/sources.ts';
import { dedupeEntities, makeLlmAdjudicator } from '../upkeep/dedupeEntities.ts';
import { KNOWLEDGE_EXTRACT_CONCURRENCY, MIN_CONTENT_CHARS, SOURCES_PER_ROUND } from './limits.ts';
import { unreadDocs, type Material } from './materials.ts';
import { redrawCoOccurrences, withdrawLostDocuments, withdrawSources } from './withdrawal.ts';
import { markTakenIn, sourcesOf, writeRound, type Extracted } from './writeRound.ts';

const log = createLogger('graph-refresh');

/** Every active knowledge document that was last changed up to this time has been taken in. */
export const GRAPH_WATERMARK_KEY = 'knowledge.lastGraphRefreshAt';

export type Obstacle = 'no_model' | 'over_budget';

export function obstacleToModelCalls(workspaceId: string): Obstacle | undefined {
  if (!resolveModelForTask('knowledge_extraction', { workspaceId })) return 'no_model';
  return withinBudget(workspaceId) ? undefined : 'over_budget';
}

/** Does the work for all items, a few at a time. A failure is passed on only when all the work has ended. */
export async function forEachInParallel<Item>(
  items: readonly Item[],
  work: (item: Item) => Promise<void>,
): Promise<void> {
  const queue = items.values();
  const workers = Array.from({ length: KNOWLEDGE_EXTRACT_CONCURRENCY }, async () => {
    for (const item of queue) await work(item);
  });
  await Promise.allSettled(workers);
  await Promise.all(workers);
}

type Task = () => Promise<Extracted>;

/** One refresh or build. What a round has written stays, whatever becomes of the next. */
export class Intake {
  readonly entityIds = new Set<string>();
  readonly counts = { taken: 0, failed: 0, claimsWritten: 0, dropped: 0, merged: 0 };
  /** What ended it early. */
  obstacle: Obstacle | undefined;

  readonly #workspaceId: string;
  /** The ids of materials that need no reading: too short, or the very copy of another. */
  readonly #passedOver = new Set<string>();

  constructor(workspaceId: string) {
    this.#workspaceId = workspaceId;
  }

  /** In their order, until `limit` of them have needed an extraction. */
  async take(materials: readonly Material[], limit: number): Promise<void> {
    let tasks: Task[] = [];
    let queued = 0;
    for (const material of materials) {
      if (queued === limit || this.obstacle) break;
      const task = this.#captureAndExtract(material);
      if (task) {
        tasks.push(task);
        queued++;
      }
      if (tasks.length === SOURCES_PER_ROUND) {
        await this.#runRound(tasks);
        tasks = [];
      }
      await breathe();
    }
    await this.#runRound(tasks);
  }

  /** Merges namesakes, links what appears together, and moves the watermark as far as the truth allows. */
  async finish(now: string): Promise<void> {
    const workspaceId = this.#workspaceId;
    if (this.entityIds.size > 0) {
      const touchedEntityIds = [...this.entityIds];
      this.counts.merged = (
        await dedupeEntities(workspaceId, makeLlmAdjudicator(workspaceId), { touchedEntityIds })
      ).merged;
    }
    redrawCoOccurrences(workspaceId);
    const oldestLeft = unreadDocs(workspaceId).findLast(({ refId }) => !this.#passedOver.has(refId));
    if (oldestLeft && this.counts.taken === 0) return;
    const reached =
      oldestLeft && oldestLeft.version <= now ? timestamp(Date.parse(oldestLeft.version) - 1) : now;
    if (reached > (getSetting(workspaceId, GRAPH_WATERMARK_KEY) ?? ''))
      upsertSetting(workspaceId, GRAPH_WATERMARK_KEY, reached);
  }

  /** Captures the material, and answers its extraction, not yet started, if it needs one. */
  #captureAndExtract(material: Material): Task | undefined {
    const workspaceId = this.#workspaceId;
    const { kind, refTable, refId } = material;
    const isChat = refTable === 'chat_sessions';
    try {
      const content = material.read();
      if (content.trim().length < MIN_CONTENT_CHARS) return this.#passOver(material);
      const metadata = { capturedBy: CAPTURED_BY_BUILD, ...(isChat && { sessionId: refId }) };
      const { sourceId } = knowledgeCore.captureSource({
        workspaceId,
        kind,
        content,
        refTable,
        refId,
        metadata,
      });
      const source = knowledgeCore.getSource(sourceId);
      if (source?.refId !== refId) return this.#passOver(material);
      if ('version' in JSON.parse(source.metadata ?? '{}')) {
        // Moved, say, or changed only beyond what is read.
        markTakenIn(sourceId, material);
        return undefined;
      }
      const input = { workspaceId, sourceKind: kind, content };
      // Chats stay out of the cache, from which nothing can be forgotten.
      const extract = async (): Promise<ExtractionResult> =>
        isChat ? claimExtractor.extractClaims(input) : (await extractClaimsCached(input)).result;
      return async () => ({ material, sourceId, result: await extract() });
    } catch (err) {
      log.warn({ err, kind, refId }, 'graph-refresh: captureSource failed (non-fatal) — skipping source');
      this.counts.failed++;
      return undefined;
    }
  }

  #passOver(material: Material): undefined {
    this.#passedOver.add(material.refId);
    if (!material.isKnown || material.refTable === 'chat_sessions') return;
    getDb().transaction(() => withdrawSources(this.#workspaceId, sourcesOf(material)));
  }

  async #runRound(tasks: readonly Task[]): Promise<void> {
    if (tasks.length === 0) return;
    const workspaceId = this.#workspaceId;
    const extracted = new Map<Task, Extracted>();
    await forEachInParallel(tasks, async (task) => void extracted.set(task, await task()));
    withdrawLostDocuments(workspaceId);
    const round = tasks
      .flatMap((task) => extracted.get(task) ?? [])
      .filter(({ material: { kind, refId }, sourceId, result }) => {
        if (result.skipped) this.obstacle ??= obstacleToModelCalls(workspaceId);
        if (result.error) {
          log.warn({ kind, refId }, 'graph-refresh: extract failed (non-fatal)');
          this.counts.failed++;
        }
        // A source is emptied when it is deleted or forgotten while the model reads.
        return !result.skipped && !result.error && knowledgeCore.getSource(sourceId)?.content;
      });
    if (round.length === 0) return;
    const { entityIds, claimsWritten, dropped } = writeRound(workspaceId, round);
    for (const id of entityIds) this.entityIds.add(id);
    this.counts.taken += round.length;
    this.counts.claimsWritten += claimsWritten;
    this.counts.dropped += dropped;
  }
}
