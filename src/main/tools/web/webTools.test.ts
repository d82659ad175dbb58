import { expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { PAGES, send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { verify } from '../verification/verify.ts';
import { webTools } from './index.ts';

useTestDatabase();
const web = useWebStandIn();

/**
 * One shape for the answers of all the tools called here. Each fills only some of the fields, and
 * the cast in `call` hides which.
 */
interface Answer {
  evidenceId: string;
  content: string;
  snippet: string;
  nextOffset: number;
  hits: { url: string; evidenceId: string }[];
  items: { evidenceId: string; offset: number }[];
}

/**
 * Goes through `execute`, not `run`, so the input is parsed too. That is why a number may arrive
 * as text, such as `max_results: '9'`.
 */
const call = (name: string, input: Record<string, unknown>, task?: Partial<AgentTask>) =>
  webTools.find((tool) => tool.name === name)!.execute(input, toolContext(task)) as Promise<Answer>;

test('an agent searches, reads a page with one request, and finds its text again', async () => {
  const { url, title, paragraphs } = PAGES[1]!;
  // `search_depth` is null on purpose: a model may send that for an option it leaves out, and the
  // search must still work.
  const narrowed = {
    time_range: 'week',
    topic: 'news',
    include_domains: ['riverton.example'],
    search_depth: null,
  };
  const { hits } = await call('web_search', { query: 'library letters', max_results: '9', ...narrowed });
  // For arrays `toMatchObject` also checks the length, so exactly two hits are expected, in this
  // order.
  expect(hits).toMatchObject([
    { url, title, publishedAt: expect.any(String) as string },
    { url: PAGES[0]!.url },
  ]);
  // A hit's evidence holds just the first paragraph, so the full text further down can only come
  // from the fetch.
  expect(await call('read_evidence', { evidenceId: hits[0]!.evidenceId })).toMatchObject({
    content: paragraphs[0],
  });

  const text = paragraphs.join('\n');
  const page = await call('fetch_web', { url, max_chars: 20 });
  expect(page).toMatchObject({
    title,
    snippet: text.slice(0, 20),
    contentChars: text.length,
    truncated: true,
  });
  // Searching and reading evidence add no visit. The single one is the fetch.
  expect(web.visits).toHaveLength(1);

  const { evidenceId } = page;
  const first = await call('read_evidence', { evidenceId, max_chars: 300 });
  const rest = await call('read_evidence', { evidenceId, offset: first.nextOffset });
  // Joined without a separator, the two parts must give the text exactly, so `nextOffset` may
  // neither skip nor repeat a character.
  expect(first.content + rest.content).toBe(text);
  expect(await call('search_evidence', { query: 'SEALED envelope' })).toMatchObject({
    items: [{ evidenceId, excerpt: expect.stringContaining('sealed envelope') as string }],
  });
  // Two hits and the fetched page make three, so an offset of 2 leaves one.
  expect(await call('list_evidence', { offset: 2 })).toMatchObject({ items: [{ url }], total: 3 });
  // The same id in another session finds nothing, as evidence belongs to its own scope.
  expect(await call('read_evidence', { evidenceId }, { sessionId: 'other' })).toHaveProperty('error');
});

test('data comes as it arrived, and inline to a task without a scope', async () => {
  const url = 'https://api.example/bids';
  // Holds a tag and underscores, which reading it as a page or as markdown could change.
  web.serve(url, send('{"a":"<b>_1_"}', 'application/json; charset=utf-8'));
  // A length of -1 must not reach `slice`, where it would cut off the closing brace. `toEqual`
  // overlooks a title that is undefined, but an evidence id would fail the test.
  expect(await call('fetch_web', { url, max_chars: -1 }, { sessionId: undefined })).toEqual({
    content: '{"a":"<b>_1_"}',
    url,
    truncated: false,
  });
});

// Each row stops at a later stage: parsing the input, the check of the scheme, the status of the
// response, and the extraction, which throws.
test.each([
  ['', 'url is required'],
  ['HTTPS://a.example/', 'Only http:// and https:// URLs are supported.'],
  ['https://a.example/gone', 'HTTP 404: Not Found'],
  [
    'https://a.example/a.zip',
    'Failed to fetch https://a.example/a.zip: The address holds a file (application/zip), not a page that can be read.',
  ],
])('"%s" is not read', async (url, error) => {
  web.serve('https://a.example/a.zip', send('PK', 'application/zip'));
  expect(await call('fetch_web', { url })).toEqual({ error });
});

test('what an incognito chat reads is not told to the remote reader', async () => {
  // A page with next to no text of its own is the case in which a remote reader would be of use. A
  // call to one would show up as a second visit.
  web.serve('https://app.example/', send('<div id="root">Loading</div>'));
  await call('fetch_web', { url: 'https://app.example/' }, { incognito: true });
  expect(web.visits).toEqual(['app.example/']);
});

test('a made-up address gains no source by being asked for or noted down', async () => {
  const { hits } = await call('web_search', { query: 'library letters', max_results: 1 });
  // The path replaces that of the hit and the host stays, so a familiar host alone must not make
  // the address pass.
  const madeUp = new URL('/bids/4471902', hits[0]!.url).href;
  const content = `See ${hits[0]!.url} and ${madeUp} today`;
  const { evidenceId } = await call('note_evidence', { content });
  const outputs = {
    fetch_web: await call('fetch_web', { url: madeUp }),
    read_evidence: await call('read_evidence', { evidenceId }),
  };
  // The note loses only the address without a source. The one from the search stays.
  expect(outputs.read_evidence.content).toBe(`See ${hits[0]!.url} and [unverified link removed] today`);
  const trace = Object.entries(outputs).map(
    ([tool, output]) =>
      ({ type: 'tool_result', tool, output, id: tool, durationMs: 1, outcome: 'ok' }) as const,
  );
  // `verify` asks its critic on the first attempt only, so 2 keeps a model out of this test.
  const request = { workspaceId: 'w', artifactType: 'document', scopeId: 'chat', attempt: 2 };
  // The complete list: the address that the search found raises no issue, though it stands in the
  // same text.
  expect((await verify({ ...request, content, trace })).issues).toEqual([
    { kind: 'fabricated_url', url: madeUp },
  ]);
});
