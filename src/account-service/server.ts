import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { answerApi } from './api.ts';
import { refuse } from './apiAnswer.ts';
import { showApproval, submitApproval } from './approval.ts';
import { documentPage } from './pages/documents.ts';
import { renderPage, type Page } from './pages/layout.ts';
import { sameSecret } from './secrets.ts';
import type { AccountStore, Login } from './store.ts';

// An import would wait until Node has loaded all that the module exports, its whole client for the web among it.
const { createServer } = process.getBuiltinModule('node:http');

export interface AccountServerOptions {
  store: AccountStore;
  /** The first part of every path that the application calls. */
  secret: string;
  /** The same for the pages on terms and privacy, whose addresses the browser gets to see. */
  documentsSecret: string;
  report: (problem: unknown) => void;
  now?: () => number;
}

const bodyLimit = 64 * 1024;

class RequestError extends Error {
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

async function readBody(request: IncomingMessage, type: string): Promise<string> {
  if (request.headers['content-type']?.split(';')[0]?.trim() !== type) {
    throw new RequestError(415, `The request is not ${type}.`);
  }
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > bodyLimit) throw new RequestError(413, 'The request is too long.');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

async function readJson(request: IncomingMessage): Promise<Record<string, unknown>> {
  const text = await readBody(request, 'application/json');
  try {
    const value: unknown = JSON.parse(text);
    if (typeof value === 'object' && value !== null) return value as Record<string, unknown>;
  } catch {
    // Answered below like any other text that is no object.
  }
  throw new RequestError(400, 'The request is not a JSON object.');
}

function send(response: ServerResponse, status: number, headers: Record<string, string>, body = ''): void {
  response.writeHead(status, {
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    ...headers,
  });
  response.end(body);
}

function sendPage(response: ServerResponse, page: Page): void {
  const { headers, markup } = renderPage(page);
  send(response, page.status, headers, markup);
}

/** Browsers name the page that sent a request. The application names none. */
function comesFromPage({ headers }: IncomingMessage): boolean {
  return headers.origin !== undefined || headers['sec-fetch-site'] !== undefined;
}

/** A form that is shown without a referrer is sent with the origin "null", also by its own page. */
function comesFromOwnPage({ headers }: IncomingMessage, origin: string): boolean {
  const site = headers['sec-fetch-site'];
  if (site !== undefined) return site === 'same-origin';
  return headers.origin === undefined || headers.origin === 'null' || headers.origin === origin;
}

/** The account service on this computer. It answers loopback callers that know a secret, and nobody else. */
export function createAccountServer(options: AccountServerOptions): Server {
  const { store, secret, documentsSecret, report, now = Date.now } = options;

  async function answerApplication(
    request: IncomingMessage,
    response: ServerResponse,
    path: string,
    origin: string,
  ) {
    const method = request.method ?? '';
    const answer = answerApi(
      { store, now, pageAddress: (page) => `${origin}/${page}/sign-in` },
      {
        method,
        path,
        authorization: request.headers.authorization,
        body: method === 'POST' && path.startsWith('/auth/') ? await readJson(request) : {},
      },
    );
    send(response, answer.status, { 'Content-Type': 'application/json' }, JSON.stringify(answer.body));
  }

  async function answerApproval(
    request: IncomingMessage,
    response: ServerResponse,
    login: Login,
    origin: string,
  ) {
    const context = { store, now, documents: `/${documentsSecret}` };
    if (request.method === 'GET') return sendPage(response, showApproval(context, login));
    if (request.method !== 'POST' || !comesFromOwnPage(request, origin)) return send(response, 403, {});
    const form = new URLSearchParams(await readBody(request, 'application/x-www-form-urlencoded'));
    const page = submitApproval(context, login, form);
    if (page) return sendPage(response, page);
    // Shown by a request of its own, so that reloading the page sends nothing again.
    return send(response, 303, { Location: request.url ?? '' });
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const host = `127.0.0.1:${request.socket.localPort}`;
    // A name that an attacker points at this computer arrives here with its own host.
    if (request.headers.host !== host) return send(response, 403, {});
    const [pathname = ''] = (request.url ?? '').split('?', 1);
    const [, key = '', ...rest] = pathname.split('/');
    const path = `/${rest.join('/')}`;
    if (sameSecret(key, secret)) {
      if (comesFromPage(request)) return send(response, 403, {});
      return answerApplication(request, response, path, `http://${host}`);
    }
    if (sameSecret(key, documentsSecret) && request.method === 'GET') {
      if (path === '/terms') return sendPage(response, documentPage('terms'));
      if (path === '/privacy') return sendPage(response, documentPage('privacy'));
    }
    const login = path === '/sign-in' ? store.findLoginByPage(key) : null;
    return login ? answerApproval(request, response, login, `http://${host}`) : send(response, 404, {});
  }

  return createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      const expected = error instanceof RequestError;
      if (!expected) report(error);
      const { status, body } = expected
        ? refuse(error.status, error.message)
        : refuse(500, 'The account service on this computer failed. Try again.');
      if (response.headersSent) response.destroy();
      else
        send(
          response,
          status,
          { 'Content-Type': 'application/json', Connection: 'close' },
          JSON.stringify(body),
        );
    });
  });
}
