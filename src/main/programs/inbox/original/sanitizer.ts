/** The main thread's end of the worker that sanitizes mail. After any trouble the next mail gets a fresh worker. */
import { Worker } from 'node:worker_threads';
import {
  EmailHtmlRefused,
  type EmailHtmlInput,
  type SanitizedEmailHtml,
  type SanitizerMessage,
  type SanitizerRequest,
} from '#shared/email/sanitizedHtml.ts';

/**
 * Runs from the moment a mail is posted, so it includes the time spent behind earlier mails in the
 * same worker.
 */
const EMAIL_SANITIZE_TIMEOUT_MS = 10_000;
const EMAIL_SANITIZE_START_TIMEOUT_MS = 30_000;
/** A mail that needs more ends the worker instead of the application. */
const WORKER_HEAP_MB = 1024;

interface Pending extends PromiseWithResolvers<SanitizedEmailHtml> {
  input: EmailHtmlInput;
  /**
   * Unset until the mail is posted to the worker, which is how `#receive` tells those still to be
   * sent.
   */
  timer?: NodeJS.Timeout;
}

export class EmailSanitizer {
  readonly #workerPath: URL;
  readonly #timeoutMs: number;
  readonly #startTimeoutMs: number;
  readonly #pending = new Map<number, Pending>();
  #worker: Worker | undefined;
  #ready = false;
  #startTimer: NodeJS.Timeout | undefined;
  #lastId = 0;

  constructor(
    workerPath: URL,
    { timeoutMs = EMAIL_SANITIZE_TIMEOUT_MS, startTimeoutMs = EMAIL_SANITIZE_START_TIMEOUT_MS } = {},
  ) {
    this.#workerPath = workerPath;
    this.#timeoutMs = timeoutMs;
    this.#startTimeoutMs = startTimeoutMs;
  }

  async sanitize(input: EmailHtmlInput): Promise<SanitizedEmailHtml> {
    // The first mail starts the worker, and so does the first one after a stop.
    this.#worker ??= this.#start();
    const id = ++this.#lastId;
    const request = { ...Promise.withResolvers<SanitizedEmailHtml>(), input };
    this.#pending.set(id, request);
    // Before the worker is ready the mail only waits in the map, and the ready message sends it.
    if (this.#ready) this.#send(id, request);
    return request.promise;
  }

  /**
   * Fails every pending mail, not just the one that caused the trouble, since they all share the
   * worker. The fields are reset before `terminate`, so the exit that follows finds another worker
   * or none in place and changes nothing.
   */
  stop(error: Error = new EmailHtmlRefused('The email reader stopped.')): void {
    const worker = this.#worker;
    this.#worker = undefined;
    this.#ready = false;
    clearTimeout(this.#startTimer);
    for (const { timer, reject } of this.#pending.values()) {
      clearTimeout(timer);
      reject(error);
    }
    this.#pending.clear();
    void worker?.terminate();
  }

  #start(): Worker {
    const worker = new Worker(this.#workerPath, {
      resourceLimits: { maxOldGenerationSizeMb: WORKER_HEAP_MB },
    });
    const lost = () => {
      // Events of a worker already replaced arrive late and must not stop its successor.
      if (this.#worker === worker) this.stop();
    };
    worker.on('error', lost).on('exit', lost);
    worker.on('message', (message: SanitizerMessage) => {
      if (this.#worker === worker) this.#receive(message);
    });
    // After the listeners, since listening for messages holds the process again.
    worker.unref();
    // Does not keep the process alive either. It is cleared by the ready message or by a stop.
    this.#startTimer = this.#stopAfter(
      this.#startTimeoutMs,
      'The email reader did not start in time.',
    ).unref();
    return worker;
  }

  #send(id: number, request: Pending): void {
    this.#worker?.postMessage({ id, input: request.input } satisfies SanitizerRequest);
    request.timer = this.#stopAfter(this.#timeoutMs, 'This email took too long to read safely.');
  }

  #stopAfter(ms: number, reason: string): NodeJS.Timeout {
    return setTimeout(() => this.stop(new EmailHtmlRefused(reason)), ms);
  }

  #receive(message: SanitizerMessage): void {
    if ('ready' in message) {
      this.#ready = true;
      clearTimeout(this.#startTimer);
      for (const [id, request] of this.#pending) if (!request.timer) this.#send(id, request);
      return;
    }
    const request = this.#pending.get(message.id);
    // The id is unknown once its mail was settled, and the answer is dropped.
    if (!request) return;
    this.#pending.delete(message.id);
    clearTimeout(request.timer);
    if (message.ok) request.resolve(message.result);
    else request.reject(new EmailHtmlRefused(message.error || 'This email could not be read safely.'));
  }
}

/**
 * One client serves the whole process and is made on first use. It outlives its workers, replacing
 * them as needed.
 */
let sanitizer: EmailSanitizer | undefined;

export function sanitizeEmailHtmlInWorker(input: EmailHtmlInput): Promise<SanitizedEmailHtml> {
  sanitizer ??= new EmailSanitizer(new URL('../../../workers/email-sanitizer-worker.ts', import.meta.url));
  return sanitizer.sanitize(input);
}
