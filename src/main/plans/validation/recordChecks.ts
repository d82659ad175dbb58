/*
 * Checks how records travel through the tool calls of a plan: whether several producers are
 * joined, whether the key that identifies a record can be read, and whether a stream that filters
 * seen items is also written. The first two walk the wires backwards from a step, while the third
 * compares the stream names given as static inputs. Schemas that are not trusted, and streams of
 * mark_seen that are not fixed in the plan, count in the plan's favour.
 */
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { makeError } from '../compileErrors.ts';
import { toolOf, type ToolCatalog } from '../context/toolCatalog.ts';
import { MERGE_TOOLS } from '../rules/toolRoles.ts';
import { getOutputFieldNames, hasTrustedSchema } from '../toolSchemas.ts';
import { staticText, wiresOf, type Invariant, type Wire } from './invariantContext.ts';

/** Lists whose records declare no fields, and what such records can be expected to have. */
const UNDECLARED_LISTS: ReadonlySet<string> = new Set(['results', 'hits', 'records']);
/**
 * Accepted only when the output has one of the lists above; by themselves they prove nothing about
 * a step.
 */
const USUAL_IDENTITY_FIELDS: ReadonlySet<string> = new Set(['url', 'id', 'key', 'link', 'href']);

const toolCalls = (steps: readonly PhysicalStep[]): PhysicalStep[] =>
  steps.filter(({ stepType }) => stepType === 'tool_call');

const idsOf = (steps: readonly PhysicalStep[]): string => steps.map(({ id }) => id).join(', ');

/** The step and all that feed it, directly or through others. */
function feedersOf(step: PhysicalStep, wires: readonly Wire[]): Set<PhysicalStep> {
  // A Set also visits members added while it is being looped over, so this one loop reaches
  // indirect feeders too. Each step is held once, which ends the walk even if wires form a circle.
  const feeders = new Set([step]);
  for (const fed of feeders) for (const wire of wires) if (wire.step === fed) feeders.add(wire.source);
  return feeders;
}

export const checkMultiSourceMerge: Invariant = ({ physicalPlan: { steps } }) => {
  const calls = toolCalls(steps);
  const producers = calls.filter(({ actionType }) => actionType === 'search' || actionType === 'read');
  const merges = calls.filter(({ toolName = '' }) => MERGE_TOOLS.has(toolName));
  // One producer needs no joining, and exactly one merge step settles the matter.
  if (producers.length < 2 || merges.length === 1) return [];
  const has = `Plan has ${producers.length} record-producing steps`;
  // Neither this error nor the one below carries a step id, since they concern the plan as a
  // whole.
  if (merges.length > 1) {
    const message = `${has} but ${merges.length} merge_records steps (${idsOf(merges)}). Multi-source fan-in requires exactly one merge collector.`;
    return [makeError('missing_multi_source_merge', message)];
  }
  // Strict binding joins sources with an aggregate of the plan's own, which loses none of them either.
  const wires = wiresOf(steps);
  // With searches a and b both wired into j, the feeders of j are j, a and b, which cover both
  // producers. If b were not wired in, directly or through another step, j would not count.
  const joinsAll = (step: PhysicalStep) => feedersOf(step, wires).isSupersetOf(new Set(producers));
  if (calls.some((step) => step.toolName === 'llm_judgment' && joinsAll(step))) return [];
  const message = `${has} (${idsOf(producers)}) but no merge_records collector. Only the first source will reach filter_unseen / stage_record. The semantic compiler injects merge_records automatically — re-run compile, or add a merge_records step that fans the search results into one list.`;
  return [makeError('missing_multi_source_merge', message)];
};

/** Who made the records that the step reads. A filter hands on those of its own source unchanged. */
function upstreamProducer(step: PhysicalStep, wires: readonly Wire[]): PhysicalStep | undefined {
  // Grows by one filter at a time. If the filters feed each other in a circle, nothing new is
  // added, the loop runs out and no producer is returned.
  const chain = new Set([step]);
  for (const reader of chain) {
    const own = wires.filter((wire) => wire.step === reader);
    // The wire into items carries the records, so it goes before the others; without one, the
    // first wire of the step is followed. A step with no wires has no producer.
    const source = (own.find(({ toField }) => toField === 'items') ?? own[0])?.source;
    if (source?.toolName !== 'filter_unseen') return source;
    chain.add(source);
  }
  return undefined;
}

/** False only when the field is known not to be there. */
function upstreamExposesField(upstream: PhysicalStep, field: string, catalog: ToolCatalog): boolean {
  const tool = toolOf(upstream, catalog);
  if (!hasTrustedSchema(tool) || MERGE_TOOLS.has(tool.name)) return true;
  // Its rows keep everything else under `fields`.
  if (tool.name === 'query_records') return field === 'id' || field === 'key';
  // An output that declares no field names cannot rule the field out.
  const names = getOutputFieldNames(tool);
  if (names.size === 0 || names.has(field)) return true;
  // For an output that declares only results, url is accepted as a usual field of its records,
  // while a key such as slug is held to be missing.
  return !names.isDisjointFrom(UNDECLARED_LISTS) && USUAL_IDENTITY_FIELDS.has(field);
}

export const checkIdentityFieldReachable: Invariant = ({
  physicalPlan: { steps },
  availableTools,
  declaredFieldNames,
}) => {
  const wires = wiresOf(steps);
  return toolCalls(steps).flatMap((step) => {
    const { id: stepId, toolName } = step;
    const keyField = staticText(step, 'keyField');
    if (toolName !== 'filter_unseen' && toolName !== 'mark_seen') return [];
    // A field declared for the entity is accepted without a look at the wires.
    if (!keyField || declaredFieldNames?.has(keyField)) return [];
    const upstream = upstreamProducer(step, wires);
    // A step for which no producer is found is reported too, since nothing is known to supply its
    // key.
    if (upstream && upstreamExposesField(upstream, keyField, availableTools)) return [];
    return makeError(
      'unreachable_identity_field',
      `Step ${stepId} (${toolName}) reads keyField "${keyField}" but the upstream output schema does not expose that field and entity.fieldShape does not declare it. At runtime the key will resolve to null and dedup is silently bypassed. Fix one of: (a) change keyField to a field the upstream record actually produces (e.g. "url" or "id"), (b) declare the field in the entity's fieldShape so it's projected onto each record, or (c) if the field is derived, add a stage_record / normalizer step upstream that materializes it before dedup.`,
      { stepId, field: keyField },
    );
  });
};

function writesStream(step: PhysicalStep, stream: string): boolean {
  if (step.toolName === 'finalize_records') return staticText(step, 'promoteToSeenStream') === stream;
  if (step.toolName !== 'mark_seen') return false;
  // A stream that is only named in the run could be any.
  const written = step.staticInputs?.stream;
  // A mark_seen step with no static stream at all falls under this as well, and closes the loop
  // for every filter.
  return typeof written !== 'string' || written === stream;
}

export const checkDedupLoopCloses: Invariant = ({ physicalPlan }) => {
  const calls = toolCalls(physicalPlan.steps);
  return calls.flatMap((step) => {
    // Gives false for other tools and nothing usable for a filter without a fixed stream name;
    // both are passed over below.
    const stream = step.toolName === 'filter_unseen' && staticText(step, 'stream');
    // The position of the writing step does not matter, because what it marks is meant for the
    // filter of a later run.
    if (!stream || calls.some((other) => writesStream(other, stream))) return [];
    return makeError(
      'dedup_loop_open',
      `Step ${step.id} (filter_unseen) reads seen-items stream "${stream}" but no step writes it — no mark_seen step targets it and no finalize_records step passes promoteToSeenStream: "${stream}". Nothing is ever marked seen, so the filter passes every record through on every run and the pipeline re-processes its whole history each time. Fix one of: (a) add a mark_seen step on that stream, (b) give the emit step promoteToSeenStream, or (c) if the entity sets dedupUnit: 'published_only', add the emit op that was meant to do the promoting.`,
      { stepId: step.id, field: 'stream' },
    );
  });
};
