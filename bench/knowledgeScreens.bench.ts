/*
 * Measures the knowledge graph as drawn in a real browser page, and the sorting of claims that the
 * facts screen relies on. `run` builds the renderer, starts the test app, signs in and fills the
 * database before it opens the page. The claims functions are timed in this process, while the
 * frames are timed inside the page. Two figures describe the graph: the computing time per frame,
 * and the interval from one frame to the next.
 */
import { build } from 'vite';
import { getDb, knowledgeClaims, knowledgeEdges, knowledgeEntities, timestamp } from '#main/db/index.ts';
import { createKnowledgeDoc } from '#main/knowledge/index.ts';
import { matchingClaims } from '#renderer/knowledge/facts/matchingClaims.ts';
import { claimsBySubject } from '#renderer/knowledge/graph/entities.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { testApp } from '#tests/support/testApp.ts';
import type { Figure } from './measuring.ts';

const ENTITIES = 200;
const RELATIONS = 500;
const DOCS = 300;
const MENTIONS_PER_DOC = 7;
const CLAIMS = 20_000;
const FRAMES = 90;

/**
 * Indexes wrap around at 200. The closing "x" keeps one name from being the start of another, as
 * Customer1 would be of Customer12.
 */
const nameOf = (index: number) => `Customer${index % ENTITIES}x`;

function fillGraph(): void {
  const now = timestamp();
  const row = { workspaceId, createdAt: now, updatedAt: now, lastSeenAt: now, lastReinforcedAt: now };
  const db = getDb();
  db.transaction(() => {
    for (let n = 0; n < ENTITIES; n++) {
      const entity = { id: nameOf(n), canonicalName: nameOf(n), mentionCount: 2 };
      db.insert(knowledgeEntities)
        .values({ ...row, ...entity, type: 'organization' })
        .run();
    }
    for (let n = 0; n < RELATIONS; n++) {
      // Rows n and n + 200 share their start, and n × 7 alone would also give them the same end.
      // The shift by `n >> 6` separates them: rows 0, 200 and 400 lead from entity 0 to 1, 4 and
      // 7.
      const ends = { fromEntityId: nameOf(n), toEntityId: nameOf(n * 7 + 1 + (n >> 6)) };
      db.insert(knowledgeEdges)
        .values({ ...row, ...ends, id: `e${n}`, relation: `knows_${n}` })
        .run();
    }
    for (let n = 0; n < CLAIMS; n++) {
      // Each entity gets 100 claims. 37 and 100 have no common factor, so any hundred claims in a
      // row cover 0.00 to 0.99 once; claim 3 gets 0.11.
      const claim = { id: `c${n}`, subjectEntityId: nameOf(n), confidence: ((n * 37) % 100) / 100 };
      db.insert(knowledgeClaims)
        .values({ ...row, ...claim, predicate: 'ordered', statement: `Ordered sign ${n}` })
        .run();
    }
  });
}

export async function run(): Promise<Figure[]> {
  await build({ configFile: 'vite.config.ts', logLevel: 'error' });
  const app = await testApp();
  try {
    await app.signIn();
    // The entities go in before the documents that mention them by name.
    fillGraph();
    for (let n = 0; n < DOCS; n++) {
      // The squares spread seven different names: document 0 mentions 0, 1, 4, 9, 16, 25 and 36.
      // Over 300 documents this makes 2,100 mentions beside the 500 relations.
      const names = Array.from({ length: MENTIONS_PER_DOC }, (_, k) => nameOf(n + k * k * (1 + (n % 3))));
      await createKnowledgeDoc({ workspaceId, title: `Note ${n}`, content: names.join(' met ') });
    }

    const claims = getDb().select().from(knowledgeClaims).all();
    // The clock starts after the query, so reading the claims from the database is not included.
    const start = performance.now();
    claimsBySubject(claims);
    matchingClaims(claims, 'all', 'sign');
    const listing = performance.now() - start;

    await app.page.setViewport({ width: 1280, height: 800 });
    await app.page.goto(new URL('/knowledge?view=graph', app.page.url()).href);
    // Frames only count once the graph has drawn its first node.
    await app.page.waitForSelector('[aria-label="Knowledge graph"] rect', { timeout: 60_000 });
    // The thread's own clock leaves out the time in which other programs had the processor.
    const session = await app.page.createCDPSession();
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    // The function runs in the browser and cannot see this file's constants, so the number of
    // frames is passed in.
    const frame = await app.page.evaluate(async (count) => {
      const times: number[] = [];
      for (let last = performance.now(); times.length < count; last = performance.now()) {
        await new Promise(requestAnimationFrame);
        times.push(performance.now() - last);
      }
      return times.sort((a, b) => a - b)[count >> 1]!;
    }, FRAMES);
    const { metrics } = await session.send('Performance.getMetrics');
    // `TaskDuration` is a running total in seconds: 0.9 s over 90 frames would be 10 ms each. If
    // the metric is absent, the result is NaN rather than a flattering 0.
    const work = (1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN)) / FRAMES;
    return [
      { name: 'graph: work of the page in a frame', value: work, unit: 'ms', limit: 16 },
      // A screen of 60 Hz shows a frame every 16.7 ms, however quickly it is ready.
      { name: 'graph: frame to frame, 500 nodes and 2,500 links', value: frame, unit: 'ms', limit: 17 },
      { name: 'claims: count, search and sort 20,000', value: listing, unit: 'ms', limit: 100 },
    ];
  } finally {
    await app.stop();
  }
}
