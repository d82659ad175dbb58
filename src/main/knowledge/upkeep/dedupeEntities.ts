import { and, desc, eq, ne } from 'drizzle-orm';
import { getDb, knowledgeEntities } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { callLLMForText, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { isEstablished } from '../graph/entities.ts';
import { safeParseStringArray } from '../graph/entityNames.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { DEFAULT_MAX_PAIRS, findMergeCandidates, type EntityView } from './findMergeCandidates.ts';

const log = createLogger('entity-dedup');

const MAX_ENTITIES = 2000;
const JUDGE_MAX_TOKENS = 4;
const JUDGE_TIMEOUT_MS = 4000;

const JUDGE_PROMPT = `Decide whether two knowledge-graph entities refer to the same real-world thing.
Answer with only "YES" or "NO". Whenever you are not confident, answer "NO".`;

/** Whether the two are one thing. A failure counts as no. */
export type Adjudicator = (a: EntityView, b: EntityView) => Promise<boolean>;

export interface DedupeOptions {
  maxPairs?: number;
  /** Only pairs with one of these are judged. None: the whole workspace. */
  touchedEntityIds?: readonly string[];
}

/** Merges the entities whose names are alike and which the judge takes for one thing. */
export async function dedupeEntities(
  workspaceId: string,
  judge: Adjudicator,
  { maxPairs = DEFAULT_MAX_PAIRS, touchedEntityIds = [] }: DedupeOptions = {},
): Promise<{ candidatePairs: number; merged: number }> {
  const touched = new Set(touchedEntityIds);
  const pairs = findMergeCandidates(loadEntities(workspaceId), { maxPairs: Math.max(maxPairs, MAX_ENTITIES) })
    // Neither of two established entities may lose, so no call is spent on them.
    .filter(({ a, b }) => !(a.established && b.established))
    .filter(({ a, b }) => touched.size === 0 || touched.has(a.id) || touched.has(b.id))
    .slice(0, maxPairs);

  const gone = new Set<string>();
  for (const { a, b } of pairs) {
    if (gone.has(a.id) || gone.has(b.id)) continue;
    try {
      if (!(await judge(a, b))) continue;
    } catch (err) {
      log.warn({ err, a: a.id, b: b.id }, 'entity-dedup: adjudication failed — keeping distinct');
      continue;
    }
    const [winner, loser] = pickWinner(a, b);
    if (knowledgeCore.mergeEntities(workspaceId, winner.id, loser.id)) gone.add(loser.id);
  }
  const counts = { candidatePairs: pairs.length, merged: gone.size };
  log.info({ workspaceId, ...counts }, 'entity-dedup: pass complete');
  return counts;
}

/** Those seen last come first: new duplicates arise among them. */
function loadEntities(workspaceId: string): EntityView[] {
  return getDb()
    .select()
    .from(knowledgeEntities)
    .where(
      and(
        eq(knowledgeEntities.workspaceId, workspaceId),
        eq(knowledgeEntities.status, 'active'),
        ne(knowledgeEntities.type, 'tool'),
      ),
    )
    .orderBy(desc(knowledgeEntities.lastSeenAt))
    .limit(MAX_ENTITIES)
    .all()
    .map((entity) => ({
      id: entity.id,
      type: entity.type,
      canonicalName: entity.canonicalName,
      aliases: safeParseStringArray(entity.aliases),
      mentionCount: entity.mentionCount,
      confidence: entity.confidence,
      established: isEstablished(entity),
    }));
}

function pickWinner(a: EntityView, b: EntityView): [winner: EntityView, loser: EntityView] {
  const lead =
    Number(a.established) - Number(b.established) ||
    a.mentionCount - b.mentionCount ||
    a.confidence - b.confidence ||
    a.canonicalName.length - b.canonicalName.length;
  return lead >= 0 ? [a, b] : [b, a];
}

/** On one line, whatever the names hold. */
function describeEntity({ type, canonicalName, aliases }: EntityView): string {
  const others = aliases.length > 0 ? `, aliases=[${aliases.join(', ')}]` : '';
  return `type=${type}, name="${canonicalName}"${others}`.replaceAll(/\s+/g, ' ');
}

/** One short model call for each pair. A merge cannot be undone, so every doubt and failure is a no. */
export function makeLlmAdjudicator(workspaceId: string): Adjudicator {
  return async (a, b) => {
    try {
      const model = resolveModelForTask('knowledge_query', { workspaceId });
      if (!model || !withinBudget(workspaceId)) return false;
      const question = `Entity A: ${describeEntity(a)}\nEntity B: ${describeEntity(b)}\nAre A and B the same entity?`;
      const answer = await callLLMForText(model, JUDGE_PROMPT, question, {
        workspaceId,
        usageType: 'knowledge_query',
        maxTokens: JUDGE_MAX_TOKENS,
        timeoutMs: JUDGE_TIMEOUT_MS,
      });
      return /^yes\b/i.test(answer.trim());
    } catch (err) {
      log.debug({ err, a: a.id, b: b.id }, 'The model did not say whether two entities are one');
      return false;
    }
  };
}
