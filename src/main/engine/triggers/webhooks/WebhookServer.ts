import { isUtf8 } from 'node:buffer';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createLogger } from '#main/log/index.ts';
import { hookExecutor, type HookExecutor, type TriggerOutcome } from '../hooks/HookExecutor.ts';
import { readHook } from '../hooks/hookRows.ts';
import type { WebhookReceived } from '../hooks/inputsOfEvent.ts';
import { isSignedBy, readWebhookSecret } from './webhookSecret.ts';

const log = createLogger('webhook-server');

/** Callers are set up with it, so it is the same at every start unless another program has it. */
const USUAL_PORT = 47_624;
const HOST = '127.0.0.1';
const PATH = '/webhooks/';
const REQUEST_TIMEOUT_MS = 30_000;
const RATE_LIMIT_WINDOW_MS = 60_000;
const RATE_LIMIT_MAX = 10;
const MAX_BODY_BYTES = 1_048_576;
export const SIGNATURE_HEADER = 'X-Tavrin-Signature';

interface Answer {
  status: number;
  body: { accepted: true } | { error: string };
}

const refuse = (status: number, error: string): Answer => ({ status, body: { error } });

/** A caller takes 202 for "it is being done", so every call that starts nothing is told to come again. */
const ANSWERS: Record<TriggerOutcome | 'failed', Answer> = {
  started: { status: 202, body: { accepted: true } },
  repeat: refuse(429, 'A call with the same body came a moment ago, so this one started nothing'),
  too_many: refuse(429, 'This webhook has started all it may for now, try again in a minute'),
  nothing_to_do: refuse(429, 'The work of this webhook is done or under way, so this call started nothing'),
  failed: refuse(429, 'The work of this webhook could not be started. Check it in Tavrin, then try again'),
};

/** Where programs on this computer start the owner's work: each with a signed call that names one hook. */
export class WebhookServer {
  readonly #usualPort: number;
  readonly #executor: HookExecutor;
  readonly #limit = new CallLimit();
  #server: Server | undefined;
  #notice: string | null = null;

  constructor(usualPort = USUAL_PORT, executor = hookExecutor) {
    this.#executor = executor;
    this.#usualPort = usualPort;
  }

  async start(): Promise<() => Promise<void>> {
    const server = createServer({ requestTimeout: REQUEST_TIMEOUT_MS }, (request, response) => {
      void this.#answer(request).then(({ status, body }) => {
        response.writeHead(status, { 'Content-Type': 'application/json' });
        response.end(JSON.stringify(body));
      });
    });
    try {
      await listen(server, this.#usualPort);
      this.#notice = null;
    } catch (err) {
      await listen(server, 0);
      this.#notice = `Another program uses port ${this.#usualPort}, so webhooks have the port ${portOf(server)} until Tavrin starts again.`;
      log.warn({ err }, this.#notice);
    }
    // A call that can't be accepted must not end the application.
    server.on('error', (err) => log.warn({ err }, 'A webhook call was lost'));
    this.#server = server;
    log.info({ port: portOf(server) }, 'Webhook endpoint listening');
    return () => this.#stop(server);
  }

  /** Where a hook is called, with a sentence for the owner when that has changed. Null while nothing listens. */
  addressOf(hookId: string): { url: string; notice: string | null } | null {
    if (!this.#server) return null;
    const url = `http://${HOST}:${portOf(this.#server)}${PATH}${encodeURIComponent(hookId)}`;
    return { url, notice: this.#notice };
  }

  async #stop(server: Server): Promise<void> {
    this.#server = undefined;
    const closed = once(server, 'close');
    server.close();
    server.closeAllConnections();
    await closed;
  }

  async #answer(request: IncomingMessage): Promise<Answer> {
    try {
      return await this.#accept(request);
    } catch (err) {
      log.warn({ err }, 'A webhook call could not be answered');
      return refuse(500, 'Tavrin could not take this call');
    }
  }

  async #accept(request: IncomingMessage): Promise<Answer> {
    const path = request.url?.split('?')[0] ?? '';
    const hookId = path.startsWith(PATH) ? decodeId(path.slice(PATH.length)) : '';
    const hook = hookId ? readHook(hookId) : undefined;
    if (!hook?.active || hook.type !== 'webhook' || !hook.webhookSecret) {
      request.resume();
      return refuse(404, 'No active webhook has this address');
    }
    if (request.method !== 'POST') {
      request.resume();
      return refuse(405, 'Call a webhook with POST');
    }
    const body = await readCallBody(request);
    if (!body) return refuse(413, `The body is longer than ${MAX_BODY_BYTES} bytes`);
    const signature = String(request.headers[SIGNATURE_HEADER.toLowerCase()] ?? '').replace(/^sha256=/, '');
    if (!isSignedBy(readWebhookSecret(hook.webhookSecret), body, signature)) {
      return refuse(401, `${SIGNATURE_HEADER} must be the HMAC-SHA256 of the body in hexadecimal`);
    }
    // The body may have taken a while.
    if (!readHook(hook.id)?.active) return refuse(404, 'No active webhook has this address');
    if (!this.#limit.take(hook.id)) return refuse(429, 'Too many calls, try again in a minute');
    const event: WebhookReceived = {
      type: 'webhook.received',
      hookId: hook.id,
      // Read as UTF-8, other bytes would all become one sign, and different calls the same.
      body: body.toString(isUtf8(body) ? 'utf8' : 'latin1'),
    };
    try {
      return ANSWERS[await this.#executor.takeCall(hook, event)];
    } catch (err) {
      log.error({ err, hookId: hook.id }, 'HookExecutor.triggerHook (webhook) failed');
      return ANSWERS.failed;
    }
  }
}

/** Null for a body that is too long: its rest is read and dropped, so that the caller still gets an answer. */
function readCallBody(request: IncomingMessage): Promise<Buffer | null> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer | null>();
  const chunks: Buffer[] = [];
  let size = 0;
  request.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size <= MAX_BODY_BYTES) {
      chunks.push(chunk);
      return;
    }
    chunks.length = 0;
    resolve(null);
  });
  request.on('end', () => resolve(Buffer.concat(chunks)));
  request.on('error', reject);
  return promise;
}

/** How often a hook may be called. Calls that were refused do not count, or strangers could shut out its caller. */
class CallLimit {
  readonly #calls = new Map<string, number[]>();

  /** False when the hook has had its share of the last minute. */
  take(hookId: string): boolean {
    const now = performance.now();
    const recent = (this.#calls.get(hookId) ?? []).filter((at) => now - at < RATE_LIMIT_WINDOW_MS);
    const isAllowed = recent.length < RATE_LIMIT_MAX;
    this.#calls.set(hookId, isAllowed ? [...recent, now] : recent);
    return isAllowed;
  }
}

export const webhookServer = new WebhookServer();

async function listen(server: Server, port: number): Promise<void> {
  server.listen(port, HOST);
  await once(server, 'listening');
}

const portOf = (server: Server): number => (server.address() as AddressInfo).port;

function decodeId(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}
