import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { createSearchService, type SearchService } from './searchService.ts';
import { pagesAtFirst, send, type Answer } from './site.ts';

export interface WebStandIn {
  /** With these, names that end in ".example" are public, and Tavrin finds the search service. */
  env: Record<string, string>;
  search: SearchService;
  /** Every page that was asked for, as host and path. Under 127.0.0.1 the server is a private address. */
  visits: string[];
  /** Adds or replaces a page, under http and https alike. */
  serve(url: string, answer: Answer): void;
  stop(): Promise<void>;
}

const withoutScheme = (url: string) => url.replace(/^https?:\/\//, '');

/** The public web and its search service, on loopback. */
export async function startWebStandIn(): Promise<WebStandIn> {
  const search = createSearchService();
  const visits: string[] = [];
  const pages = new Map(Object.entries(pagesAtFirst()).map(([url, answer]) => [withoutScheme(url), answer]));

  const server = createServer((request, response) => {
    if (request.method === 'POST' && request.url === '/search') {
      void json(request)
        .catch(() => null)
        .then((sent) => {
          const { status, body } = search.answer(request.headers.authorization, sent);
          send(JSON.stringify(body), 'application/json', status)(response);
        });
      return;
    }
    const page = `${request.headers.host}${request.url}`;
    visits.push(page);
    (pages.get(page) ?? send('<h1>Not found</h1>', 'text/html', 404))(response);
  });
  server.keepAliveTimeout = 0;
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;

  return {
    env: {
      TAVRIN_OFFLINE: '1',
      TAVRIN_STAND_IN_WEB_PORT: String(port),
      TAVRIN_READER_URL: 'https://reader.example/',
      TAVILY_BASE_URL: `http://127.0.0.1:${port}`,
      TAVILY_API_KEY: search.key,
    },
    search,
    visits,
    serve: (url, answer) => void pages.set(withoutScheme(url), answer),
    async stop() {
      server.closeAllConnections();
      await once(server.close(), 'close');
    },
  };
}
