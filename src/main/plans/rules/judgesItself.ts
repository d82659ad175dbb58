import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

type Step = Pick<PhysicalStep, 'id'> &
  Partial<Pick<PhysicalStep, 'toolName' | 'stepType' | 'staticInputs' | 'inputSources'>>;

export const readersOf = <Reader extends Step>({ id }: Step, steps: readonly Reader[]): Reader[] =>
  steps.filter(({ inputSources = [] }) => inputSources.some(({ fromStepId }) => fromStepId === id));

/**
 * Whether the agent of a run does this judgment in its own answer. It has read all that the step needs; another model
 * would have to be told it, and paid for it. Whole lists of several steps are another matter, and so are records that a
 * tool reads by their fields.
 */
export function judgesItself(step: Step, steps: readonly Step[]): boolean {
  const { toolName, staticInputs = {}, inputSources = [] } = step;
  if (toolName !== 'llm_judgment' || inputSources.length > 1) return false;
  const isReadByTool = () =>
    readersOf(step, steps).some((reader) => reader.stepType === 'tool_call' && !judgesItself(reader, steps));
  return Object.keys(staticInputs).every(
    (name) => name === 'goal' || name === 'model' || (name === 'outputSchema' && !isReadByTool()),
  );
}
