/*
 * Checks how work is held for a cause and let go once that cause has ended. A check registered
 * with knowHoldCause says whether a cause is over; releaseEndedHolds asks it and announces each
 * release on the shared eventBus. Holds are told apart by kind and workId, and holding the same
 * work again updates its hold.
 */
import { expect, it, onTestFinished } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { eventBus } from './events/EventBus.ts';
import type { DomainEvent } from './events/domainEvents.ts';
import { holdOf, holdWork, knowHoldCause, listHeldWork, releaseEndedHolds, releaseWork } from './heldWork.ts';

useTestDatabase();

const WORKSPACE = 'workspace';
const nightly = { kind: 'hook', workId: 'nightly' } as const;
const checks = { kind: 'room_checks', workId: 'inbox' } as const;
const job = { kind: 'room_job', workId: 'prices' } as const;

it('releases exactly the work whose cause has gone, and tells of it once', () => {
  const released: DomainEvent[] = [];
  const listen = (event: DomainEvent) => void released.push(event);
  eventBus.on('work.released', listen);
  const signedIn = new Set<string>();
  const forget = [
    knowHoldCause('connection', ({ causeId }) => signedIn.has(causeId)),
    knowHoldCause('budget', () => {
      // A check that throws must count as "not over yet": the job "prices" stays held, and the
      // other holds are still examined.
      throw new Error('The store is busy.');
    }),
  ];
  // The bus and the registered checks outlive the test, so they are cleared even when an
  // expectation fails.
  onTestFinished(() => {
    eventBus.off('work.released', listen);
    forget.forEach((each) => each());
  });

  holdWork(WORKSPACE, nightly, { cause: 'connection', causeId: 'books', reason: 'Sign in to QuickBooks.' });
  holdWork(WORKSPACE, checks, { cause: 'connection', causeId: 'mail', reason: 'Sign in to Gmail.' });
  holdWork(WORKSPACE, job, { cause: 'budget', reason: 'The budget is used up.' });
  // No check is registered here for "failures", so nothing in this test ends that hold.
  holdWork(WORKSPACE, { kind: 'hook', workId: 'other' }, { cause: 'failures', reason: 'It failed.' });
  releaseEndedHolds();
  expect(released).toEqual([]);

  signedIn.add('mail');
  releaseEndedHolds();
  // The second pass finds the hold on "inbox" gone; a repeated announcement would add a second
  // event to the list.
  releaseEndedHolds();
  expect(released).toMatchObject([{ kind: 'room_checks', workId: 'inbox', workspaceId: WORKSPACE }]);
  expect(listHeldWork(WORKSPACE).map(({ workId }) => workId)).toEqual(['nightly', 'prices', 'other']);
});

it('keeps the time of the first hold for one cause, and counts anew for another', async () => {
  const mail = { cause: 'connection', causeId: 'mail' } as const;
  holdWork(WORKSPACE, checks, { ...mail, reason: 'Signed out.' });
  const since = holdOf(checks)?.since;
  // Lets the clock move on, so that a hold which wrongly took a new time would differ from the
  // first.
  await new Promise((done) => setTimeout(done, 5));
  holdWork(WORKSPACE, checks, { ...mail, reason: 'Still signed out.' });
  // Same cause and causeId: the reason is replaced, the time stays.
  expect(holdOf(checks)).toMatchObject({ reason: 'Still signed out.', since });
  // The clock was ahead, and was set right: else nothing that is due before then would be made up for.
  holdWork(WORKSPACE, checks, { ...mail, reason: 'Still signed out.', since: '2020-01-01T00:00:00.000Z' });
  expect(holdOf(checks)).toMatchObject({ since: '2020-01-01T00:00:00.000Z' });
  // A new cause starts its own time, neither the first one nor the one from 2020.
  holdWork(WORKSPACE, checks, { cause: 'budget', reason: 'The budget is used up.' });
  expect(holdOf(checks)?.since).not.toBe(since);
  releaseWork(checks);
  expect(holdOf(checks)).toBeUndefined();
});
