/*
 * Checks that fetched records pass through a staged collection on their way to the output, and
 * that staging, reading and finalizing fit together. The small helpers decide whether a step
 * stages, and which collection it writes or reads; the checks combine these with the wires or with
 * the order of the steps. Staging can be a step of its own, a permission in `allowedTools`, or a
 * judgment step whose output key names a collection staged earlier. The checks return errors and
 * leave the plan as it is.
 */
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { makeError } from '../compileErrors.ts';
import { toolOf } from '../context/toolCatalog.ts';
import {
  consumesFinalizedRows,
  isArtifactStep,
  isFetchTool,
  STAGING_CONSUMER_TOOLS,
} from '../rules/toolRoles.ts';
import { staticText, wiresOf, type Invariant } from './invariantContext.ts';

/** A step that stages with another tool allows `stage_record` beside it. */
const isStageStep = ({ toolName, actionType, allowedTools = [] }: PhysicalStep): boolean =>
  toolName === 'stage_record' || (actionType === 'create' && allowedTools.includes('stage_record'));

const stagedCollection = (step: PhysicalStep): string | undefined =>
  isStageStep(step) ? staticText(step, 'collection') : undefined;

/**
 * An empty key counts as no key, because `||` turns it into undefined.
 */
const judgmentKey = (step: PhysicalStep): string | undefined =>
  (step.stepType === 'judgment' && step.outputKey) || undefined;

/** A judgment step whose output is a collection that an earlier step has staged. */
function isVirtualStage(step: PhysicalStep, steps: readonly PhysicalStep[]): boolean {
  const key = judgmentKey(step);
  // Only steps before this one are looked at, as records staged later cannot be in the collection
  // yet.
  return (
    key !== undefined && steps.slice(0, steps.indexOf(step)).some((other) => stagedCollection(other) === key)
  );
}

/**
 * Follows the wires forward from a fetch step, depth first, until an artifact step turns up. Fetch
 * → transform → artifact is reported, fetch → stage → artifact is not. If a fetch feeds two
 * branches and just one of them stages, the other still leads to an error.
 */
export const checkMissingStaging: Invariant = ({ physicalPlan: { steps }, availableTools }) => {
  const wiresFrom = Map.groupBy(wiresOf(steps), ({ source }) => source.id);

  /** Whatever lies behind a stage is in order, so the search ends there. */
  function findUnstagedArtifact(from: PhysicalStep, visited: Set<PhysicalStep>): PhysicalStep | undefined {
    // Keeps the search from running forever on wires that form a loop, and from walking a shared
    // branch twice.
    visited.add(from);
    for (const { step } of wiresFrom.get(from.id) ?? []) {
      if (visited.has(step) || isStageStep(step) || isVirtualStage(step, steps)) continue;
      const artifact = isArtifactStep(step) ? step : findUnstagedArtifact(step, visited);
      if (artifact) return artifact;
    }
    return undefined;
  }

  return steps.flatMap((step) => {
    const { id: stepId, toolName } = step;
    if (!toolName || !isFetchTool({ name: toolName, definition: toolOf(step, availableTools) })) return [];
    // The set is new for each fetch step, since a branch visited from one fetch must still be
    // found from the next. A fetch step gives at most one error, naming the first artifact found.
    const artifact = findUnstagedArtifact(step, new Set());
    if (!artifact) return [];
    return makeError(
      'missing_staging',
      `Step ${stepId} fetches external records and reaches output_artifact (${artifact.id}) without a stage_record on the path. Identity fields (URLs, IDs) referenced in the artifact will be reconstructed from context at write time — a reliable source of hallucinated links. Add a stage_record step on this fetch path before the artifact step.`,
      { stepId, toolName },
    );
  });
};

/**
 * For a judgment step with an output key, the key wins over any `collection` in its static inputs.
 */
const collectionReadBy = (step: PhysicalStep): string | undefined =>
  judgmentKey(step) ??
  (STAGING_CONSUMER_TOOLS.has(step.toolName ?? '') ? staticText(step, 'collection') : undefined);

/**
 * Suppose step 1 stages into "leads" and the one later reader is a judgment step with the key
 * "prospects". Then `readLater` is ["prospects"], "leads" is not in it, and the advice is to
 * rename to "prospects".
 */
export const checkStagingCollectionAlignment: Invariant = ({ physicalPlan: { steps } }) =>
  steps.flatMap((step, index) => {
    const collection = stagedCollection(step);
    if (!collection) return [];
    // Readers before or at the staging step do not count. The `?? []` drops steps that read no
    // collection.
    const readLater = steps.slice(index + 1).flatMap((later) => collectionReadBy(later) ?? []);
    if (readLater.includes(collection)) return [];
    // The first reader in plan order gives the suggestion; with no later reader it is undefined
    // and the general advice is used.
    const [suggested] = readLater;
    const advice = suggested
      ? `The downstream consumer reads from "${suggested}" — rename this stage_record's collection to "${suggested}" to align.`
      : 'Either rename the stage_record collection to match the downstream consumer, or add the missing consumer step.';
    return makeError(
      'staging_collection_misalignment',
      `Step ${step.id} stages records into collection "${collection}" but no later step reads from that collection (no judgment with outputKey="${collection}", and no query_records / filter_unseen / finalize_records step with that staticInputs.collection). ${advice}`,
      { stepId: step.id, field: collection },
    );
  });

/** With `outputKeyRequired` false the key only names the step's answer, and promises no records. */
export const checkOutputKeyJudgmentStaging: Invariant = ({ physicalPlan: { steps } }) =>
  steps.flatMap((step) => {
    const key = judgmentKey(step);
    if (!key || step.outputKeyRequired === false) return [];
    // A judgment step with `stage_record` among its allowed tools passes whatever its action type,
    // while `isStageStep` asks for "create" as well.
    if (isStageStep(step) || step.allowedTools?.includes('stage_record') || isVirtualStage(step, steps))
      return [];
    return makeError(
      'outputkey_judgment_no_staging',
      `Step ${step.id} is a judgment step that declares outputKey "${key}", but the plan has no way to populate that named output. The runtime executor will fail this step at criteria-check time. Either: (a) add a prior tool_call step with toolName: stage_record and staticInputs.collection: "${key}" (typical pattern: fetch → stage_record → judgment), or (b) add stage_record to this step's allowedTools so the agent loop can stage records itself. Without staging, the agent's prose response cannot satisfy the outputKey contract.`,
      { stepId: step.id, field: key },
    );
  });

/**
 * Compares the first finalizing step with the first consumer and gives at most one error. With the
 * consumer at position 3 and finalize_records at 4, 4 < 3 fails and the error is made. A plan that
 * lacks either step passes.
 */
export const checkFinalizeAfterConsumer: Invariant = ({ physicalPlan: { steps }, availableTools }) => {
  const finalize = steps.find(({ toolName }) => toolName === 'finalize_records');
  const consumer = steps.find((step) => consumesFinalizedRows(step, toolOf(step, availableTools)));
  // Counted from one, as the message shows it to people.
  const positionOf = (step: PhysicalStep) => steps.indexOf(step) + 1;
  if (!finalize || !consumer || positionOf(finalize) < positionOf(consumer)) return [];
  return [
    makeError(
      'finalize_after_consumer',
      `Step ${consumer.id} ("${consumer.title || consumer.goal.slice(0, 40)}") builds or delivers output at position ${positionOf(consumer)}, but ${finalize.id} (finalize_records) runs later at position ${positionOf(finalize)}. Records are still \`staged\` when the output is built, so the digest renders empty and no cards publish. Move finalize_records before the artifact/delivery step.`,
      { stepId: consumer.id, fromStepId: finalize.id, toolName: consumer.toolName },
    ),
  ];
};
