import { readFile } from 'node:fs/promises';
import { createLogger } from '#main/log/index.ts';
import { APP_ORIGIN, schemeUrl } from '#shared/frameUrls.ts';
import type { CDPSession, Protocol } from './cdp.ts';

const log = createLogger('window-requests');

export type SchemeHandler = (request: Request) => Promise<Response> | Response;
export type HeadersHook = (url: string, headers: Headers) => Headers;

/** What answers the requests of every window. */
export interface ResponseRules {
  readonly handlers: Map<string, SchemeHandler>;
  changeHeaders: HeadersHook;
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
      const headers = rules.changeHeaders(url, new Headers(event.responseHeaders?.map(pairOf)));
      await session.send('Fetch.continueResponse', {
        requestId,
        responseCode: event.responseStatusCode,
        responseHeaders: [...headers].map(([name, value]) => ({ name, value })),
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
    const response = await answer(
      isIcon ? () => fileResponse(icon) : rules.handlers.get(scheme ?? ''),
      url,
      request,
    );
    const headers = rules.changeHeaders(url, new Headers(response.headers));
    // Frames have origins of their own, from which the page may read as well.
    if (request.headers.Origin === pageOrigin()) headers.set('Access-Control-Allow-Origin', pageOrigin());
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: response.status,
      responseHeaders: [...headers].map(([name, value]) => ({ name, value })),
      body: response.body.toString('base64'),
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

const fileResponse = async (path: string) => new Response(new Uint8Array(await readFile(path)));

const pairOf = ({ name, value }: Protocol.Fetch.HeaderEntry): [string, string] => [name, value];

/** The scheme under which a handler stands; null for what the network answers. */
function ownScheme(url: string): string | null {
  const { protocol, hostname } = new URL(url);
  if (protocol === 'https:' && hostname.endsWith('.tavrin.invalid')) {
    return url.startsWith(`${APP_ORIGIN}/`) ? 'app' : hostname;
  }
  return protocol.startsWith('tavrin-') ? protocol.slice(0, -1) : null;
}

interface Answer {
  status: number;
  headers: Headers;
  body: Buffer;
}

async function answer(
  handler: SchemeHandler | undefined,
  url: string,
  request: Protocol.Network.Request,
): Promise<Answer> {
  if (!handler) return plainAnswer(404, 'Not Found');
  try {
    const { method, headers } = request;
    const parts = request.postDataEntries?.map(({ bytes }) => Buffer.from(bytes ?? '', 'base64'));
    const response = await handler(
      new Request(url, { method, headers, ...(parts && { body: Buffer.concat(parts) }) }),
    );
    const body = Buffer.from(await response.arrayBuffer());
    if (body.byteLength <= maxBodyBytes) return { status: response.status, headers: response.headers, body };
    log.warn({ bytes: body.byteLength }, 'A file is too large to be shown in the window');
    return plainAnswer(413, 'Payload Too Large');
  } catch (err) {
    log.error({ err, scheme: new URL(url).protocol }, 'A request of the window failed');
    return plainAnswer(500, 'Internal Server Error');
  }
}

function plainAnswer(status: number, text: string): Answer {
  return { status, headers: new Headers({ 'Content-Type': 'text/plain' }), body: Buffer.from(text) };
}
