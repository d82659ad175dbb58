import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep, StepInputSource } from '#shared/schemas/physicalStep.ts';
import { toolOf, type CatalogTool, type ToolCatalog } from '../context/toolCatalog.ts';
import { isAliasOf, isConsequentialField, LIST_FIELDS, shapesFit, toSnakeCase } from '../rules/fieldRules.ts';
import {
  hasTrustedSchema,
  readFields,
  readFieldShape,
  sourcePolicyOf,
  type FieldShape,
} from '../toolSchemas.ts';
import { unwiredInputs } from './dataflowChecks.ts';
import { confidentFields, type Observations } from './invariantContext.ts';

export interface WiringResult {
  /** The given plan itself when nothing changed. */
  plan: PhysicalPlan;
  wired: { stepId: string; field: string; fromStepId: string; fromField: string }[];
  repaired: { stepId: string; fromStepId: string; badFromField: string; correctedFromField: string }[];
  /** The candidates are ids of steps. */
  ambiguous: { stepId: string; field: string; candidates: string[] }[];
  unreachable: { stepId: string; field: string }[];
}

/** A field of a step's output. */
interface Offer {
  source: PhysicalStep;
  name: string;
  shape: FieldShape;
}

/**
 * Corrects wires that name a field which their source does not have, and wires required inputs that have
 * nothing, each only where there is exactly one answer. docs/plans.md gives the rules and their reasons.
 */
export function propagateWiring(
  plan: PhysicalPlan,
  availableTools: ToolCatalog,
  { observations }: { observations?: Observations | undefined } = {},
): WiringResult {
  const result: WiringResult = { plan, wired: [], repaired: [], ambiguous: [], unreachable: [] };
  const steps = plan.steps.map((step, index) => {
    const { id: stepId, inputSources = [] } = step;
    const earlier = plan.steps.slice(0, index);
    const tool = toolOf(step, availableTools);

    const wires = inputSources.map((wire) => {
      const { fromStepId, fromField: badFromField } = wire;
      const source = earlier.findLast(({ id }) => id === fromStepId);
      const known = source ? knownOutput(source, badFromField, availableTools, observations) : [];
      const correctedFromField = correctField(wire, known, tool);
      if (correctedFromField === undefined) return wire;
      result.repaired.push({ stepId, fromStepId, badFromField, correctedFromField });
      return { ...wire, fromField: correctedFromField };
    });

    if (hasTrustedSchema(tool)) {
      const offers = earlier.flatMap((source) =>
        withOutputKey(source, declaredOutput(source, availableTools)),
      );
      wires.push(...unwiredInputs(step, tool).flatMap((field) => fillGap(step, tool, field, offers, result)));
    }
    return wires.every((wire, at) => wire === inputSources[at]) ? step : { ...step, inputSources: wires };
  });
  return steps.every((step, at) => step === plan.steps[at])
    ? result
    : { ...result, plan: { ...plan, steps } };
}

/** In a judgment step the agent writes the arguments, but for those that must come from another step. */
export const isAuthoredAtRunTime = (step: PhysicalStep, tool: CatalogTool, field: string): boolean =>
  step.stepType === 'judgment' && sourcePolicyOf(tool, field) !== 'upstream';

/** Where a wrong guess would reach the wrong person, or destroy or pay the wrong thing. */
const isDelicate = (tool: CatalogTool | undefined, field: string): boolean =>
  isConsequentialField(field) || tool?.sideEffects === 'destructive' || tool?.sideEffects === 'financial';

function declaredOutput(source: PhysicalStep, catalog: ToolCatalog): Offer[] {
  const tool = toolOf(source, catalog);
  if (!hasTrustedSchema(tool)) return [];
  return Array.from(readFields(tool.outputSchema), ([name, shape]) => ({ source, name, shape }));
}

function withOutputKey(source: PhysicalStep, offers: Offer[]): Offer[] {
  const name = source.outputKey;
  return !name || offers.some((offer) => offer.name === name)
    ? offers
    : [...offers, { source, name, shape: 'unknown' }];
}

/** All that the source gives; empty when that is not known well enough to call a wire wrong. */
function knownOutput(
  source: PhysicalStep,
  fromField: string,
  catalog: ToolCatalog,
  observations: Observations | undefined,
): Offer[] {
  const declared = declaredOutput(source, catalog);
  if (declared.length > 0) return withOutputKey(source, declared);
  // A test run sees the fields of the records, not the name of the list that holds them.
  const observed = LIST_FIELDS.includes(fromField) ? undefined : confidentFields(source.id, observations);
  if (!observed) return [];
  return withOutputKey(
    source,
    observed.map(({ name, kind }) => ({ source, name, shape: kind === 'null' ? 'unknown' : kind })),
  );
}

/** Those of the same name in any spelling; else those under an alias. */
function bestMatches(name: string, offers: readonly Offer[], { aliases }: { aliases: boolean }): Offer[] {
  const same = offers.filter((offer) => toSnakeCase(offer.name) === toSnakeCase(name));
  return same.length > 0 || !aliases ? same : offers.filter((offer) => isAliasOf(name, offer.name));
}

function correctField(
  { fromField, toField }: StepInputSource,
  known: readonly Offer[],
  tool: CatalogTool | undefined,
): string | undefined {
  if (known.some(({ name }) => name === fromField)) return undefined;
  const want = hasTrustedSchema(tool) ? readFieldShape(tool.inputSchema, toField) : 'unknown';
  const fitting = known.filter(({ shape }) => shapesFit(shape, want));
  const matches = bestMatches(fromField, fitting, { aliases: !isDelicate(tool, toField) });
  return matches.length === 1 ? matches[0]?.name : undefined;
}

/** Notes what became of the gap, and returns the wire that fills it, if any. */
function fillGap(
  step: PhysicalStep,
  tool: CatalogTool,
  field: string,
  offers: readonly Offer[],
  result: WiringResult,
): StepInputSource[] {
  const gap = { stepId: step.id, field };
  const isAuthored = isAuthoredAtRunTime(step, tool, field);
  if (!isAuthored && (sourcePolicyOf(tool, field) ?? 'upstream') !== 'upstream') return [];
  const [first, ...others] = isAuthored ? [] : findCandidates(step, tool, field, offers);
  if (!first) {
    result.unreachable.push(gap);
    return [];
  }
  if (others.length > 0 || isDelicate(tool, field)) {
    result.ambiguous.push({
      ...gap,
      candidates: [...new Set([first, ...others].map(({ source }) => source.id))],
    });
    return [];
  }
  const from = { fromStepId: first.source.id, fromField: first.name };
  result.wired.push({ ...gap, ...from });
  return [{ ...from, toField: field }];
}

function findCandidates(
  step: PhysicalStep,
  tool: CatalogTool,
  field: string,
  offers: readonly Offer[],
): Offer[] {
  const want = readFieldShape(tool.inputSchema, field);
  const fitting = offers.filter(({ shape }) => shapesFit(shape, want));
  const ofPrerequisites = fitting.filter(({ source }) => step.dependsOn?.includes(source.id));
  const preferred = bestMatches(field, ofPrerequisites, { aliases: true });
  const matches = preferred.length > 0 ? preferred : bestMatches(field, fitting, { aliases: true });
  const isMainOutput = ({ source, name }: Offer) => name === source.outputKey;
  return matches.filter(
    (offer) =>
      isMainOutput(offer) || !matches.some((other) => other.source === offer.source && isMainOutput(other)),
  );
}
