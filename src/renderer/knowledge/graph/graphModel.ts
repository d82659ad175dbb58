/** The nodes and links of the picture, and which of them the owner's filters leave. */
import { countOf } from '#shared/countOf.ts';
import { countEntities } from './entities.ts';

export interface GraphData {
  entities: readonly { id: string; canonicalName: string; type: string; confidence: number }[];
  edges: readonly { fromEntityId: string; toEntityId: string; relation: string }[];
  files?: readonly { id: string; title: string }[];
  mentionEdges?: readonly { entityId: string; docId: string }[];
}

export interface GraphNode {
  id: string;
  name: string;
  type: string;
  kind: 'entity' | 'file';
  confidence: number;
  /** How hard it pushes others away, which grows with its claims. */
  weight: number;
  radius: number;
  /** Links of every kind. */
  degree: number;
  // The layout changes these in place.
  x: number;
  y: number;
  vx: number;
  vy: number;
}

export interface GraphEdge {
  source: GraphNode;
  target: GraphNode;
  relation: string;
  kind: 'relation' | 'cooccurrence' | 'mention';
}

export interface Graph {
  nodes: GraphNode[];
  edges: GraphEdge[];
}

export const PLAIN_WEIGHT = 14;
const LABEL_BASE_COUNT = 30;
const MAX_NAME_CHARS = 18;
/** Beyond so many nodes they are drawn smaller, to leave room between them. */
const ROOMY_COUNT = 80;

/**
 * Builds nodes first and edges second, because linking looks both ends up among the finished nodes
 * and raises their degree. A caller who needs correct degrees must therefore wait for the whole
 * result.
 */
export function toGraph(data: GraphData, claimCountOf: (entityId: string) => number): Graph {
  const { entities, files = [], mentionEdges = [] } = data;
  // Shrinks radii as the picture fills up, by the square root so that the area covered shrinks in
  // proportion. Up to 80 nodes the scale is 1, 125 nodes give √0.64 = 0.8, and from 320 on it
  // stays at 0.5. No nodes at all divide by zero, which gives Infinity and is clamped to 1.
  const scale = Math.max(0.5, Math.min(1, Math.sqrt(ROOMY_COUNT / (entities.length + files.length))));
  const atRest = { degree: 0, x: 0, y: 0, vx: 0, vy: 0 };
  const nodes = [
    ...entities.map(({ id, canonicalName: name, type, confidence }): GraphNode => {
      const claims = claimCountOf(id);
      // The cap is reached at six claims: 8 + 18 = 26 becomes 24, while five still give 23.
      const weight = claims > 0 ? Math.min(8 + 3 * claims, 24) : PLAIN_WEIGHT;
      // Capped before scaling, so three claims give 16 at full scale and 8 at half.
      const radius = Math.min(10 + 2 * claims, 22) * scale;
      return { id, name, type, kind: 'entity', confidence, weight, radius, ...atRest };
    }),
    ...files.map(({ id, title: name }): GraphNode => {
      const [weight, radius] = [PLAIN_WEIGHT, 9 * scale];
      return { id, name, type: 'file', kind: 'file', confidence: 0, weight, radius, ...atRest };
    }),
  ];

  // Entities and files share this one map, so their ids must not overlap: a later node would take
  // the place of an earlier one with the same id.
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const edges: GraphEdge[] = [];
  const link = (from: string, to: string, relation: string, kind: GraphEdge['kind']) => {
    const [source, target] = [byId.get(from), byId.get(to)];
    // An edge with an unknown end is dropped before any degree is raised, so degrees count just
    // the edges that are kept.
    if (!source || !target) return;
    source.degree++;
    target.degree++;
    edges.push({ source, target, relation, kind });
  };
  for (const { fromEntityId, toEntityId, relation } of data.edges)
    link(fromEntityId, toEntityId, relation, relation === 'co_occurs' ? 'cooccurrence' : 'relation');
  for (const { entityId, docId } of mentionEdges) link(entityId, docId, 'mentions', 'mention');
  return { nodes, edges };
}

export interface GraphFilters {
  hiddenTypes: readonly string[];
  minDegree: number;
  showsFiles: boolean;
  showsCooccurrence: boolean;
}

/**
 * Keeps the same node and edge objects, so positions set by the layout survive a change of
 * filters. Degrees are those of the whole graph and are not counted anew for the part that is
 * left.
 */
export function shownPart(graph: Graph, filters: GraphFilters): Graph {
  const isShown = ({ kind, type, degree }: GraphNode) =>
    kind === 'file' ? filters.showsFiles : !filters.hiddenTypes.includes(type) && degree >= filters.minDegree;
  return {
    nodes: graph.nodes.filter(isShown),
    edges: graph.edges.filter(
      ({ source, target, kind }) =>
        isShown(source) && isShown(target) && (kind !== 'cooccurrence' || filters.showsCooccurrence),
    ),
  };
}

export const touches = (edge: GraphEdge, node: GraphNode | undefined): boolean =>
  edge.source === node || edge.target === node;

/** The node and all that are joined to it. */
export function neighbourhood({ edges }: Graph, node: GraphNode | undefined): Set<GraphNode> {
  // With no node given, no edge matches, since both ends of an edge are real nodes.
  const joined = edges
    .filter((edge) => touches(edge, node))
    .flatMap(({ source, target }) => [source, target]);
  // The node itself is added first, so that one without links still gets a set that holds it.
  return new Set(node ? [node, ...joined] : []);
}

/** The nodes that carry their name without being pointed at. Zooming in makes room for more. */
export function labelledNodes({ nodes }: Graph, zoom: number): Set<GraphNode> {
  // Sorts a copy, because the order of the graph's own nodes must stay as it is. Zoom 1 leaves 30
  // names and zoom 0.5 leaves 15.
  const ranked = nodes.toSorted((a, b) => b.degree + b.radius - a.degree - a.radius);
  return new Set(ranked.slice(0, Math.round(LABEL_BASE_COUNT * zoom)));
}

export function shortName(name: string): string {
  // Splitting by code point keeps an emoji's surrogate pair whole. A name of 19 is cut to 16 and
  // an ellipsis, one of 18 stays as it is.
  const letters = Array.from(name);
  return letters.length > MAX_NAME_CHARS ? `${letters.slice(0, MAX_NAME_CHARS - 2).join('')}…` : name;
}

export const relationLabel = (relation: string): string => relation.replaceAll('_', ' ');

export function countLine(graph: Graph, shown: Graph, showsFiles: boolean): string {
  const entitiesIn = ({ nodes }: Graph) => nodes.filter(({ kind }) => kind === 'entity').length;
  // With 12 of 40 entities left, the line starts with "12 / " before the total. Whatever else is
  // shown must be a file, hence the subtraction below.
  const [total, visible] = [entitiesIn(graph), entitiesIn(shown)];
  return [
    (visible === total ? '' : `${visible} / `) + countEntities(total),
    ...(showsFiles ? [countOf(shown.nodes.length - visible, 'file')] : []),
    countOf(shown.edges.filter(({ kind }) => kind !== 'mention').length, 'edge'),
  ].join(' · ');
}
