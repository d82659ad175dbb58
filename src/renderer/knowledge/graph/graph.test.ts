/*
 * Tests the filters and the layout on one small graph, without drawing anything. The filters are
 * checked through the line of counts the user reads, and the layout through the positions and
 * return values it leaves.
 */
import { expect, test } from 'vitest';
import { ForceLayout } from './ForceLayout.ts';
import { countLine, shownPart, toGraph, type GraphFilters } from './graphModel.ts';

const entity = (id: string, type: string) => ({ id, canonicalName: id, type, confidence: 1 });
const edge = (fromEntityId: string, toEntityId: string, relation: string) => ({
  fromEntityId,
  toEntityId,
  relation,
});
/**
 * Holds one relation, one co-occurrence, one mention and one edge to an entity that is absent.
 * Every entity has 0 claims.
 */
const shop = () =>
  toGraph(
    {
      entities: [
        entity('dana', 'person'),
        entity('sign', 'product'),
        entity('dental', 'organization'),
        entity('kemi', 'person'),
      ],
      edges: [
        edge('dana', 'dental', 'works_at'),
        edge('sign', 'dental', 'co_occurs'),
        edge('kemi', 'gone', 'knows'),
      ],
      files: [{ id: 'notes', title: 'Notes' }],
      mentionEdges: [{ entityId: 'dental', docId: 'notes' }],
    },
    () => 0,
  );

/**
 * step returns false at rest, which ends the loop. The size is set first, so that there is an area
 * to settle in.
 */
function settled() {
  const graph = shop();
  const layout = new ForceLayout(graph);
  layout.resize(800, 600);
  while (layout.step());
  return { layout, graph, dana: graph.nodes[0]! };
}

// The mention is not counted: with everything shown, the two edges are the relation and the
// co-occurrence. Hiding the organization leaves none, as both end there.
test.each<[Partial<GraphFilters>, string]>([
  [{}, '4 entities · 1 file · 2 edges'],
  [{ showsCooccurrence: false }, '4 entities · 1 file · 1 edge'],
  [{ showsFiles: false }, '4 entities · 2 edges'],
  [{ hiddenTypes: ['organization'] }, '3 / 4 entities · 1 file · 0 edges'],
  // A link to what is not in the graph is no link.
  [{ minDegree: 1 }, '3 / 4 entities · 1 file · 2 edges'],
])('the filters %j leave %s', (changes, line) => {
  const filters = { hiddenTypes: [], minDegree: 0, showsFiles: true, showsCooccurrence: true, ...changes };
  const graph = shop();
  expect(countLine(graph, shownPart(graph, filters), filters.showsFiles)).toBe(line);
});

test('the layout comes to rest with linked nodes near each other, and none on another', () => {
  const { nodes, edges } = settled().graph;
  for (const { source: a, target: b } of edges) expect(Math.hypot(a.x - b.x, a.y - b.y)).toBeLessThan(160);
  for (const [index, a] of nodes.entries())
    for (const b of nodes.slice(index + 1)) expect(Math.hypot(a.x - b.x, a.y - b.y)).toBeGreaterThan(50);
});

test('a held node stays with the pointer inside the margin, and a short press is a click', () => {
  const { layout, dana } = settled();
  layout.hold(dana, { x: 0, y: 0 });
  layout.moveHeld({ x: 5000, y: -5000 });
  expect(layout.step()).toBe(true);
  // In 800 by 600 the margin is 20, so 5000 stops at 780 and -5000 at 20.
  expect(dana).toMatchObject({ x: 780, y: 20 });
  // A release 4 away from the press is no click and gives no node. Below, a distance of 3 still
  // gives the node.
  expect(layout.release({ x: 4, y: 0 })).toBeUndefined();
  expect(layout.step()).toBe(true);

  layout.hold(dana, { x: 0, y: 0 });
  expect(layout.release({ x: 3, y: 0 })).toBe(dana);
});
