/*
 * Measures how long it takes to collect the ids that past reviews have covered, with 100 reviews
 * of 1,000 items stored. The counter of reviews is shared: adding a review raises it, and the
 * timed read uses it to check that the newest review is included. The three figures must be taken
 * in their order, because the first is meant to meet a fresh start and the last changes the data.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { itemOf } from '#main/rooms/reviews/review.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { PROGRAM_WORK_SESSION, reviewedIds } from '#main/rooms/reviews/sessionRows.ts';
import type { Figure } from './measuring.ts';

const REVIEWS = 100;
const ITEMS = 1000;

/** How long a probe holds the main loop to learn what 100 reviews of 1,000 e-mails have seen. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const { workspaceId, programId } = addRoom();
    let reviews = 0;
    const addReview = () => {
      // A new key for each review keeps them apart. It also prefixes the item ids, so the third
      // review holds 'review-3-0' to 'review-3-999'.
      const dedupKey = `review-${(reviews += 1)}`;
      const classifications = Array.from({ length: ITEMS }, (_, n) => itemOf(`${dedupKey}-${n}`));
      const payload = { programId, classifications };
      upsertRecordFeedItem({
        workspaceId,
        recordType: PROGRAM_WORK_SESSION,
        title: 'Review',
        dedupKey,
        payload,
        runId: null,
      });
    };
    const timed = () => {
      const start = performance.now();
      const reviewed = reviewedIds(workspaceId, programId);
      // Guards against a fast but wrong answer: the newest review must be found, and an id that
      // was never added must not be.
      if (!reviewed.has(`review-${reviews}-0`) || reviewed.has('new'))
        throw new Error('The reviewed ids are wrong');
      return performance.now() - start;
    };
    // The preparation runs before the clock of each round starts. With addReview, the five rounds
    // read 101 to 105 reviews, and the quickest counts.
    const best = (before = () => {}) => Math.min(...Array.from({ length: 5 }, () => (before(), timed())));
    for (let added = 0; added < REVIEWS; added += 1) addReview();
    return [
      { name: 'reviewed ids, the first time after a start', value: timed(), unit: 'ms', limit: 1000 },
      { name: 'reviewed ids, nothing changed', value: best(), unit: 'ms', limit: 30 },
      { name: 'reviewed ids after a new review', value: best(addReview), unit: 'ms', limit: 30 },
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
