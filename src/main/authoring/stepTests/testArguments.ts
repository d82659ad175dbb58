import { groundValue, readRun } from '#main/engine/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { PhysicalStep, StepInputSource } from '#shared/schemas/physicalStep.ts';
import { hasPassed } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import {
  groundInputBindings,
  own,
  resolveRehearsalToolArgs,
  seedFromRequirements,
  setByPath,
  type Args,
} from './inputs.ts';
import { isTruncated } from './outputs.ts';

/** What a step's last test has left for the steps that read from it. Nothing unless it passed. */
export function lastPassedTest(sessionId: string, stepId: string) {
  const record = stepStateService.find(sessionId, stepId);
  if (!record || !hasPassed(record)) return undefined;
  const run = record.lastTestRunId ? readRun(record.lastTestRunId) : undefined;
  const output: unknown = Array.isArray(run?.outputs) ? run.outputs[0] : undefined;
  const isLive = run?.inputs.dispatchMode === 'live' && !isTruncated(output);
  return { output, isLive, outputKey: record.physicalStepSnapshot?.outputKey };
}

export interface TestArguments {
  samples: Args;
  toolArgs: Args;
  /** The texts that the wires bring, as the steps before have found them. */
  found: string[];
  /** Wires that nothing fills. `untilRun`: their step has passed without a real output. */
  open: (StepInputSource & { untilRun: boolean })[];
}

/** The fixed inputs, what the wires bring from the last tests of the steps before, and over both the samples. */
export function argumentsOfTest(
  session: AuthoringSession,
  step: PhysicalStep,
  given: Args = {},
): TestArguments {
  const seed = seedFromRequirements(session);
  const samples = Object.keys(given).length > 0 ? given : seed;
  const fixed = groundInputBindings(groundValue(step.staticInputs ?? {}), { ...seed, ...samples }) as Args;
  const wired: Args = {};
  const open: TestArguments['open'] = [];
  for (const source of step.inputSources ?? []) {
    const { fromStepId, fromField, toField } = source;
    const upstream = lastPassedTest(session.id, fromStepId);
    // A connection's tool does not know the name under which the plan expects its answer.
    const whole = upstream?.isLive && upstream.outputKey === fromField ? upstream.output : undefined;
    const value = own(upstream?.output, fromField) ?? whole;
    const isFilled = (args: Args) => toField.split('.').reduce<unknown>(own, args) !== undefined;
    if (value !== undefined) setByPath(wired, toField, value);
    else if (!isFilled(samples) && !isFilled(fixed))
      open.push({ ...source, untilRun: upstream?.isLive === false });
  }
  const found = Object.values(wired).filter((value) => typeof value === 'string');
  return { samples, toolArgs: resolveRehearsalToolArgs({ ...wired, ...samples }, fixed), found, open };
}
