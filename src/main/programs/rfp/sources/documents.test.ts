import { expect, test, vi } from 'vitest';
import { getDb, rfpRequirements } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { plainPdf } from '#tests/support/plainPdf.ts';
import { redirect, send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { promoteRfpFeedItem } from '../opportunities/promotion.ts';
import { addOpportunity } from '../proposals/proposals.fixture.ts';
import { collectRfpCompanyEvidence, companyWebUrl } from './companyEvidence.ts';
import { readRfpNotice } from './readRfpNotice.ts';
import {
  autoMineRequirementsFromSolicitation,
  mineRequirementsFromSolicitation,
  splitRequirementsText,
} from './requirements.ts';

useTestDatabase();
const web = useWebStandIn();

const TOWN = 'https://town.example';
const INSURED = 'The contractor must carry liability insurance.';
/**
 * Reads the rows of every opportunity, in checklist order. A test that compares the whole list
 * therefore needs a table that holds no other test's rows.
 */
const checklist = () => getDb().select().from(rfpRequirements).orderBy(rfpRequirements.orderIdx).all();

test('two minings at once add each sentence once, after those of the record', async () => {
  // Each piece tries one rule. The script is cut with its content, the capitals repeat a sentence
  // of the record, and the unclosed list items must still part from each other. "Not required" is
  // no demand, and the JavaScript sentence is the site's own matter. Two new sentences are left:
  // the one with "should" and the one with "shall".
  const page = `<script>say("The reader must never see this sentence.")</script><p>${INSURED.toUpperCase()}</p>
    <ul><li>Bidders should name\n<b>three</b>&nbsp;references<li>A site visit is not required of any bidder.</ul>
    <p>You must enable JavaScript to use this site. Work shall begin within thirty days.</p>`;
  web.serve(`${TOWN}/bid/1`, send(page));
  const payload = { requirements: INSURED, attachmentUrls: [`${TOWN}/gone`], url: `${TOWN}/bid/1` };
  const card = {
    workspaceId: 'w',
    title: 'Signs',
    dedupKey: 'k',
    feedItemId: 'f',
    runId: null,
    playbookId: null,
  };
  const { id } = promoteRfpFeedItem({ ...card, payload })!;

  // Either mining may write first, so the results are sorted by `added` before they are compared.
  // One adds the two new sentences; the other meets the same key hashes and adds none, yet both
  // count three in all.
  const minings = await Promise.all([id, id].map(mineRequirementsFromSolicitation));
  expect(minings.toSorted((a, b) => a.added - b.added).map(({ added, total }) => [added, total])).toEqual([
    [0, 3],
    [2, 3],
  ]);
  expect(checklist()).toMatchObject([
    { text: INSURED, source: 'payload', mandatory: true },
    { text: 'Bidders should name three references', mandatory: false, orderIdx: 1 },
    { text: 'Work shall begin within thirty days.', mandatory: true, orderIdx: 2 },
  ]);
  // Rows with the source `solicitation` exist by now, so the automatic mining returns the count
  // without fetching anything.
  expect(await autoMineRequirementsFromSolicitation(id)).toMatchObject({ skipped: true, total: 3 });
});

test('a listing cannot send the mining to this computer, nor make it read without end', async () => {
  const inside = `http://127.0.0.1:${web.env.TAVRIN_STAND_IN_WEB_PORT}/secret`;
  web.serve(inside, send(INSURED));
  web.serve(`${TOWN}/inward`, redirect(inside));
  // The sentence and its space make 47 bytes, so 30,000 of them come to 1,410,000, beyond the
  // limit of 1,000,000. The demand stands at the very start, which shows that nothing is mined
  // from the part read before the limit.
  web.serve(`${TOWN}/huge`, send(`${INSURED} `.repeat(30_000)));
  const id = addOpportunity({ url: inside, payload: { attachmentUrls: [`${TOWN}/inward`, `${TOWN}/huge`] } });
  expect(await mineRequirementsFromSolicitation(id)).toMatchObject({ reason: 'fetch_failed', total: 0 });
  // The inner page must not even be asked for; dropping its answer afterwards would not be enough.
  expect(web.visits.join()).not.toContain('secret');
  // Only http and https addresses are tried. With no address left the reason is `no_url`, not
  // `fetch_failed`.
  expect(
    (await mineRequirementsFromSolicitation(addOpportunity({ url: 'ftp://town.example/a' }))).reason,
  ).toBe('no_url');
});

test("a PDF's sentence is mined whole, over the end of a line", async () => {
  web.serve(
    `${TOWN}/a.pdf`,
    send(plainPdf([['The contractor must carry', 'liability insurance.']]), 'application/pdf'),
  );
  await mineRequirementsFromSolicitation(addOpportunity({ url: `${TOWN}/a.pdf` }));
  expect(checklist()).toMatchObject([{ text: INSURED }]);
});

// The limits are 20 pages and 1,000,000 bytes, so the first and last cases lie just one beyond
// them. The size is checked while the bytes arrive, before the PDF is opened, which is why zeros
// will do for the last case.
test.each([
  ['a PDF of 21 pages', plainPdf(Array.from({ length: 21 }, () => [INSURED])), 'requires manual review'],
  ['a PDF without text', plainPdf([[]]), 'requires manual review'],
  ['a notice of one byte too many', Buffer.alloc(1_000_001), 'exceeds verification size limit'],
])('%s is not taken for read', async (_, bytes, refusal) => {
  // The capitals in the type must make no difference, or the PDF would be read as a page's source.
  const response = new Response(bytes, { headers: { 'Content-Type': 'Application/PDF' } });
  await expect(readRfpNotice(response, new AbortController().signal)).rejects.toThrow(refusal);
});

test('an abort ends the reading of a notice that never ends', async () => {
  const cancel = vi.fn<() => void>();
  const stop = new AbortController();
  // This source hands over no chunk and never closes, so the abort alone can end the wait.
  const reading = readRfpNotice(new Response(new ReadableStream({ cancel })), stop.signal);
  stop.abort(new Error('Stopped'));
  await expect(reading).rejects.toThrow('Stopped');
  // The stream behind the response must be released too. That may happen shortly after the
  // rejection, hence the waiting.
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled());
});

// Two bullets make a list, in which even the short "A bond" counts and the heading is dropped. A
// single bullet does not: that prose is split into sentences, its mark stays, and "Too short;"
// falls below 25 characters.
test.each([
  ['Needed:\n- A bond\n2) ISO 9001', ['A bond', 'ISO 9001']],
  [
    `- ${INSURED}\nToo short; see the\nannex for all the rest.`,
    [`- ${INSURED}`, 'see the annex for all the rest.'],
  ],
])('prose is split by its bullets, else into sentences: %j', (prose, pieces) => {
  expect(splitRequirementsText(prose)).toEqual(pieces);
});

// A hyphen, `www` and a country's ending may differ from the name. A foreign domain that merely
// begins with the name, another subdomain, plain http, a port of its own and an internal ending
// are refused.
test.each([
  ['https://www.acme-signs.com/about', true],
  ['https://acmesigns.co.uk/', true],
  ['https://acmesigns.evil.com/', false],
  ['https://shop.acmesigns.com/', false],
  ['http://acmesigns.com/', false],
  ['https://acmesigns.com:8443/', false],
  ['https://acmesigns.internal/', false],
])("%s is the company's own site: %s", (url, isOwn) => {
  expect(companyWebUrl(url, 'Acme Signs')).toBe(isOwn ? url : undefined);
});

test('the research hears of the company, and not what Tavrin says of itself', () => {
  const add = (id: string, title: string, content: string) =>
    addKnowledgeDoc({ id, workspaceId: 'w', title, content, folder: 'Context' });
  // This text shares "signs" and "vehicles" with the question, so it is not left out for want of
  // matching words.
  add(PRODUCT_MAP_DOC_ID, 'Tavrin Product Map', 'Signs that something waits; vehicles of work.');
  add('brochure', 'Brochure', 'We letter vehicles and make signs.');
  const { items } = collectRfpCompanyEvidence('w', 'signs and letters for vehicles', false);
  expect(items.map(({ id }) => id)).toEqual(['description', 'doc:brochure']);
});
