import { layoutOfTopology, workflowTopologyKey } from '#renderer/playbooks/authoring/canvas/topology.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';

const STEPS = 100;
const ROUNDS = 7;

function median(work: () => void): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return times.toSorted((one, other) => one - other)[Math.floor(ROUNDS / 2)] ?? 0;
}

/** What a change of a large workflow's structure costs the canvas, and what a change of a status does. */
export async function run(): Promise<{ name: string; value: number; unit: string; limit: number }[]> {
  const steps = Array.from({ length: STEPS }, (_, i): PlanStepView => ({
    key: `s${i}`,
    label: `Step ${i}`,
    status: 'planned',
    origin: 'validated',
    dependsOn: i % 4 === 0 ? [`s${i - 1}`, `s${i - 3}`] : [`s${i - 1}`],
  }));
  const key = workflowTopologyKey(steps);
  return [
    { name: 'layout of 100 steps', value: median(() => layoutOfTopology(key)), unit: 'ms', limit: 50 },
    {
      name: 'topology key of 100 steps',
      value: median(() => workflowTopologyKey(steps)),
      unit: 'ms',
      limit: 2,
    },
  ];
}
