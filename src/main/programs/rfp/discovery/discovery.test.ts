import { beforeEach, expect, test } from 'vitest';
import { rfpRecords } from '#main/contracts/feed.ts';
import { rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { provide } from '#main/contracts/service.ts';
import * as db from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { enforceEmitContracts, runStaging, runWorkbench } from '#main/tools/index.ts';
import { call, task } from '#main/tools/records/records.fixture.ts';
import { answerWithAssessments } from '#tests/support/standIns/offline/rfpAssessments.ts';
import { asHtml, send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { listOpportunities } from '../opportunities/opportunityRows.ts';
import { promoteRfpFeedItem } from '../opportunities/promotion.ts';
import { assertCurrentRfpReductionLease } from '../scans/reducer/lease.ts';
import { scanRow } from '../scans/scanRows.ts';
import { newestAssessmentOf } from './assessment/assessmentRows.ts';
import { drainManagedRfpCandidatePages } from './assessment/assessPages.ts';
import { registerCandidateInScan } from './identity/candidates.ts';
import { admitRfpCard } from './publication/publicationGate.ts';
import { stagedCandidates } from './publication/stagedCandidates.ts';
import { screenManagedSledRecords, screenPublicWebRfpRecords } from './screening/screenRecords.ts';
import { listRfpSelectionItems, writeRfpSelection } from './screening/selection.ts';

useTestDatabase();
const web = useWebStandIn();
const { models } = useModelStandIns();

const { workspaceId } = task;
/**
 * The refusal of paving is part of the text on purpose: screening must not read it as something
 * the owner sells.
 */
const products = 'Roof replacement. We do not bid paving';
const collection = 'opportunities';
/**
 * Names the title, the number and the deadline, so that identity, status and deadline can all be
 * cited from one passage. The date lies far ahead, so the response window stays open.
 */
const NOTICE = 'Roof replacement PW-101. Open to all. Responses are due March 5, 2999.';
const roof = {
  sourceId: 'govcon.api',
  externalId: '1',
  title: 'Roof replacement',
  agency: 'Public Works',
  solicitationNumber: 'PW-101',
  url: 'https://city.gov/notice/1',
};
/**
 * The same notice as another source tells it, with the number and the agency spelled differently.
 * It also keeps the externalId "1", which makes that id ambiguous between the two sources.
 */
const twin = {
  ...roof,
  sourceId: 'highergov.api',
  agency: 'Public Works Dept',
  solicitationNumber: 'pw101',
  url: 'https://www.highergov.com/sl/1',
};
const now = new Date().toISOString();
const ofScan = { workspaceId, scanId: 's', createdAt: now, updatedAt: now };

/**
 * Adds a running scan with one running task. A second scan needs its own runId, and the sold text
 * changes the profile on which judgments depend. observe builds the same "task of" id, so the two
 * must agree.
 */
function addScan(id: string, runId: string, sold = products): void {
  const profile = {
    products: sold,
    policyVersion: 'shared-qualification-v1',
    identityPolicyVersion: 'source-alias-v1',
    assessmentFormatVersion: 'span-citations-v1',
  };
  const store = db.getDb();
  store
    .insert(db.rfpScans)
    .values({ ...ofScan, id, requestKey: id, profile, lifecycle: 'running' })
    .run();
  const ofTask = { ...ofScan, scanId: id, id: `task of ${id}`, channel: 'sled', status: 'running' } as const;
  store
    .insert(db.rfpScanTasks)
    .values({ ...ofTask, reservedRunId: runId, runId })
    .run();
}

// Vitest runs the returned function after each test, which withdraws the provided services again.
beforeEach(() => {
  addScan('s', 'run');
  const stops = [
    provide(rfpCandidates, stagedCandidates),
    provide(rfpRecords, { admitRfpCard, promoteRfpFeedItem, assertCurrentRfpReductionLease }),
  ];
  return () => stops.forEach((stop) => stop());
});

/**
 * Records one sighting in a scan and returns the candidate's canonical key. With a notice text it
 * files evidence as if rfp_verify had read the page, so no web request is needed; without one the
 * candidate has only its listing.
 */
function observe(
  record: Partial<typeof roof> & Record<string, unknown>,
  notice?: string,
  scanId = 's',
): string {
  // The page is filed under the roof's address even for a record with another url, such as the
  // twin.
  const page = { task, sourceTool: 'rfp_verify', url: roof.url };
  const evidenceRefs = notice ? [runWorkbench.writeEvidence({ ...page, content: notice })] : [];
  const fieldsJson = { ...roof, ...record, evidenceRefs };
  // The candidate has to be registered first, because the observation row below refers to its id.
  const { id: candidateId, canonicalKey } = registerCandidateInScan(
    workspaceId,
    scanRow(workspaceId, scanId)!,
    fieldsJson,
  );
  const ids = { id: crypto.randomUUID(), scanId, taskId: `task of ${scanId}`, candidateId };
  // The ids are spread after the fields, so a record cannot replace them.
  const row = { ...ofScan, ...fieldsJson, ...ids, fieldsJson };
  db.getDb().insert(db.rfpScanObservations).values(row).run();
  return canonicalKey;
}

/**
 * Span s2 is the passage of the notice and s1 that of the listing. The cases below cite s1, or an
 * s9 that does not exist, to make a citation fail.
 */
const notice = {
  identitySpanId: 's2',
  status: 'open',
  statusSpanId: 's2',
  deadlineKind: 'dated',
  deadline: '2999-03-05',
  deadlineSpanId: 's2',
};
/**
 * Queues one reply that holds a single judgment. The changes replace whole top-level fields, so a
 * case that alters one part of the notice has to spread the rest of it.
 */
function judge(candidateKey: string, changes: object = {}): void {
  const cited = [{ spanId: 's2' }];
  const sound = {
    rationale: 'A roof.',
    mainContractRole: 'main',
    productPoints: 36,
    eligibility: 'eligible',
  };
  const judgment = {
    candidateKey,
    ...sound,
    productEvidence: cited,
    eligibilityEvidence: cited,
    notice,
    ...changes,
  };
  models.reply(JSON.stringify({ judgments: [judgment] }));
}

const assess = (runId = 'run') => drainManagedRfpCandidatePages({ workspaceId, task: { ...task, runId } });
const finalize = () => enforceEmitContracts({ packId: 'sled-rfp', workspaceId, task });

// Each row gives the changes to a sound judgment, the model requests expected, the status and a
// reason. A faulty citation is asked about a second time. If the fault remains, one about the
// notice or eligibility leaves the candidate for review, while one about the product leaves it
// unprocessed. Points without any passage cost no second request.
test.each([
  ['a sound judgment', {}, 1, 'qualified', undefined],
  [
    'a deadline that its passage does not give',
    { notice: { ...notice, deadline: '2999-03-15' } },
    2,
    'needs_review',
    'invalid_deadline_evidence',
  ],
  [
    'the listing cited as the notice',
    { notice: { ...notice, identitySpanId: 's1' } },
    2,
    'needs_review',
    'invalid_notice_evidence',
  ],
  [
    'an invented passage on eligibility',
    { eligibilityEvidence: [{ spanId: 's9' }] },
    2,
    'needs_review',
    'invalid_eligibility_evidence',
  ],
  [
    'an invented passage on the product',
    { productEvidence: [{ spanId: 's9' }] },
    2,
    'unprocessed',
    'invalid_citation',
  ],
  ['points without a passage', { productEvidence: [] }, 1, 'needs_review', 'product_fit_unquoted'],
  ['a fit just at the gate', { productPoints: 28 }, 1, 'rejected', 'weak_product_fit'],
])('%s', async (_, changes, requests, status, reason) => {
  const key = observe({}, NOTICE);
  // The same faulty reply is queued for the second request too, so the retry cannot mend it.
  for (let n = 0; n < requests; n++) judge(key, changes);
  expect((await assess()).records).toMatchObject([{ key, status }]);
  expect(models.requests).toHaveLength(requests);
  // The newest row is the one that counts. A qualified candidate must have no reasons at all,
  // hence the exact empty list.
  const { reasons } = db.getDb().select().from(db.rfpScanAssessments).all().at(-1)!.resultJson;
  expect(reasons).toEqual(reason ? expect.arrayContaining([reason]) : []);
  await finalize();
  // Only a qualified candidate becomes an opportunity, with the deadline that its notice proved.
  expect(listOpportunities(workspaceId).map(({ responseDeadline }) => responseDeadline)).toEqual(
    status === 'qualified' ? ['2999-03-05'] : [],
  );
});

test('a citation quotes its source, whatever the model writes, and another notice proves nothing', async () => {
  const key = observe({}, NOTICE);
  judge(key, { productEvidence: [{ spanId: 's2', quote: 'You have won.' }] });
  await assess();
  // The number 1015 occurs inside 555-10150, and the word "roof" is there too, but digits within a
  // longer number must not prove that the page is this notice.
  const numbered = { externalId: '2', title: 'Gutters', solicitationNumber: '1015' };
  const other = observe(numbered, 'Call 555-10150 about the roof. Due March 5, 2999.');
  judge(other);
  await assess();
  expect(newestAssessmentOf(workspaceId, key)?.judgment?.productEvidence).toMatchObject([{ quote: NOTICE }]);
  expect(newestAssessmentOf(workspaceId, other)?.result.reasons).toContain('notice_identity_unproven');
});

// The last column counts the requests over both searches: 1 means that the first judgment was
// reused, and 2 that a new text or new products called for another.
test.each([
  ['keeps its judgment', NOTICE, products, 1],
  ['is judged anew once it has changed', `${NOTICE} Amended.`, products, 2],
  ['is judged anew for other products', NOTICE, 'Gutters', 2],
])('in the next search a notice %s', async (_, text, sold, requests) => {
  judge(observe({}, NOTICE));
  await assess();
  addScan('s2', 'run2', sold);
  const key = observe({}, text, 's2');
  if (requests > 1) judge(key);
  expect((await assess('run2')).records).toMatchObject([{ status: 'qualified' }]);
  expect(models.requests).toHaveLength(requests);
  // Even a reused judgment is filed as an assessment of the new scan.
  expect(newestAssessmentOf(workspaceId, key)).toMatchObject({ scanId: 's2', result: { partialErrors: [] } });
});

test('a malformed batch is split, a judgment is paid for once, and twins make one opportunity', async () => {
  const keys = [observe({}, NOTICE), observe(twin, NOTICE)];
  // This reply judges only one of the two candidates, so the batch is malformed. Each is then
  // asked about alone and gets an empty object: 1 + 2 = 3 requests, with both unresolved.
  judge(keys[0]!);
  for (const _ of keys) models.reply('{}');
  expect(await assess()).toMatchObject({ unresolved: 2, incomplete: true });
  expect(models.requests).toHaveLength(3);
  expect(await finalize()).toMatchObject([{ error: 'RFP candidate processing remains incomplete' }]);

  // Built from the first request, which held both candidates, so this single reply settles both.
  // The count rises to 4 and stays there when assess runs again.
  models.reply(answerWithAssessments(models.requests[0]!)!);
  expect(await call('verify_records', { collection })).toMatchObject({ assessed: 2 });
  await assess();
  expect(models.requests).toHaveLength(4);
  await finalize();
  // Both sightings qualified, yet there is one opportunity, and it has the url of the first
  // source.
  expect(listOpportunities(workspaceId)).toMatchObject([{ url: roof.url, verificationLevel: 'confirmed' }]);
});

test('a thinner listing of the same notice blanks nothing that is known of it', async () => {
  judge(observe({ estimatedValue: 90_000 }, NOTICE));
  await assess();
  await finalize();
  // The empty strings come from a different source, so it is the merging into the opportunity that
  // must keep the agency and the number, while the new summary is added.
  const listed = { summary: 'A roof', agency: '', solicitationNumber: '' };
  judge(observe({ ...listed, sourceId: 'public-web', externalId: roof.url }, NOTICE));
  await assess();
  await finalize();
  const { agency, solicitationNumber } = roof;
  expect(listOpportunities(workspaceId)).toMatchObject([
    { agency, solicitationNumber, estimatedValue: 90_000, payload: { summary: listed.summary } },
  ]);
});

// The notice has about 70 characters, less than the 200 that fetchNotice demands, so it is
// repeated five times.
test.each([
  ['page', send(asHtml({ title: 'Roof replacement', paragraphs: [`${NOTICE} `.repeat(5)] }))],
  ['file', send(`${NOTICE} `.repeat(5), 'text/plain')],
])("a %s on a stranger's host is read, but confirms nothing", async (_, answer) => {
  const url = 'https://portal.example/notice/1';
  web.serve(url, answer);
  const key = observe({ url });
  judge(key);
  await assess();
  // The match is exact: the page proves identity, status and deadline, and only the authority of
  // its host is wanting.
  expect(newestAssessmentOf(workspaceId, key)?.result.reasons).toEqual(['issuer_authority_unproven']);
});

test('an agent can neither score nor publish a candidate, nor add one', () => {
  const key = observe({});
  // An empty agency and extra spaces in the title change nothing that is compared, so
  // sourceRevision is still 1 below.
  observe({ agency: '', title: ' Roof  replacement' });
  // The staged fields come from the source's record: the agent's score is dropped and its url does
  // not replace the real one.
  runStaging.stageRecord(task, collection, '1', { score: 99, verified: true, url: 'https://evil.example/a' });
  const [staged] = runStaging.queryRecords(task, collection);
  expect(staged).toMatchObject({ key, fields: { url: roof.url, agency: roof.agency, sourceRevision: 1 } });
  expect(staged?.fields).not.toHaveProperty('score');
  const card = {
    workspaceId,
    recordType: 'rfp_opportunity',
    title: 'x',
    dedupKey: key,
    payload: {},
    runId: 'run',
  };
  expect(() => upsertRecordFeedItem(card)).toThrow('requires a current assessment');
  expect(() => runStaging.stageRecord(task, collection, 'invented', {})).toThrow('no source discovery');
  // Two candidates now have the externalId "1", so the short id no longer names one of them.
  observe(twin);
  expect(() => runStaging.stageRecord(task, collection, '1', {})).toThrow('Ambiguous');
  // A new summary does change the content, so staging against revision 1 is refused.
  observe({ summary: 'Now with gutters' });
  expect(() => runStaging.stageRecord(task, collection, key, { sourceRevision: 1 })).toThrow(
    'revision changed',
  );
});

test('a selection has one item for a notice, and keeps apart two that share a page', () => {
  observe(twin);
  observe({});
  // Without a number or an agency this record joins the others through its page, once the tracking
  // parameter is set aside.
  observe({ sourceId: 'public-web', agency: '', solicitationNumber: '', url: `${roof.url}?utm_source=x` });
  // It has the same page as the roof but its own number and title, and so it must remain a
  // separate item.
  observe({ externalId: '2', title: 'Roof inspection', solicitationNumber: 'PW-102' });
  const reduction = {
    ...ofScan,
    id: 'r',
    attempt: 1,
    reservedRunId: 'x',
    status: 'running',
    phase: 'selecting',
  } as const;
  db.getDb().insert(db.rfpScanReductions).values(reduction).run();
  writeRfpSelection({ workspaceId, scanId: 's', reductionId: 'r', selectionRevision: 1, products });
  expect(listRfpSelectionItems({ workspaceId, reductionId: 'r', revision: 1 })).toMatchObject([
    { lane: 'exact', sourceIds: ['govcon.api', 'highergov.api', 'public-web'] },
    { groupKey: 'govcon.api:2' },
  ]);
});

test('screening fills its lanes by what the owner sells, not by what they refuse', () => {
  // Fourteen titles compete for ten places: one exact match, nine rewordings and four for work
  // that the owner refuses.
  const titles = [
    'Roof replacement',
    ...Array<string>(9).fill('Replacement of a roof'),
    'Paving',
    'Paving',
    'Paving',
    'Paving',
  ];
  const records = titles.map((title, n) => ({
    sourceId: 'a',
    externalId: `${n}`,
    title,
    agency: `Town ${n}`,
  }));
  const { decisions } = screenManagedSledRecords(records, products, 10);
  const lanes = Object.groupBy(decisions.values(), ({ lane }) => lane);
  // The lanes add up to the limit, 1 + 7 + 1 + 1 = 10.
  expect([lanes.exact, lanes.ranked, lanes.diversity, lanes.audit].map((lane) => lane?.length)).toEqual([
    1, 7, 1, 1,
  ]);
  // Index 10 is the first paving record. Its word occurs in the products text only within the
  // refusal, so it earns nothing.
  expect(decisions.get('a:10')?.score).toBe(0);
});

// Neither part decides alone: an RFP title on a news path is merely possible, and one on a blog
// that explains how to win is noise.
test.each([
  ['https://city.gov/notice/77', 'Roofs', 'specific opportunity'],
  ['https://firm.com/blog/roofs', 'How to win a roof RFP', 'informational/noise'],
  ['https://city.gov/bids', 'Open bids', 'routing/index page'],
  ['https://city.gov/news/roof', 'Roof RFP', 'possible opportunity'],
])('the page %s', (url, title, pageType) => {
  const { decisions } = screenPublicWebRfpRecords([{ sourceId: 'w', externalId: '1', url, title }], products);
  expect(decisions.get('w:1')?.pageType).toBe(pageType);
});
