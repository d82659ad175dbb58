/*
 * Takes the shape mismatch errors of a plan and tries to settle them one by one. The entry
 * function finds the wire an error speaks of and hands it to `climb`, which tries its rungs in a
 * fixed order: a question for a consequential field, then an alias on the same upstream step, then
 * an adapter. The answer is sorted into repairs or questions, and an error without an answer goes
 * back as it came. Errors with another code, and suppressed ones, land in none of the three lists.
 */
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import { toolOf, type ToolCatalog } from '../context/toolCatalog.ts';
import { findAdapter, isAliasOf, isConsequentialField } from '../rules/fieldRules.ts';
import { readFields, readFieldShape } from '../toolSchemas.ts';
import { wiresOf, type Wire } from './invariantContext.ts';

/** A proposal for a wire whose ends do not fit. */
export type ShapeRepair = {
  stepId: string;
  toField: string;
  fromStepId: string;
  /**
   * The field the wire reads now, also for a rebind, where the new field stands in `rebindTo`.
   */
  fromField: string;
  detail: string;
} & (
  | { source: 'alias'; action: 'rebind_field'; rebindTo: string }
  | { source: 'adapter'; action: 'insert_adapter'; adapter: string }
);

export interface LadderResult {
  repairs: ShapeRepair[];
  questions: CompileQuestion[];
  unresolved: CompilationError[];
}

/** Answers each shape mismatch with a repair or a question where it can. Changes neither plan nor errors. */
export function runRepairLadder({
  plan,
  availableTools,
  errors,
}: {
  plan: PhysicalPlan;
  availableTools: ToolCatalog;
  errors: readonly CompilationError[];
}): LadderResult {
  const result: LadderResult = { repairs: [], questions: [], unresolved: [] };
  const wires = wiresOf(plan.steps);
  for (const error of errors) {
    if (error.code !== 'dataflow_shape_mismatch' || error.suppressedBy) continue;
    // Several wires can feed one input; the error says which of them does not fit.
    const wire = wires.find(
      ({ step, toField, fromStepId }) =>
        step.id === error.stepId &&
        toField === error.field &&
        fromStepId === (error.fromStepId ?? fromStepId),
    );
    // An error without `fromStepId` matches whatever source the wire has, so the first wire into
    // that field is taken. If no wire matches, the error stays unresolved.
    const answer = wire && climb(wire, availableTools);
    // The key `prompt` tells a question from a repair, so no kind of `ShapeRepair` may gain a
    // field of that name.
    if (!answer) result.unresolved.push(error);
    else if ('prompt' in answer) result.questions.push(answer);
    else result.repairs.push(answer);
  }
  return result;
}

/**
 * Returns undefined when either end has no known tool, since there are then no schemas to compare,
 * or when no rung gives an answer.
 */
function climb(
  { step, source, fromStepId, fromField, toField }: Wire,
  catalog: ToolCatalog,
): ShapeRepair | CompileQuestion | undefined {
  const downstream = toolOf(step, catalog);
  const upstream = toolOf(source, catalog);
  if (!downstream || !upstream) return undefined;
  const want = readFieldShape(downstream.inputSchema, toField);
  const have = readFieldShape(upstream.outputSchema, fromField);
  const target = { operationId: step.id, field: toField, toolName: step.toolName };
  const wire = { stepId: step.id, toField, fromStepId, fromField };

  // This must come before the other rungs: even a single alias of the right shape may not replace
  // such a field without a person's word.
  if (isConsequentialField(toField)) {
    const prompt = `Step "${step.id}" needs "${toField}", and the upstream value does not fit (${have} → ${want}). "${toField}" carries real-world consequence, so the compiler will not pick a substitute for it. Confirm the value or the field it should come from.`;
    return { id: 'consequential_field_mapping', prompt, target };
  }

  // A candidate needs exactly the wanted shape. An alias that would itself need an adapter does
  // not count.
  const candidates = [...readFields(upstream.outputSchema)]
    .filter(([name, shape]) => name !== fromField && shape === want && isAliasOf(toField, name))
    .map(([name]) => name);
  if (candidates.length > 1) {
    const prompt = `Step "${step.id}" reads "${toField}", and step "${fromStepId}" offers several fields that could supply it (${candidates.join(', ')}). Pick the right one — the compiler will not choose between them.`;
    return { id: 'ambiguous_field_alias', prompt, target };
  }
  const [rebindTo] = candidates;
  // With no candidate at all, `rebindTo` is undefined and the search goes on to the adapters.
  if (rebindTo !== undefined) {
    const detail = `${toField} rebound from "${fromField}" (${have}) to "${rebindTo}" (${want}) on step ${fromStepId} — curated alias, shape verified.`;
    return { ...wire, source: 'alias', action: 'rebind_field', rebindTo, detail };
  }

  // The adapter works on the field already wired, so it is tried only after no alias was found.
  const adapter = findAdapter(have, want);
  if (!adapter) return undefined;
  const detail = `${toField}: ${adapter.detail} (${have} → ${want}), lossless.`;
  return { ...wire, source: 'adapter', action: 'insert_adapter', adapter: adapter.id, detail };
}
