/*
 * Repairs a plan without asking the owner and reports the changes by step. The stages run in a
 * fixed order: wiring, then run inputs and static prefills, then prompts for fields that only the
 * owner can fill, and last one possible repair for each invariant error. Each stage works on the
 * plan that the one before has left. Steps that the owner edited are put back after the early
 * stages, and a later repair that would alter one is dropped. The table of kinds drives the
 * collecting, the emptiness check and the summary.
 */
import { propagateWiring, runInvariants, type AvailableTools, type CatalogTool } from '#main/plans/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { readableName } from '#shared/readableName.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { synthesizeLogicalPlan, synthesizePhysicalPlan } from '../subgraph/compileStepSubgraph.ts';
import { prefillFromGoal } from '../subgraph/prefillFromGoal.ts';
import { isSlotTaken, writeStaticInput } from '../subgraph/staticInputs.ts';
import { applyRunInputTemplateBindings, runInputTemplate } from './clarifications.ts';
import {
  alignStagingCollection,
  inferTargetCollection,
  insertStagingForFetch,
  rewireConsumers,
} from './staging.ts';

/** Each kind of repair with its noun, and the word after that. */
const KINDS = [
  ['wires', 'wire', ''],
  ['promotedInputs', 'input', ' promoted'],
  ['insertedStagingSteps', 'staging step', ' added'],
  ['rewiredConsumers', 'consumer', ' rewired'],
  ['prefills', 'static input', ' prefilled'],
  ['alignedCollections', 'collection', ' aligned'],
  ['reorderedSteps', 'delivery step', ' reordered'],
  ['pinnedJudgmentTools', 'judgment tool pin', ''],
] as const;

/** For each change the id of its step. */
type Changes = Record<Exclude<(typeof KINDS)[number][0], 'promotedInputs'>, string[]>;

/**
 * The lists count changes and not steps: a step with two prefilled fields has its id in prefills
 * twice.
 */
export interface AutoRepairDiff extends Changes {
  promotedInputs: ReturnType<typeof computeUserOnlyInputPromotions>;
  /** The whole repaired plan. */
  steps: PhysicalStep[];
}

interface RepairInput extends AvailableTools {
  steps: readonly PhysicalStep[];
  requirements: AuthoringSession['requirements'];
  workSpec: WorkSpec;
  playbookName: string;
  userEditedStepIds: ReadonlySet<string>;
}

/**
 * Undefined stands for an error that has no automatic repair, or none that fits this plan.
 */
type Repair = { plan: PhysicalPlan; changes: Partial<Changes> } | undefined;

/**
 * The steps are left out of the test, since a diff carries the whole plan even when nothing was
 * changed.
 */
export const isEmptyDiff = (diff: AutoRepairDiff): boolean =>
  KINDS.every(([kind]) => diff[kind].length === 0);

export function summarizeDiff(diff: AutoRepairDiff): string {
  // Kinds without changes are dropped and the rest keep the order of the table. One wire and two
  // staging steps give "Auto-repaired 1 wire · 2 staging steps added".
  const parts = KINDS.flatMap(([kind, noun, after]) => {
    const count = diff[kind].length;
    return count === 0 ? [] : `${count} ${noun}${count === 1 ? '' : 's'}${after}`;
  });
  return parts.length === 0 ? 'No auto-repairs applied' : `Auto-repaired ${parts.join(' · ')}`;
}

/** The fields that only the owner can supply and that no input of the playbook is named like, each once. */
function computeUserOnlyInputPromotions({
  steps,
  existingInputs,
  toolLookup,
}: {
  steps: readonly { id: string; toolName?: string | undefined; tool?: string | null | undefined }[];
  existingInputs: readonly { id?: string; name?: string }[];
  toolLookup: (name: string) => Pick<CatalogTool, 'userOnlyInputs'> | undefined;
}) {
  // Compared in lower case, by id as well as by name. Each field found is added to the set, so
  // "Email" and "email" in one call lead to a single input.
  const known = new Set(existingInputs.flatMap(({ id, name }) => [id?.toLowerCase(), name?.toLowerCase()]));
  return steps.flatMap((step) => {
    const tool = step.toolName ?? step.tool;
    if (!tool) return [];
    return (toolLookup(tool)?.userOnlyInputs ?? []).flatMap((field) => {
      if (known.has(field.toLowerCase())) return [];
      known.add(field.toLowerCase());
      const label = readableName(field);
      const newInput = {
        kind: 'prompt',
        id: field,
        name: field,
        type: 'text',
        label,
        required: true,
      } as const;
      return { stepId: step.id, tool, field, newInput };
    });
  });
}

/** Mends what needs no word from the owner. A step that they edited stays as it is. */
export function runAuthoringAutoRepairs(input: RepairInput): AutoRepairDiff {
  const { workSpec, availableTools, playbookName, userEditedStepIds } = input;
  let plan = synthesizePhysicalPlan(input.steps, workSpec.intent);
  // Taken before the first repair, so these are the owner's versions in the form that all later
  // comparisons use.
  const edited = new Map(
    plan.steps.flatMap((step) => (userEditedStepIds.has(step.id) ? [[step.id, step]] : [])),
  );
  // Replaces by id and leaves the order and any added steps alone. An edited step that is absent
  // from the given plan is not brought back.
  const butEdited = (next: PhysicalPlan) => ({
    ...next,
    steps: next.steps.map((step) => edited.get(step.id) ?? step),
  });

  const { plan: wiredPlan, wired, repaired } = propagateWiring(plan, availableTools);
  plan = butEdited(wiredPlan);
  // Wires on edited steps were undone by butEdited, so they must not be reported.
  const wires = [...wired, ...repaired].map(({ stepId }) => stepId).filter((id) => !edited.has(id));

  // A run input is bound by its name. Its sample must not be written into the steps, or every run would use it.
  const unfilled = plan;
  plan = applyRunInputTemplateBindings(plan, workSpec.context.runInputs, availableTools);
  plan = butEdited(prefillFromGoal(plan, { workSpec, runInputs: {}, playbookName }, availableTools).plan);
  // Counts the fields that were not there before, once for each field; a value that merely changed
  // is not counted. The steps are paired by index, so the stages in between must keep their number
  // and order.
  const prefills = plan.steps.flatMap(({ id, staticInputs = {} }, index) =>
    Object.keys(staticInputs)
      .filter((field) => !Object.hasOwn(unfilled.steps[index]?.staticInputs ?? {}, field))
      .map(() => id),
  );

  // Runs after the prefills, so that the owner is not asked for a slot that has just been filled.
  const { plan: promotedPlan, promotedInputs } = promoteInputs(plan, input);
  plan = promotedPlan;
  const changes: Changes = {
    wires,
    prefills,
    insertedStagingSteps: [],
    rewiredConsumers: [],
    alignedCollections: [],
    reorderedSteps: [],
    pinnedJudgmentTools: [],
  };

  // The logical plan is derived anew from each candidate's steps. Otherwise the checks would see
  // the repaired physical plan beside an outdated logical one.
  const errorsOf = (physicalPlan: PhysicalPlan) =>
    runInvariants({
      ...input,
      physicalPlan,
      logicalPlan: synthesizeLogicalPlan(physicalPlan.steps, workSpec.intent),
    });
  const found = errorsOf(plan);
  // The errors of the plan as accepted so far. The loop goes through the first list, and an error
  // that an earlier repair has cleared along the way is skipped.
  let open = new Set(found.map(({ errorId }) => errorId));
  for (const error of found) {
    const repair = open.has(error.errorId) ? repairOf(error, plan, input) : undefined;
    // If putting the edited steps back would change the candidate, the repair has touched one of
    // them. It is then dropped whole, because half of a repair could leave the plan inconsistent.
    if (!repair || stableJson(butEdited(repair.plan)) !== stableJson(repair.plan)) continue;
    // Only a repair that removes its error and brings no other.
    const left = new Set(errorsOf(repair.plan).map(({ errorId }) => errorId));
    // With a and b open, a repair of a is kept if b or nothing is left, and dropped if a is still
    // there or a new c appears. This relies on an error keeping its id from one run of the checks
    // to the next.
    if (left.has(error.errorId) || !left.isSubsetOf(open)) continue;
    // The two must move together: the next repair builds on this plan and is measured against its
    // errors.
    [plan, open] = [repair.plan, left];
    for (const [kind] of KINDS)
      if (kind !== 'promotedInputs') changes[kind].push(...(repair.changes[kind] ?? []));
  }
  return { ...changes, promotedInputs, steps: plan.steps };
}

/** Only for a playbook that is started by hand: on a schedule nobody is there to answer. */
function promoteInputs(
  original: PhysicalPlan,
  { requirements, availableTools, userEditedStepIds }: RepairInput,
) {
  // Without requirements the playbook counts as started by hand.
  const isAttended = (requirements?.cadence.kind ?? 'manual') === 'manual';
  // Each step is looked at by itself, so a field that two steps need gives two gaps. Both steps
  // get the placeholder, but promotedInputs keeps only the first gap for the field, and the owner
  // is asked once.
  const gaps = original.steps
    .filter(({ id }) => isAttended && !userEditedStepIds.has(id))
    .flatMap((step) =>
      computeUserOnlyInputPromotions({
        steps: [step],
        existingInputs: requirements?.inputs ?? [],
        toolLookup: (name) => availableTools.get(name),
      }).filter(({ field }) => !isSlotTaken(step, field)),
    );
  // The placeholder is made from the same field name that the new input has as its id and name,
  // which is what ties the two together.
  return {
    plan: gaps.reduce(
      (plan, { stepId, field }) => writeStaticInput(plan, stepId, field, runInputTemplate(field)),
      original,
    ),
    promotedInputs: gaps.filter((gap) => gap === gaps.find(({ field }) => field === gap.field)),
  };
}

function repairOf(
  { code, stepId, fromStepId }: CompilationError,
  plan: PhysicalPlan,
  input: RepairInput,
): Repair {
  // Looked up in the current plan, which earlier repairs may have changed since the error was
  // found. An error that names no step, or one not in the plan, is left alone.
  const step = plan.steps.find(({ id }) => id === stepId);
  if (!step) return undefined;
  switch (code) {
    case 'missing_staging': {
      const fetchToolDef = input.availableTools.get(step.toolName ?? '');
      const staged = insertStagingForFetch({ plan, fetchStepId: step.id, fetchToolDef });
      if (!staged) return undefined;
      // The staging step has to be in the plan before the consumers of the fetch can be pointed at
      // it. Both changes form one repair and are accepted or dropped together.
      const { plan: next, rewired } = rewireConsumers(staged.plan, step.id, staged);
      return {
        plan: next,
        changes: { insertedStagingSteps: [staged.insertedStepId], rewiredConsumers: rewired },
      };
    }
    case 'staging_collection_misalignment': {
      const targetCollection = inferTargetCollection(plan, step.id) ?? '';
      const aligned = alignStagingCollection({ plan, stageStepId: step.id, targetCollection });
      return aligned && { plan: aligned.plan, changes: { alignedCollections: [step.id] } };
    }
    case 'finalize_after_consumer':
      return moveBehind(plan, step, fromStepId);
    case 'outputkey_judgment_no_staging': {
      // A step without a list starts from its own tool, so that the pin adds to it and does not
      // shut it out: the tool "x" alone becomes "x" and "stage_record".
      const { allowedTools = step.toolName ? [step.toolName] : [] } = step;
      const pinned = { ...step, allowedTools: [...allowedTools, 'stage_record'] };
      // The step was found in this same array, so indexOf finds it by identity. The copy made by
      // with leaves the accepted plan as it was in case the repair is turned down.
      const steps = plan.steps.with(plan.steps.indexOf(step), pinned);
      return { plan: { ...plan, steps }, changes: { pinnedJudgmentTools: [step.id] } };
    }
    default:
      return undefined;
  }
}

/** Unless a step that it would pass needs it. */
function moveBehind(plan: PhysicalPlan, step: PhysicalStep, anchorId: string | undefined): Repair {
  // The step is taken out first, so that the position below is counted without it. Moving d behind
  // b in a, d, b, c leaves a, b, c with position 2, and the result is a, b, d, c.
  const others = plan.steps.filter((other) => other !== step);
  // An anchor that is not found gives -1 and so 0, which is read below as nowhere to move.
  const at = others.findIndex(({ id }) => id === anchorId) + 1;
  // Covers the steps up to and including the anchor, and looks at both declared dependencies and
  // input sources, since either one needs the step to run earlier.
  const isNeeded = others
    .slice(0, at)
    .some(
      ({ dependsOn, inputSources }) =>
        dependsOn?.includes(step.id) || inputSources?.some(({ fromStepId }) => fromStepId === step.id),
    );
  if (at === 0 || isNeeded) return undefined;
  return { plan: { ...plan, steps: others.toSpliced(at, 0, step) }, changes: { reorderedSteps: [step.id] } };
}
