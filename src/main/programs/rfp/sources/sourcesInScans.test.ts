import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { deleteNamedCredential } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import {
  getDb,
  playbookSources,
  rfpOpportunities,
  rfpScanObservations,
  rfpScanSourceCalls,
} from '#main/db/index.ts';
import { upsertUserProfile } from '#main/knowledge/index.ts';
import { dismissRoomSourcesCard, readRoomMoments } from '#main/rooms/moments/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { asHtml, PAGES, redirect, send } from '#tests/support/standIns/web/site.ts';
import { receiptsOf, scanProfile, scanRow, tasksOfScan } from '../scans/scanRows.ts';
import { stopRfpScan } from '../scans/scanGroups.ts';
import { endOf, PATIENCE, startScan, useScans, WORKSPACE } from '../scans/scans.fixture.ts';
import { rfpSourceHealth } from './readiness.ts';
import { sourcesBlockedMoment } from './sourcesBlockedMoment.ts';

const scans = useScans([
  {
    id: '7',
    title: 'Wayfinding signs for rural trails',
    text: `Aluminium signs are to be made and set up along forty miles of trail. ${'Work as described. '.repeat(20)}`,
    dueIn: 30,
    naics: '339950',
    state: 'TX',
  },
]);

const observations = () => getDb().select().from(rfpScanObservations).all();

/**
 * Deletes the credentials under the `mcp:` names of both sources. A test calls it before it asks
 * for the health of the sources, since the fixture begins with keys in place.
 */
function removeKeys(): void {
  for (const source of ['govcon.api', 'highergov.api'])
    deleteNamedCredential(WORKSPACE, `mcp:${RFP_APIS_MCP_ID}:${source}`);
}

test('an owner without any key gets a card, though one of the three open sources is down', async () => {
  removeKeys();
  vi.stubEnv('TAVILY_API_KEY', '');
  // A 429 must show up as a `blocked` receipt for this one source, while its two neighbours in the
  // same task still succeed.
  scans.sources.trouble('federal-register', { status: 429, body: {} });
  // Still searchable, because open sources need no key. That is why a scan can start here at all.
  expect(rfpSourceHealth(WORKSPACE).searchable).toBe(true);
  const scanId = await startScan();
  const report = await endOf(scanId);

  const federal = tasksOfScan(scanId).find(({ sourceRole }) => sourceRole === 'federal')!;
  expect(receiptsOf(federal)).toMatchObject([
    { sourceId: 'grants.gov', status: 'succeeded', returnedCount: 1 },
    { sourceId: 'federal-register', status: 'blocked' },
    { sourceId: 'usaspending', status: 'succeeded', returnedCount: 1 },
  ]);
  expect(report.coverageNote).toContain('State/local search did not run: it needs a HigherGov API key.');
  // No agent is paid to ask a source that wants a key.
  expect(tasksOfScan(scanId).find(({ sourceRole }) => sourceRole === 'state_local')).toMatchObject({
    runId: null,
    error: 'Add your HigherGov API key in Settings > Credentials.',
  });
  // The scan completes and has matches, yet its coverage is only partial: one federal source was
  // blocked and the state search never ran.
  expect(report).toMatchObject({ lifecycle: 'completed', outcome: 'matches', coverage: 'partial' });
  // Two occurrences are the one result of grants.gov plus the one of usaspending. Only the first
  // becomes an opportunity, as the next check shows.
  expect(report.sourceBreakdown).toContainEqual({ sourceRole: 'federal', occurrences: 2 });
  // A contract that was awarded last year is nothing to bid on.
  expect(getDb().select().from(rfpOpportunities).all()).toMatchObject([
    { title: 'Wayfinding signs for rural trails', url: expect.stringContaining('grants.gov') },
  ]);
});

test('when nothing can be searched the room says so, and "Not now" hides only that problem', async () => {
  const statuses = () => rfpSourceHealth(WORKSPACE).sources.map(({ status }) => status);
  // Both sources start out with the owner's own keys, so the later states are due to what this
  // test changes.
  expect(statuses()).toEqual(['byo', 'byo']);
  removeKeys();
  // Having no keys is not enough for the card: the enabled `govcon.api` still leaves something to
  // search. Once it is disabled below, `highergov.api` is the only id left in the problem key.
  expect(sourcesBlockedMoment(WORKSPACE)).toBeNull();
  getDb()
    .update(playbookSources)
    .set({ enabled: false })
    .where(eq(playbookSources.sourceTypeId, 'govcon.api'))
    .run();

  const moment = sourcesBlockedMoment(WORKSPACE);
  const problemKey = 'missing_key:highergov.api';
  expect(moment?.doors).toMatchObject([{ label: 'Add keys' }, { problemKey }]);
  expect(
    (await readRoomMoments(WORKSPACE, RFP_PROGRAM_ID)).moments.find(({ id }) => id === moment?.id),
  ).toMatchObject({
    at: moment?.at,
    text: expect.stringContaining("I can't search HigherGov without a key"),
  });
  // Dismissed under the very key that the card carries, after which the same problem yields null.
  dismissRoomSourcesCard(WORKSPACE, RFP_PROGRAM_ID, problemKey);
  expect(sourcesBlockedMoment(WORKSPACE)).toBeNull();

  // These two settings change the reason from a missing key to being signed out. The problem key
  // changes with it, so the earlier dismissal does not apply and a card appears again.
  vi.stubEnv('TAVRIN_AUTH_URL', 'http://127.0.0.1:1');
  vi.stubEnv('TAVRIN_MANAGED_HIGHERGOV', '1');
  const signedOut = sourcesBlockedMoment(WORKSPACE);
  // With the address gone the reason is the missing key again, and its dismissal still holds. The
  // card must therefore be taken before this line, and the last check made after it.
  vi.stubEnv('TAVRIN_AUTH_URL', undefined);
  expect(signedOut?.doors[0]?.label).toBe('Sign in');
  expect(sourcesBlockedMoment(WORKSPACE)).toBeNull();
});

test("research adds the buyers' words and keeps the owner's; when it fails the scan starts all the same", async () => {
  upsertUserProfile({ workspaceId: WORKSPACE, company: 'Riverton' });
  const products = 'The SignPro line. We do not sell neon.';
  // The cited evidence id matches nothing. The deliverable is used all the same, but the sources
  // of the context name only the owner.
  let research = '{"deliverables": ["wayfinding signs"], "usedEvidenceIds": ["made-up"]}';
  // Only the research request mentions `usedEvidenceIds`, which is how it is told from the agents'
  // requests. Those are made to stall, so no agent's answer gets into the test.
  scans.answer = ({ body }) =>
    JSON.stringify(body).includes('usedEvidenceIds') ? [research] : [{ stall: true }];
  // Starts a scan, stops it at once and returns the profile stored with it, which is settled by
  // the time `startScan` resolves.
  const profileOfScan = async (sold = products) => {
    const scanId = await startScan({ products: sold, researchProductContext: true });
    stopRfpScan(WORKSPACE, scanId);
    return scanProfile(scanRow(WORKSPACE, scanId)!);
  };
  expect(await profileOfScan()).toMatchObject({
    products: `wayfinding signs.\n\n${products}`,
    originalProducts: products,
    searchContext: { companyName: 'Riverton', sources: [{ kind: 'owner' }] },
  });
  // Asked once: whoever starts the next search, it looks by the same words.
  research = 'Sorry.';
  // The model now answers with something that is not JSON, so the old words can only come from the
  // first research. Other products are not covered by it: their research fails, and the owner's
  // text stands alone.
  expect((await profileOfScan()).products).toBe(`wayfinding signs.\n\n${products}`);
  expect((await profileOfScan('Neon.')).products).toBe('Neon.');
});

test('the crawl reads the fitting notices of a list, and nothing that the list misleads it to', async () => {
  const town = 'https://riverton.example';
  const list = `${town}/city/bids`;
  // The row's text decides whether a notice fits, since the link itself only says "Open". The
  // default fits the profile; the row for road salt does not.
  const row = (href: string, text = 'RFP for signs') =>
    `<tr><td>${text}</td><td><a href="${href}">Open</a></td></tr>`;
  // The first two rows lead to one notice, once with a tracking parameter and a fragment, and must
  // be read once. The last three are an archive, a plain http link and another host, none of which
  // may be visited.
  const rows = [
    row('/bids/park-signs?utm_source=list#top'),
    row('/bids/park-signs'),
    ...['inward', 'away', 'huge', 'file'].map((name) => row(`/bids/${name}`)),
    row('/bids/salt', 'RFP for road salt'),
    row('/archive/bids/'),
    row('http://riverton.example/bids/plain'),
    row('https://www.riverton.example/bids/other-host'),
  ];
  const { web } = scans;
  web.serve(list, send(`<table>${rows.join('')}</table>`));
  // A redirect to the local machine. The word `secret` in its path lets the list of visits show
  // whether it was followed.
  web.serve(`${town}/bids/inward`, redirect(`http://127.0.0.1:${web.env.TAVRIN_STAND_IN_WEB_PORT}/secret`));
  web.serve(`${town}/bids/away`, redirect('https://hostile.example/bid/1'));
  web.serve('https://hostile.example/bid/1', send(asHtml(PAGES[0]!)));
  // Six characters 200,000 times over make 1.2 million, which is over the crawl's limit for a
  // page.
  web.serve(`${town}/bids/huge`, send('signs '.repeat(200_000)));
  web.serve(`${town}/bids/file`, send('%PDF', 'application/pdf'));
  scans.answer = () => [{ stall: true }];
  const scanId = await startScan();
  const worker = () => tasksOfScan(scanId).find(({ sourceRole }) => sourceRole === 'public_web')!;
  // The search below needs the worker's `runId`, so the test waits until the task is running.
  await vi.waitFor(() => expect(worker().status).toBe('running'), PATIENCE);
  const task = { workspaceId: WORKSPACE, runId: worker().runId } as AgentTask;
  // Plays the part of the agent's search tool: it announces the query, then records one hit, which
  // sets off the crawl. A search that is not allowed to begin fails the test.
  const search = (query: string) => {
    const begun = rfpCollection.beginSearch(task, 'web_search', { query });
    const hits = [{ title: 'Open bids', url: `${list}/`, snippet: 'Procurement of the town' }];
    return begun && 'record' in begun ? begun.record({ output: { hits }, error: undefined }) : expect.fail();
  };
  // The hit's address ends in a slash and redirects to the list without one, so the crawl must get
  // past a harmless redirect first.
  web.serve(`${list}/`, redirect(list));
  await search('signs');

  const pages = () =>
    getDb()
      .select()
      .from(rfpScanSourceCalls)
      .where(eq(rfpScanSourceCalls.toolName, 'rfp_public_web_crawl'))
      .all();
  expect(
    pages()
      .flatMap(({ errorCode }) => errorCode ?? [])
      .toSorted(),
  ).toEqual(['detail_fetch_failed', 'not_html', 'page_too_large']);
  expect(web.visits.join()).not.toMatch(/secret|salt|archive|plain|other-host|utm/);
  // The hit itself is left out by its address. What remains must be exactly one notice, under its
  // address without parameter or fragment.
  expect(observations().filter(({ externalId }) => externalId !== `${list}/`)).toMatchObject([
    { externalId: `${town}/bids/park-signs`, fieldsJson: { evidenceRefs: [expect.any(String)] } },
  ]);
  expect(receiptsOf(worker()).filter(({ status }) => status === 'failed')).toHaveLength(3);

  // A second search returns the same hit, and the recorded crawl calls must stay as they were: a
  // list is not crawled twice in one scan.
  const before = pages();
  await search('more signs');
  expect(pages()).toEqual(before);
  stopRfpScan(WORKSPACE, scanId);
});
