/** Gmail on loopback, for our own Google server to talk to. */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { ANSWERS, ROUTES, type Route } from './api.ts';
import { GmailRefusal, Mailbox, notFound } from './mailbox.ts';

export const ACCESS_TOKEN = 'gmail-access-token';
export const REFRESH_TOKEN = 'gmail-refresh-token';

/** With `-after`, Gmail has done what was asked before the connection drops or falls silent. */
type Fault =
  | 'drop'
  | 'drop-after'
  | 'hang'
  | 'hang-after'
  | { status: number; message?: string }
  | { answer: object };

/** Google shows what lies in a shared drive only to a program that says that it knows them. */
function withoutSharedDrives(answer: object | string | undefined, query: URLSearchParams) {
  if (typeof answer !== 'object' || query.get('supportsAllDrives') === 'true') return answer;
  const { files, driveId } = answer as { files?: { driveId?: string }[]; driveId?: string };
  if (driveId) return undefined;
  return files ? { ...answer, files: files.filter((file) => !file.driveId) } : answer;
}

interface ListedEvent {
  start?: { dateTime?: string; date?: string };
  end?: { dateTime?: string; date?: string };
}

/** Of a calendar, the events that touch the asked time and hold every word of the search. */
function askedEvents(answer: object | string | undefined, query: URLSearchParams) {
  if (typeof answer !== 'object' || !('items' in answer)) return answer;
  const from = Date.parse(query.get('timeMin') ?? '');
  const until = Date.parse(query.get('timeMax') ?? '');
  const words = query.get('q')?.toLowerCase().split(/\s+/) ?? [];
  const items = (answer.items as ListedEvent[]).filter((event) => {
    const [start, end] = [event.start, event.end].map((time) =>
      Date.parse(time?.dateTime ?? time?.date ?? ''),
    );
    const text = JSON.stringify(event).toLowerCase();
    return !(end! <= from) && !(start! >= until) && words.every((word) => text.includes(word));
  });
  return { ...answer, items };
}

/** Google may answer the first question for events with an empty page, and has them on the next. */
function inPages(answer: object | string | undefined, query: URLSearchParams) {
  if (typeof answer !== 'object' || !('items' in answer) || query.has('pageToken')) return answer;
  return { ...answer, items: [], nextPageToken: 'more' };
}

interface GmailRequest {
  route: Route | undefined;
  path: string;
  query: URLSearchParams;
  body: string;
}

export class GmailStandIn {
  mailbox = new Mailbox();
  requests: GmailRequest[] = [];
  /** The only one that is accepted. Change it, and the client has to renew its own. */
  accessToken = ACCESS_TOKEN;
  /** The owner has taken their permission back, or Google has. */
  isSignInOver = false;
  /** Nobody reaches it. */
  isAway = false;
  /** What leads the Google server here. */
  env: Record<string, string> = {};
  /** Google's other services, by path. */
  others: Record<string, object | string> = { '/drive/v3/files': { files: [] } };

  #faults: { route: Route; fault: Fault; times: number; onStruck: () => void }[] = [];
  readonly #server = createServer((request, response) => {
    this.#respond(request, response).catch(() => response.destroy());
  });

  async start(): Promise<this> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    const url = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    this.env = { GOOGLE_API_URL: url, GOOGLE_OAUTH_URL: url };
    return this;
  }

  stop(): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }

  /**
   * Spoils the next calls of one kind; `struck` resolves at the first. Google's client repeats a read that
   * drops or gets a 429 or 5xx, and any call after a 401 or 403: such a fault needs `Infinity` and `heal()`.
   */
  fail(route: Route, fault: Fault, times = 1): { struck: Promise<void> } {
    return { struck: new Promise((onStruck) => this.#faults.push({ route, fault, times, onStruck })) };
  }

  heal(): void {
    this.#faults = [];
  }

  /** An empty mailbox that works. */
  reset(): void {
    this.heal();
    this.isSignInOver = false;
    this.isAway = false;
    this.mailbox = new Mailbox();
    this.requests = [];
  }

  async #respond(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    if (this.isAway) return void response.destroy();
    const { pathname, searchParams: query } = new URL(incoming.url ?? '/', 'http://localhost');
    const call = pathname.replace('/gmail/v1/users/me/', `${incoming.method} `);
    const route = (Object.keys(ROUTES) as Route[]).find((name) => ROUTES[name].test(call));
    const body = await text(incoming);
    this.requests.push({ route, path: pathname, query, body });

    const reply = ({ status, answer }: Reply) => {
      const isText = typeof answer === 'string';
      response.writeHead(status, { 'Content-Type': isText ? 'text/plain' : 'application/json' });
      response.end(isText ? answer : JSON.stringify(answer));
    };
    if (pathname === '/token') {
      if (this.isSignInOver) return reply({ status: 400, answer: { error: 'invalid_grant' } });
      const answer = { access_token: this.accessToken, refresh_token: 'renewed', expires_in: 3600 };
      return reply({ status: 200, answer });
    }
    if (this.isSignInOver || incoming.headers.authorization !== `Bearer ${this.accessToken}`) {
      return reply(refusal({ status: 401, message: 'Invalid Credentials' }));
    }
    if (!route) {
      const found = askedEvents(withoutSharedDrives(this.others[pathname], query), query);
      const answer = inPages(found, query);
      return reply(answer ? { status: 200, answer } : refusal(notFound()));
    }

    const work = (): Reply => {
      const ids = ROUTES[route].exec(call)?.slice(1) ?? [];
      try {
        return { status: 200, answer: ANSWERS[route]({ mailbox: this.mailbox, ids, query, body }) };
      } catch (error) {
        return refusal(error instanceof GmailRefusal ? error : { status: 400, message: String(error) });
      }
    };
    const planned = this.#faults.find((candidate) => candidate.route === route && candidate.times > 0);
    if (!planned) return reply(work());
    planned.times--;
    const { fault } = planned;
    if (typeof fault === 'object') reply('answer' in fault ? { status: 200, ...fault } : refusal(fault));
    if (fault === 'drop-after' || fault === 'hang-after') work();
    if (fault === 'drop' || fault === 'drop-after') response.destroy();
    planned.onStruck();
  }
}

interface Reply {
  status: number;
  answer: object | string;
}

const refusal = ({ status, message = 'Backend Error' }: { status: number; message?: string }): Reply => ({
  status,
  answer: { error: { code: status, message, errors: [{ message }] } },
});
