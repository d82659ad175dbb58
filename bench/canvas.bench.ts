import { layoutOfTopology, workflowTopologyKey } from '#renderer/playbooks/authoring/canvas/topology.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import { timed, type Figure } from './measuring.ts';

const STEPS = 100;
const ROUNDS = 7;

/** What a change of a large workflow's structure costs the canvas, and what a change of a status does. */
export async function run(): Promise<Figure[]> {
  const steps = Array.from({ length: STEPS }, (_, i): PlanStepView => ({
    key: `s${i}`,
    label: `Step ${i}`,
    status: 'planned',
    origin: 'validated',
    dependsOn: i % 4 === 0 ? [`s${i - 1}`, `s${i - 3}`] : [`s${i - 1}`],
  }));
  const key = workflowTopologyKey(steps);
  return [
    await timed('layout of 100 steps', 50, () => layoutOfTopology(key), ROUNDS),
    await timed('topology key of 100 steps', 2, () => workflowTopologyKey(steps), ROUNDS),
  ];
}
