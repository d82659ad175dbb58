/*
 * Runs the sanitizer client against small worker programs, where the HTML of a mail orders a
 * refusal, an endless loop or an exit. `clientOf` returns a function that sends several mails at
 * once and collects documents or error messages in their order. Only the main thread's timeouts
 * are faked, so tests fire them at will while the worker runs for real.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { EmailSanitizer } from './sanitizer.ts';

/** Does what each mail says. */
const OBEDIENT = `
  import { parentPort } from 'node:worker_threads';
  parentPort.on('message', ({ id, input: { html } }) => {
    if (html === 'exit') process.exit(1);
    while (html === 'hang');
    parentPort.postMessage(html === 'refuse' ? { id, ok: false, error: 'No.' } : { id, ok: true, result: { document: html } });
  });
  parentPort.postMessage({ ready: true });`;

function clientOf(program: string) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const client = new EmailSanitizer(new URL(`data:text/javascript,${encodeURIComponent(program)}`));
  onTestFinished(() => {
    client.stop();
    vi.useRealTimers();
  });
  const outcome = (html: string) =>
    client.sanitize({ html }).then(
      ({ document }) => document,
      ({ message }: Error) => message,
    );
  return (...mails: string[]) => Promise.all(mails.map(outcome));
}

it('fails a refused mail alone and a lost worker’s mails together, and goes on with a new one', async () => {
  const read = clientOf(OBEDIENT);
  expect(await read('a', 'refuse', 'b')).toEqual(['a', 'No.', 'b']);

  // The loop keeps the worker from ever reaching the second mail. The first timeout to fire stops
  // the worker and fails both with the same message.
  const stuck = read('hang', 'behind');
  vi.runOnlyPendingTimers();
  // Asked at once: the old worker's exit is still to come, and must not stop the new one.
  expect(await read('c')).toEqual(['c']);
  expect(await stuck).toEqual(Array(2).fill('This email took too long to read safely.'));

  expect(await read('exit', 'behind')).toEqual(Array(2).fill('The email reader stopped.'));
  expect(await read('d')).toEqual(['d']);
});

it('gives up on a worker that never gets ready', async () => {
  const waiting = clientOf('setInterval(() => {}, 1000)')('a');
  // Nothing was sent yet, so the start timeout is what fires.
  vi.runOnlyPendingTimers();
  expect(await waiting).toEqual(['The email reader did not start in time.']);
});
