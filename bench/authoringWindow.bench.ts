/*
 * Measures what the window does when it catches up with a session of 500 error events. A fake
 * source hands them to followSession in one go, and the timer adds up the delivery and the
 * derivations made on each change. A second figure counts how often the read model was
 * invalidated.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import {
  deriveCurrentStepReview,
  deriveLatestFailures,
} from '#renderer/playbooks/authoring/session/derivations.ts';
import { followSession } from '#renderer/playbooks/authoring/session/followSession.ts';
import type { AuthoringEvent } from '#shared/schemas/authoringEvent.ts';
import type { Figure } from './measuring.ts';

const EVENTS = 500;

/** What the replay of a long authoring session costs the window, without the channel and the drawing. */
export async function run(): Promise<Figure[]> {
  const events = Array.from({ length: EVENTS }, (_, sequence): AuthoringEvent => {
    // The failures go round 50 steps, so step s3 fails with events 3, 53, 103 and so on, ten times
    // in all.
    const payload = { code: 'test_step_failed', message: 'No such label', stepId: `s${sequence % 50}` };
    return { type: 'error', sessionId: 's', eventId: `${sequence}`, sequence, ts: '', payload };
  });
  let [ms, reads] = [0, 0];
  function timed(work: () => unknown): void {
    const start = performance.now();
    work();
    ms += performance.now() - start;
  }
  const stop = followSession({
    readLastSequence: async () => EVENTS - 1,
    subscribe(_since, onData) {
      // The replay happens synchronously inside subscribe. Were onChange called during it, its
      // time would count twice, here and there.
      timed(() => events.forEach(onData));
      return () => {};
    },
    onChange: (stream) =>
      timed(() => [deriveLatestFailures(stream.events), deriveCurrentStepReview(stream.events)]),
    invalidateReadModel: () => reads++,
  });
  // Half a second leaves room for work that is put off with timers, so that late changes and reads
  // are counted too.
  await sleep(500);
  stop();
  return [
    { name: 'authoring window: 500 events replayed', value: ms, unit: 'ms', limit: 50 },
    { name: 'authoring window: reads after that replay', value: reads, unit: 'reads', limit: 1 },
  ];
}
