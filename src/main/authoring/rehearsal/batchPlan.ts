/*
 * Works out in which waves the steps of a plan could run side by side. Each step is reduced to its
 * id, its dependencies and the places it writes to, and writes to the same place become extra
 * dependencies. Waves are then peeled off: steps whose dependencies are all done go next, up to
 * the width limit. Steps left with no way forward are reported as blocked.
 */
import { createLogger } from '#main/log/index.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

const log = createLogger('chain-rehearsal');

const WRITE_ACTION_TYPES: ReadonlySet<string | undefined> = new Set(['create', 'update', 'delete', 'send']);
const MAX_CONCURRENCY = 8;
const MAX_WAVES = 1000;

interface SchedulerStep {
  stepId: string;
  dependsOn: string[];
  writeKeys: string[];
}

/**
 * An `update` through connection `c1` with output `report` gives `conn:c1` and `artifact:report`.
 * The tool counts only when there is no connection. A write with neither place nor output gets a
 * key made from its own id, so it rivals no other step.
 */
function deriveWriteKeys({ id, actionType, connectionId, toolName, outputKey }: PhysicalStep): string[] {
  if (!WRITE_ACTION_TYPES.has(actionType)) return [];
  const through = connectionId ? `conn:${connectionId}` : toolName && `tool:${toolName}`;
  const keys = [through, outputKey && `artifact:${outputKey}`].flatMap((key) => key || []);
  return keys.length > 0 ? keys : [`write:${actionType}:${id}`];
}

const extractSchedulerSteps = (steps: readonly PhysicalStep[]): SchedulerStep[] =>
  steps.map((step) => ({
    stepId: step.id,
    dependsOn: [
      ...(step.inputSources ?? []).flatMap(({ fromStepId }) => fromStepId || []),
      ...(step.dependsOn ?? []),
    ],
    writeKeys: deriveWriteKeys(step),
  }));

/** Two writes to one place never run side by side; the earlier one goes first. */
const addWriteKeyDependencies = (steps: readonly SchedulerStep[]): SchedulerStep[] =>
  steps.map((step, at) => {
    // Looking only at earlier steps means that these added dependencies cannot form a circle by
    // themselves. A circle can still arise when the earlier step depends on the later one.
    const rivals = steps
      .slice(0, at)
      .filter(({ writeKeys }) => writeKeys.some((key) => step.writeKeys.includes(key)));
    return { ...step, dependsOn: [...step.dependsOn, ...rivals.map(({ stepId }) => stepId)] };
  });

/** The waves in which the steps could run, and the steps that never can. For the log: the engine runs them. */
export function computeRehearsalBatchPlan(
  steps: readonly PhysicalStep[],
  cap: number,
): { groups: string[][]; blocked: string[] } {
  // The cap is held between 1 and 8: 0 becomes 1, and 20 becomes 8.
  const width = Math.min(Math.max(cap, 1), MAX_CONCURRENCY);
  const known = new Set(steps.map(({ id }) => id));
  let pending = addWriteKeyDependencies(extractSchedulerSteps(steps));
  // A dependency on an unknown step could never be met, so the whole plan is given up, with a
  // warning and an empty result.
  for (const { stepId, dependsOn } of pending) {
    const missing = dependsOn.find((id) => !known.has(id));
    if (missing === undefined) continue;
    const err = new Error(`chain-rehearsal scheduler: step "${stepId}" depends on unknown step "${missing}"`);
    log.warn({ err }, 'chain rehearsal batch-plan computation failed (non-fatal)');
    return { groups: [], blocked: [] };
  }
  const done = new Set<string>();
  const groups: string[][] = [];
  while (pending.length > 0 && groups.length < MAX_WAVES) {
    const ready = pending.filter(({ dependsOn }) => dependsOn.every((id) => done.has(id)));
    // Steps remain but none is ready, so they wait on each other in a circle, directly or through
    // another step.
    if (ready.length === 0) return { groups, blocked: pending.map(({ stepId }) => stepId) };
    // Ready steps beyond the width wait for a later wave: five independent steps at width 3 run as
    // three and then two.
    const wave = ready.slice(0, width).map(({ stepId }) => stepId);
    groups.push(wave);
    for (const stepId of wave) done.add(stepId);
    pending = pending.filter(({ stepId }) => !done.has(stepId));
  }
  return { groups, blocked: [] };
}
