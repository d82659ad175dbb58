/*
 * Measures a room with 30 reviews of 1,000 items each: committing, refreshing, listing and
 * recovering. Each review is begun, filled in ten batches of 100 and completed before the next one
 * begins. The id of the last review stays behind for the refresh. The figures are taken in the
 * order of the list, where the cold listing comes last because it closes and reopens the database
 * for each try.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { listProgramWorkSessions, listRoomSenderCards } from '#main/rooms/reviews/index.ts';
import { commitProgramWorkBatch } from '#main/rooms/reviews/commitBatch.ts';
import { completeProgramWorkSession } from '#main/rooms/reviews/completeSession.ts';
import { recoverInterruptedFastActions } from '#main/rooms/reviews/fastActions.ts';
import { refreshProgramWorkSession } from '#main/rooms/reviews/refresh.ts';
import { addReviewingRoom, factsOf, itemOf } from '#main/rooms/reviews/review.fixture.ts';
import type { Figure } from './measuring.ts';

const REVIEWS = 30;
const BATCHES = 10;
const BATCH = 100;
/** Every review sees the same open work again: one item in ten. */
const NEEDING = 10;

function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/**
 * The smallest of five times leaves out tries that something else slowed down. The before step
 * runs ahead of every try and is not timed.
 */
const best = (work: () => unknown, before: () => unknown = () => {}) =>
  Math.min(...Array.from({ length: 5 }, () => (before(), timed(work))));

/** How long a room with 30 reviews of 1,000 e-mails holds the main loop. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const open = () => openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
  try {
    open();
    const room = addReviewingRoom();
    const { workspaceId, programId } = room;
    // Created once, outside the loop, so that all 30 reviews contain the same 100 open items.
    const work = Array.from({ length: (BATCHES * BATCH) / NEEDING }, (_, n) => room.needing(`work-${n}`));
    const lastCommits: number[] = [];
    let id = '';
    for (let review = 0; review < REVIEWS; review += 1) {
      id = room.begin();
      for (let batch = 0; batch < BATCHES; batch += 1) {
        const classifications = Array.from({ length: BATCH }, (_, place) => {
          const n = batch * BATCH + place;
          return (
            work[n / NEEDING] ??
            itemOf(`${review}-${n}`, {
              sourceActor: `Sender ${n % 200} <news@sender${n % 200}.example>`,
              sourceOccurredAt: new Date(n * 60_000).toISOString(),
              gist: 'Prices of rye and spelt rise in April; the catalogue for spring is out.',
            })
          );
        });
        const sourceFacts = new Map(
          classifications.map(({ sourceItemId }) => [sourceItemId, factsOf({ listUnsubscribe: true })]),
        );
        const ms = timed(() =>
          commitProgramWorkBatch(workspaceId, id, { batchKey: `${batch}`, classifications, sourceFacts }),
        );
        // The tenth batch meets a review that already holds 900 items. One such time is kept for
        // each review, and the best of the 30 is reported.
        if (batch === BATCHES - 1) lastCommits.push(ms);
      }
      completeProgramWorkSession(workspaceId, id, undefined, { sourceExhausted: true });
    }

    const list = () => listProgramWorkSessions(workspaceId, programId);
    const cards = () => listRoomSenderCards(workspaceId, programId);
    const refresh = () => refreshProgramWorkSession(workspaceId, id);
    const figure = (name: string, limit: number, value: number) => ({ name, value, unit: 'ms', limit });
    return [
      figure('a batch of 100 into 1,000', 150, Math.min(...lastCommits)),
      figure('a refresh after a card changed', 150, best(refresh)),
      figure('listing the reviews, warm', 20, best(list)),
      figure('sender cards, nothing changed', 10, best(cards)),
      figure('sender cards after a write', 100, best(cards, refresh)),
      figure('recovery at start-up', 200, best(recoverInterruptedFastActions)),
      figure(
        'listing the reviews, cold',
        300,
        best(list, () => (closeDb(), open())),
      ),
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
