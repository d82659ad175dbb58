import { Graph, layout } from '@dagrejs/dagre';
import type { PlanStepView } from '#shared/schemas/planView.ts';

export const WORKFLOW_NODE_WIDTH = 300;
export const WORKFLOW_NODE_HEIGHT = 180;
export const NODE_W = 300;
export const NODE_H = 132;
const SPACING = { rankdir: 'TB', nodesep: 44, ranksep: 64, marginx: 16, marginy: 16 } as const;

export interface Point {
  x: number;
  y: number;
}

interface Measures {
  width: number;
  height: number;
  /** The room kept for a connection that passes a layer. */
  edgesep?: number;
}

export interface WorkflowConnection {
  id: string;
  source: string;
  target: string;
  kind: 'data' | 'order' | 'approval';
}

export const wireFrom = (source: string, target: PlanStepView | undefined) =>
  target?.detail?.inputSources?.find(({ fromStepId }) => fromStepId === source);

const connection = (
  kind: WorkflowConnection['kind'],
  source: string,
  target: string,
): WorkflowConnection => ({
  id: `${kind}-${source}->${target}`,
  source,
  target,
  kind,
});

export function workflowConnections(steps: readonly PlanStepView[]): WorkflowConnection[] {
  const byKey = new Map(steps.map((step) => [step.key, step]));
  const declared = steps.flatMap((step) =>
    [...new Set(step.dependsOn)]
      .filter((key) => key !== step.key && byKey.has(key))
      .map((key) => {
        if (byKey.get(key)?.detail?.approvalTarget === step.key) return connection('approval', key, step.key);
        return connection(wireFrom(key, step) ? 'data' : 'order', key, step.key);
      }),
  );
  // Steps run in the order of the list, so one that waits for nothing follows the one before it.
  const reached = new Set(declared.map(({ target }) => target));
  const implied = steps.flatMap(({ key }, index) => {
    const before = steps[index - 1];
    return before && !reached.has(key) ? [connection('order', before.key, key)] : [];
  });
  return [...declared, ...implied];
}

/** Changes with the structure, never with a status or a label. */
export const workflowTopologyKey = (steps: readonly PlanStepView[]): string =>
  JSON.stringify([steps.map(({ key, dependsOn }) => [key, dependsOn]), workflowConnections(steps)]);

/** In layers from top to bottom; a position is the node's top left corner. */
function layoutNodes<Node extends { id: string }>(
  nodes: readonly Node[],
  edges: readonly Pick<WorkflowConnection, 'source' | 'target'>[],
  { width, height, ...spacing }: Measures = { width: NODE_W, height: NODE_H },
): (Node & { position: Point })[] {
  if (nodes.length === 0) return [];
  const graph = new Graph().setGraph({ ...SPACING, ...spacing });
  // A model chose the keys, and the engine keeps its names in plain objects.
  const nameOf = (id: string) => `step:${id}`;
  for (const { id } of nodes) graph.setNode(nameOf(id), { width, height });
  for (const { source, target } of edges) graph.setEdge(nameOf(source), nameOf(target), {});
  layout(graph);
  return nodes.map((node) => {
    const { x, y } = graph.node(nameOf(node.id)) as Point;
    return { ...node, position: { x: x - width / 2, y: y - height / 2 } };
  });
}

/** Takes the key alone, so that a layout can be kept for as long as the key stays. */
export function layoutOfTopology(topologyKey: string, size?: Measures) {
  const [steps, connections] = JSON.parse(topologyKey) as [[string][], WorkflowConnection[]];
  const nodes = layoutNodes(
    steps.map(([id]) => ({ id })),
    connections,
    size,
  );
  return { connections, automatic: new Map(nodes.map(({ id, position }) => [id, position])) };
}
