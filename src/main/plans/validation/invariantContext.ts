import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { LogicalPlan } from '#shared/schemas/logicalPlan.ts';
import type { ObservationEvidence } from '#shared/schemas/observationEvidence.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep, StepInputSource } from '#shared/schemas/physicalStep.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import type { ToolCatalog } from '../context/toolCatalog.ts';

/** By the id of the step, what a test run saw it produce. */
export type Observations = ReadonlyMap<string, Pick<ObservationEvidence, 'confidence' | 'fields'>>;

export interface InvariantContext {
  logicalPlan: { steps: readonly Pick<LogicalPlan['steps'][number], 'id' | 'dependsOn'>[] };
  physicalPlan: PhysicalPlan;
  workSpec: Pick<WorkSpec, 'constraints' | 'successCriteria'>;
  availableTools: ToolCatalog;
  availableMcpToolNames?: ReadonlySet<string> | undefined;
  observations?: Observations | undefined;
  /** The fields that the requirements declare for the plan's records. */
  declaredFieldNames?: ReadonlySet<string> | undefined;
}

export type Invariant = (context: InvariantContext) => CompilationError[];

export const isKnownTool = (name: string, context: InvariantContext): boolean =>
  context.availableTools.has(name) || (context.availableMcpToolNames?.has(name) ?? false);

/** Of two steps with one id, the later one counts. */
export const indexById = (steps: readonly { id: string }[]): Map<string, number> =>
  new Map(steps.map(({ id }, index) => [id, index]));

export const stepsById = (steps: readonly PhysicalStep[]): Map<string, PhysicalStep> =>
  new Map(steps.map((step) => [step.id, step]));

export interface Wire extends StepInputSource {
  step: PhysicalStep;
  source: PhysicalStep;
}

/** The wires whose source exists, in plan order, with the steps at both ends. */
export function wiresOf(steps: readonly PhysicalStep[]): Wire[] {
  const byId = stepsById(steps);
  return steps.flatMap((step) =>
    (step.inputSources ?? []).flatMap((wire) => {
      const source = byId.get(wire.fromStepId);
      return source ? [{ ...wire, step, source }] : [];
    }),
  );
}

/** A fixed input of the step, when it is a text and not empty. */
export function staticText(step: PhysicalStep, key: string): string | undefined {
  const value = step.staticInputs?.[key];
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** Undefined unless every record of the test run had the same fields. */
export function confidentFields(stepId: string, observations: Observations | undefined) {
  const observation = observations?.get(stepId);
  return observation?.confidence === 'confident' ? observation.fields : undefined;
}
