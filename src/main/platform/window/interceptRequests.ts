import { readFile } from 'node:fs/promises';
import type { WindowResponse } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { APP_ORIGIN, schemeUrl } from '#shared/frameUrls.ts';
import type { CDPSession, Protocol } from './cdp.ts';

const log = createLogger('window-requests');

type SchemeHandler = (url: string) => Promise<WindowResponse> | WindowResponse;

/** What answers the requests of every window. */
export interface ResponseRules {
  readonly handlers: Map<string, SchemeHandler>;
  headersFor: (url: string) => Record<string, string>;
}

export interface InterceptionOptions {
  mainFrameId: string;
  /** File with the window's icon: the browser takes a page's icon for it. */
  icon: string | undefined;
  pageOrigin: () => string;
  /** Asked before the main frame leaves its document; a refusal leaves the page as it is. */
  acceptNavigation: (url: string) => Promise<boolean>;
}

type Paused = Protocol.Fetch.RequestPausedEvent;

/** The browser ends when it gets more than this in one message. */
export const MOST_MESSAGE_BYTES = 100_000_000;
/** In base64 it grows by a third. */
const maxBodyBytes = 70_000_000;

/** Sees every request of a page before the network does, and answers those for Tavrin itself. */
export async function interceptRequests(
  session: CDPSession,
  rules: ResponseRules,
  { mainFrameId, icon, pageOrigin, acceptNavigation }: InterceptionOptions,
): Promise<void> {
  async function decide(event: Paused) {
    const { requestId, request, resourceType } = event;
    const url = schemeUrl(request.url);
    if (event.responseStatusCode !== undefined) {
      await session.send('Fetch.continueResponse', {
        requestId,
        responseCode: event.responseStatusCode,
        responseHeaders: withHeaders(event.responseHeaders ?? [], rules.headersFor(url)),
      });
      return;
    }
    if (event.responseErrorReason) {
      await session.send('Fetch.continueRequest', { requestId });
      return;
    }
    if (resourceType === 'Document' && event.frameId === mainFrameId && !(await acceptNavigation(url))) {
      // Any other reason would put an error page in place of the document.
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const scheme = ownScheme(url);
    const isIcon = icon !== undefined && url === `${pageOrigin()}/favicon.ico`;
    if (!scheme && !isIcon) {
      await session.send('Fetch.continueRequest', { requestId });
      return;
    }
    const handler = isIcon ? async () => ({ body: await readFile(icon) }) : rules.handlers.get(scheme ?? '');
    const { status = 200, headers = {}, body } = await answer(handler, url);
    // Frames have origins of their own, from which the page may read as well.
    const readers = request.headers.Origin === pageOrigin() && {
      'Access-Control-Allow-Origin': pageOrigin(),
    };
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: withHeaders(entriesOf(headers), { ...rules.headersFor(url), ...readers }),
      body: Buffer.from(body).toString('base64'),
    });
  }

  session.on('Fetch.requestPaused', (event) => {
    decide(event).catch((err: unknown) => {
      // The page may have given the request up meanwhile. If not, it must not wait for ever.
      log.debug({ err }, 'A request was not answered');
      session
        .send('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' })
        .catch(() => {});
    });
  });
  await session.send('Fetch.enable', {
    patterns: [{ requestStage: 'Request' }, { requestStage: 'Response' }],
  });
}

const entriesOf = (headers: Record<string, string>): Protocol.Fetch.HeaderEntry[] =>
  Object.entries(headers).map(([name, value]) => ({ name, value }));

/** Others take the place of those with the same name. */
function withHeaders(
  headers: readonly Protocol.Fetch.HeaderEntry[],
  others: Record<string, string>,
): Protocol.Fetch.HeaderEntry[] {
  const replaced = new Set(Object.keys(others).map((name) => name.toLowerCase()));
  return [...headers.filter(({ name }) => !replaced.has(name.toLowerCase())), ...entriesOf(others)];
}

/** The scheme under which a handler stands; null for what the network answers. */
function ownScheme(url: string): string | null {
  const { protocol, hostname } = new URL(url);
  if (protocol === 'https:' && hostname.endsWith('.tavrin.invalid')) {
    return url.startsWith(`${APP_ORIGIN}/`) ? 'app' : hostname;
  }
  return protocol.startsWith('tavrin-') ? protocol.slice(0, -1) : null;
}

async function answer(handler: SchemeHandler | undefined, url: string): Promise<WindowResponse> {
  if (!handler) return plainAnswer(404, 'Not Found');
  try {
    const response = await handler(url);
    const bytes = Buffer.byteLength(response.body);
    if (bytes <= maxBodyBytes) return response;
    log.warn({ bytes }, 'A file is too large to be shown in the window');
    return plainAnswer(413, 'Payload Too Large');
  } catch (err) {
    log.error({ err, scheme: new URL(url).protocol }, 'A request of the window failed');
    return plainAnswer(500, 'Internal Server Error');
  }
}

const plainAnswer = (status: number, body: string): WindowResponse => ({
  status,
  headers: { 'Content-Type': 'text/plain' },
  body,
});
