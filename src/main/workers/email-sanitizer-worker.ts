import { parentPort } from 'node:worker_threads';
import type { SanitizerMessage, SanitizerRequest } from '#shared/email/sanitizedHtml.ts';
import { sanitizeEmailHtml } from './email-sanitizer/sanitizeEmailHtml.ts';

/** Answers its requests in order until it is stopped. The time limits are the caller's. */

const ERROR_MAX_CHARS = 300;

function answer({ id, input }: SanitizerRequest): SanitizerMessage {
  try {
    return { id, ok: true, result: sanitizeEmailHtml(input) };
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    return { id, ok: false, error: message.slice(0, ERROR_MAX_CHARS) };
  }
}

// So that the first mail does not pay for the set-up.
answer({ id: 0, input: { html: '<p></p>' } });
parentPort?.on('message', (request: SanitizerRequest) => parentPort?.postMessage(answer(request)));
parentPort?.postMessage({ ready: true } satisfies SanitizerMessage);
