/*
 * Runs one subscription from the call to its closing reply. Items go from the procedure's stream
 * through `readStream` and the pacer to `replies`. The controller's signal is shared by all of
 * these steps, so a single abort stops the reading and silences whatever would still be sent.
 */
import { createLogger } from '#main/log/index.ts';
import { callProcedure, type Request, type Router } from './callProcedure.ts';
import { createPacer } from './createPacer.ts';
import type { Replies } from './createReplies.ts';
import { readStream } from './readStream.ts';

const log = createLogger('procedure-channel');

/** Answers a subscription until its stream ends or the controller aborts. */
export async function streamReplies(
  router: Router,
  request: Request,
  replies: Replies,
  controller: AbortController,
): Promise<void> {
  const { signal } = controller;
  const pacer = createPacer((item) => {
    if (signal.aborted) return;
    try {
      replies.data(item);
    } catch (err) {
      replies.error(err);
      // Aborting after the error reply stops the reading and also keeps the code below from
      // sending a second closing reply.
      controller.abort();
    }
  });
  try {
    const items = await callProcedure(router, request, signal);
    if (!isAsyncIterable(items)) throw new Error('This request does not give a stream.');
    await readStream(items, pacer.push, signal);
    // Flushed before the closing reply, so that no item the pacer still holds can follow it.
    pacer.flush();
    if (!signal.aborted) replies.stopped();
  } catch (err) {
    // Items that arrived before the failure go out ahead of the error. After an abort nobody is
    // told; an `AbortError` is then the expected end, and anything else is logged.
    pacer.flush();
    if (!signal.aborted) replies.error(err);
    else if (!isAbortError(err)) log.warn({ err, path: request.dottedPath }, 'A stream failed while ending');
  }
}

function isAbortError(err: unknown): boolean {
  return err instanceof Error && err.name === 'AbortError';
}

function isAsyncIterable(value: unknown): value is AsyncIterable<unknown> {
  return typeof value === 'object' && value !== null && Symbol.asyncIterator in value;
}
