import { setConnection } from '#main/db/connection/current.ts';
import { feedItems, getDb, rfpOpportunities, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { decisionStack } from '#main/home/index.ts';
import { addReviewingRoom, factsOf, itemOf } from '#main/rooms/reviews/review.fixture.ts';
import { commitProgramWorkBatch } from '#main/rooms/reviews/commitBatch.ts';
import { completeProgramWorkSession } from '#main/rooms/reviews/completeSession.ts';
import { addWorkflow } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const FEED_ROWS = 20_000;
const OPPORTUNITIES = 5000;
const RUNS = 3000;
const RUNS_IN_WINDOW = 600;
const TODOS = 100;
const REVIEWS = 30;
const MAILS = 100;
const SENDERS = 40;
const HOUR_MS = 3_600_000;

/** The middle of several runs: all of these are asked for again and again. */
function timed(name: string, limit: number, work: () => unknown, before: () => unknown = () => {}): Figure {
  // `before` runs outside the clock, so a write that precedes a call is not counted. Of 15 sorted
  // times, index 7 is the middle one.
  const times = Array.from({ length: 15 }, () => {
    before();
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return { name, value: times.toSorted((a, b) => a - b)[7] ?? 0, unit: 'ms', limit };
}

function fill(workspaceId: string): void {
  const db = getDb();
  // A time `n` hours ago; a negative `n` lies in the future.
  const at = (n: number) => timestamp(Date.now() - n * HOUR_MS);
  db.transaction((tx) => {
    for (let n = 0; n < FEED_ROWS; n++) {
      const texts = { itemKey: `${n}`, topic: 'Market', headline: `News ${n}`, teaser: 'x'.repeat(300) };
      // 20,000 items over 3,000 runs give each run six or seven.
      tx.insert(feedItems)
        .values({ ...texts, id: `item-${n}`, workspaceId, runId: `run-${n % RUNS}`, createdAt: at(n) })
        .run();
    }
    for (let n = 0; n < OPPORTUNITIES; n++) {
      // The deadline is 720 hours after the notice was found: notice 1 is due in almost 30 days,
      // notice 1,001 was due 281 hours ago. Each tenth notice has no deadline.
      const row = {
        title: `Notice ${n}`,
        matchScore: n % 100,
        // A month after it was found.
        responseDeadline: n % 10 ? at(n - 30 * 24) : null,
        payload: { summary: 'x'.repeat(1500) },
      };
      tx.insert(rfpOpportunities)
        .values({ ...row, id: `rfp-${n}`, dedupKey: `${n}`, workspaceId, createdAt: at(n), updatedAt: at(n) })
        .run();
    }
    for (let n = 0; n < RUNS; n++) {
      // The first 600 runs lie six minutes apart and cover the last 60 hours. From there on the
      // runs are an hour apart, so run 600 began 25 days ago.
      const hours = n < RUNS_IN_WINDOW ? n / 10 : n;
      const playbook = { playbookId: `job-${n % 20}`, playbookName: `Job ${n % 20}` };
      // The snapshot and the outputs are large on purpose: a query that reads whole rows instead
      // of the columns it needs shows in the times. One run in 50 has failed, 12 of the recent
      // 600.
      tx.insert(workflowRuns)
        .values({
          ...playbook,
          id: `run-${n}`,
          workspaceId,
          agentId: 'penny',
          status: n % 50 ? 'completed' : 'failed',
          startTime: at(hours),
          approvalPolicy: 'unattended',
          playbookSnapshot: { steps: 'x'.repeat(20_000) },
          outputs: [{ type: 'text', content: 'x'.repeat(5000) }],
        })
        .run();
    }
    for (let n = 0; n < TODOS; n++)
      tx.insert(todos)
        .values({ id: `todo-${n}`, workspaceId, title: `Task ${n}`, createdAt: at(n) })
        .run();
  });
  // These ids match the `job-0` to `job-19` that the runs above refer to.
  for (let n = 0; n < 20; n++) addWorkflow(`job-${n}`, 'orders');
}

/**
 * Goes through 30 whole sessions: begin, commit one batch of 100 mails, complete. In each batch
 * every tenth mail comes from `needing`, which makes 300 of 3,000. The round is part of the item
 * id, so no id repeats between sessions.
 */
function review({ workspaceId, begin, needing }: ReturnType<typeof addReviewingRoom>): void {
  for (let round = 0; round < REVIEWS; round++) {
    const id = begin();
    const mails = Array.from({ length: MAILS }, (_, n) => ({
      ...(n % 10 ? itemOf(`${round}-${n}`) : needing(`${round}-${n}`)),
      sourceActor: `Sender ${n % SENDERS} <mail@firm${n % SENDERS}.example>`,
    }));
    // The facts are looked up by source item id, so each classified mail needs an entry under its
    // own.
    const sourceFacts = new Map(mails.map(({ sourceItemId }) => [sourceItemId, factsOf()]));
    commitProgramWorkBatch(workspaceId, id, { batchKey: '1', classifications: mails, sourceFacts });
    completeProgramWorkSession(workspaceId, id, undefined, { sourceExhausted: true });
  }
}

/** What Home asks for every 15 seconds, and each open gate every 3, in a workspace of some years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const room = addReviewingRoom();
    const { workspaceId } = room;
    fill(workspaceId);
    review(room);
    let writes = 0;
    const write = () => getDb().update(todos).set({ sortOrder: ++writes }).run();
    const home = () => decisionStack(workspaceId);
    return [
      timed('the stack, nothing changed', 25, home),
      timed('the stack after a write', 25, home, write),
      timed('the gates of a room', 3, () => decisionStack(workspaceId, { surface: 'program' }), write),
    ];
  } finally {
    connection.sqlite.close();
  }
}
