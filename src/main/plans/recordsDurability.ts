/*
 * Judges whether records that pass between a plan's operations have a store to be kept in.
 * `recordEdges` pairs each producer with the consumers that depend on it, and
 * `checkRecordsDurability` holds those pairs against the entity's collection name and identity
 * hint. A plan without such pairs, an exempt pack or an entity with both names passes; anything
 * else gets a reason.
 */
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import { ancestorsById } from './binding/binder.ts';

/**
 * The type alone does not make a producer: `recordEdges` also wants an output contract that
 * produces records.
 */
const PRODUCING_TYPES: ReadonlySet<SemanticOperationType> = new Set([
  'search_records',
  'fetch_records',
  'normalize_records',
]);

const CONSUMING_TYPES: ReadonlySet<SemanticOperationType> = new Set([
  'stage_records',
  'filter_unseen',
  'rank_records',
  'aggregate',
  'emit_records',
  'draft_artifact',
  'write_artifact',
  'draft_message',
  'create_todo',
]);

/** Packs whose records may pass through the agent's context, and why nothing is lost there. */
const EXEMPTIONS: ReadonlyMap<string, string> = new Map([
  ['quickbooks-accountant', 'Each report is read whole and written up in the same run.'],
  ['stock-watch', 'There is one record for each ticker, and the renderer of the brief stores them as cards.'],
]);

export interface RecordEdge {
  from: string;
  fromType: SemanticOperationType;
  to: string;
  toType: SemanticOperationType;
}

export interface DurabilityVerdict {
  edges: RecordEdge[];
  /**
   * Both flags state what the entity lacks even when the verdict is durable, so they are no
   * verdict by themselves.
   */
  missingCollection: boolean;
  missingIdentity: boolean;
  durable: boolean;
  reason: string | null;
  exemptReason?: string;
}

/** From each operation that brings records in to each that works on them, directly or through others. */
export function recordEdges(operations: readonly SemanticOperation[]): RecordEdge[] {
  // If a search feeds a ranking and that feeds a draft, the edges are search to ranking and search
  // to draft. Ranking to draft is none, because ranking is not a producing type.
  const ancestorsOf = ancestorsById(operations);
  const consumers = operations.filter(({ type }) => CONSUMING_TYPES.has(type));
  return operations
    .filter(({ type, outputContract }) => outputContract?.produces === 'records' && PRODUCING_TYPES.has(type))
    .flatMap(({ id: from, type: fromType }) =>
      consumers
        .filter(({ id }) => ancestorsOf(id).has(from))
        .map(({ id: to, type: toType }) => ({ from, fromType, to, toType })),
    );
}

/** Whether the records that flow between a plan's operations are kept in a store, under their own identity. */
export function checkRecordsDurability(
  operations: readonly SemanticOperation[],
  entity: AuthoringRequirements['entity'],
  packId?: string,
): DurabilityVerdict {
  const edges = recordEdges(operations);
  // A name made only of spaces counts as missing, just like an absent entity.
  const missingCollection = !entity?.collectionName?.trim();
  const missingIdentity = !entity?.identityHint?.trim();
  const durable = { edges, missingCollection, missingIdentity, durable: true, reason: null };
  const [first] = edges;
  // Where no records flow, missing names do no harm.
  if (!first) return durable;
  // Looked up before the names are checked, so an exempt pack with edges reports its exemption
  // even if both names are there.
  const exemptReason = EXEMPTIONS.get(packId ?? '');
  if (exemptReason) return { ...durable, exemptReason };
  if (!missingCollection && !missingIdentity) return durable;
  // When both names are missing, only the collection is reported.
  const fault = missingCollection
    ? "but the plan declares no entity.collectionName. Records will pass through the agent's context instead of a store, and only the handful it re-emits as tokens will survive."
    : 'and entity.collectionName is set but entity.identityHint is not. Auto-staging will key on a url-first fallback rather than the business key, staging each record twice under two identities and corrupting the cross-run seen-stream.';
  const reason = `${edges.length} record-carrying edge(s) (e.g. ${first.from} → ${first.to}) ${fault}`;
  return { ...durable, durable: false, reason };
}
