import { and, asc, eq, isNull } from 'drizzle-orm';
import { redactSecretsDeep } from '#main/connections/index.ts';
import { getDb, runOutputMap, timestamp, type runPlanState } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ToolOutcome } from '#shared/schemas/agentEvent.ts';
import type { StepInputSource } from '#shared/schemas/physicalStep.ts';
import type { ValueShape } from '#shared/schemas/valueShape.ts';
import { nonFatal } from '../nonFatal.ts';
import type { ResultClassification, Validation } from './classifyResult.ts';
import { hasSucceeded } from './runCalls.ts';
import type { CorrelationVerdict } from './RunCorrelator.ts';

/** What one call of a compiled run has produced: names and types, never a value. */
export interface OutputMapEntry extends ResultClassification {
  workspaceId: string;
  runId: string;
  planId?: string | undefined;
  planVersion?: number | undefined;
  stepId?: string | undefined;
  callId?: string | undefined;
  callIndex: number;
  toolName: string;
  outputKey?: string | undefined;
  correlation: CorrelationVerdict['status'];
  outcome?: ToolOutcome | undefined;
  shape?: ValueShape | undefined;
  substituted?: boolean;
  createdAt?: string;
}

/** Never fails. The entry's id; null when it was not written. */
export function recordOutputMapEntry({ shape, parseError, ...entry }: OutputMapEntry): string | null {
  const warning = 'output map write failed — swallowed (observation must not fail a run)';
  return nonFatal({ warning, fallback: null, runId: entry.runId, tool: entry.toolName }, () => {
    const entryId = generateId();
    // A key of an output can be a secret too.
    const named = redactSecretsDeep({ shapeJson: shape, parseError });
    getDb()
      .insert(runOutputMap)
      .values({ createdAt: timestamp(), ...entry, ...named, entryId })
      .run();
    return entryId;
  });
}

function rowToEntry({ shapeJson, ...row }: typeof runOutputMap.$inferSelect): OutputMapEntry {
  const fields = Object.entries({ ...row, shape: shapeJson }).filter(([, value]) => value !== null);
  return Object.fromEntries(fields) as unknown as OutputMapEntry;
}

/** In the order of the calls; nothing of a deleted run. */
export const listOutputMapForRun = (runId: string): OutputMapEntry[] =>
  getDb()
    .select()
    .from(runOutputMap)
    .where(and(eq(runOutputMap.runId, runId), isNull(runOutputMap.runDeletedAt)))
    .orderBy(asc(runOutputMap.callIndex))
    .all()
    .map(rowToEntry);

export type CompletenessState = typeof runPlanState.$inferSelect.state;

export interface StepCompleteness {
  stepId: string;
  state: CompletenessState;
  /** Both of the call behind the state. */
  validation?: Validation;
  callIndex?: number;
}

/** Where each step stands by the calls that have served it. `ambiguousStepIds`: those that a call may have served. */
export function projectObservedCompleteness(
  runId: string,
  stepIds: readonly string[],
  ambiguousStepIds: ReadonlySet<string> = new Set(),
  entries: readonly OutputMapEntry[] = listOutputMapForRun(runId),
): StepCompleteness[] {
  const byStep = Map.groupBy(entries, ({ stepId }) => stepId);
  return stepIds.map((stepId) => {
    const own = byStep.get(stepId) ?? [];
    const successful = own.filter(hasSucceeded);
    const real = successful.findLast(({ substituted }) => !substituted);
    const deciding = real ?? successful.at(-1) ?? own.at(-1);
    if (!deciding) return { stepId, state: ambiguousStepIds.has(stepId) ? 'ambiguous' : 'unobserved' };
    const state = real ? 'observed' : successful.length > 0 ? 'substituted' : 'failed';
    return { stepId, state, validation: deciding.validation, callIndex: deciding.callIndex };
  });
}

export interface ProducerEvidence extends Pick<
  OutputMapEntry,
  'outcome' | 'callIndex' | 'substituted' | 'validation' | 'shape'
> {
  truncated?: boolean;
}

export interface EdgeClassification<Edge> {
  edge: Edge;
  state:
    | 'resolvable'
    | 'missing'
    | 'ambiguous'
    | 'substituted'
    | 'cross_version'
    | 'unreadable'
    | 'mismatched';
  detail?: string;
  producerCallIndex?: number;
  /** Only for `mismatched`. */
  availableFields?: string[];
}

/** Whether the field that a wire reads stands in what its producer really gave. Evidence is in the order of the calls. */
export function classifyEdge<Edge extends Pick<StepInputSource, 'fromStepId' | 'fromField'>>(
  edge: Edge,
  context: {
    evidenceByStep: ReadonlyMap<string | undefined, readonly ProducerEvidence[]>;
    ambiguousStepIds: ReadonlySet<string>;
  },
): EdgeClassification<Edge> {
  const evidence = context.evidenceByStep.get(edge.fromStepId) ?? [];
  const deciding = evidence.findLast(hasSucceeded) ?? evidence.at(-1);
  if (!deciding) {
    return context.ambiguousStepIds.has(edge.fromStepId)
      ? { edge, state: 'ambiguous', detail: 'producer_not_distinguishable' }
      : { edge, state: 'missing', detail: 'producer_never_observed' };
  }
  const { outcome, substituted, validation, truncated, shape } = deciding;
  const found = { edge, producerCallIndex: deciding.callIndex };
  if (!hasSucceeded(deciding)) return { ...found, state: 'missing', detail: `producer_failed:${outcome}` };
  if (substituted) return { ...found, state: 'substituted', detail: 'rehearsal_mock' };
  if (validation === 'drifted') return { ...found, state: 'cross_version', detail: 'contract_hash_moved' };
  if (!shape && (truncated || validation === 'unreadable')) {
    return { ...found, state: 'unreadable', detail: 'producer_payload_truncated' };
  }
  const availableFields = shape?.fields ?? shape?.itemFields ?? [];
  if (availableFields.includes(edge.fromField)) return { ...found, state: 'resolvable' };
  const detail = shape ? `producer_shape:${shape.type}` : 'no_shape_observed';
  return { ...found, state: 'mismatched', detail, availableFields };
}
