/*
 * Pins the rules for links, agency names, titles, deadlines and non-bid notices with small tables
 * of inputs and expected results. The functions are called directly, without mocks; only the test
 * of fetched evidence depends on the current time.
 */
import { expect, test } from 'vitest';
import { nonBidNotice, parseDeadline } from './noticeChecks.ts';
import { officialNoticeUrl, originalRfpLocator, verifiedNoticeUrl } from './noticeLinks.ts';
import { displayAgency, presentRfpOpportunity, specificRfpTitle } from './presentOpportunity.ts';

// Each row holds an address, its official form or null, and whether it can serve as the page of
// one notice. The two answers are independent: a portal page may pass the second and fail the
// first, and a list passes once its query names a notice.
test.each([
  ['https://city.gov/bids/7?z=1&utm_source=x&a=2#top', 'https://city.gov/bids/7?a=2&z=1', true],
  ['https://city.gov/Bids/', null, false],
  ['https://city.gov.evil.com/n/7', null, true],
  ['https://www.co.marin.ca.us/n/7', 'https://www.co.marin.ca.us/n/7', true],
  ['https://co.marin.tx.us/n/7', null, true],
  ['http://city.gov/n/7', null, false],
  ['https://me@city.gov/n/7', null, false],
  ['https://portal.com/bids?bidId=7', null, true],
  ['https://portal.com/search/7?id=7', null, false],
  ['https://10.0.0.1/n/7', null, false],
])('%s', (url, official, isLocator) => {
  expect([officialNoticeUrl(url), originalRfpLocator(url) !== null]).toEqual([official, isLocator]);
});

// The base page meets every condition, and each change below breaks just one, so a failure points
// to the condition that was lost.
test('only a fresh official page, fetched for that purpose, proves a link to a portal', () => {
  const portal = 'https://portal.com/p/7';
  const fetchedAt = new Date().toISOString();
  const page = {
    sourceTool: 'rfp_verify',
    url: 'https://city.gov/n/7',
    fetchedAt,
    content: `[Bid](${portal}#a)`,
  };
  // The link carries "#a", yet it proves the address because fragments are dropped on both sides.
  expect(verifiedNoticeUrl(portal, [page])).toBe(portal);
  // Twenty-five hours is just past the limit of 24. The last change links to "/p/77", which shows
  // that addresses must be equal and not merely start alike.
  for (const change of [
    { sourceTool: 'fetch_web' },
    { url: 'https://blog.com/n/7' },
    { fetchedAt: new Date(Date.now() - 25 * 3_600_000).toISOString() },
    { content: `[Bid](${portal}7)` },
  ]) {
    expect(verifiedNoticeUrl(portal, [{ ...page, ...change }])).toBeNull();
  }
});

// The first address fails on its protocol, the second only because its host is an aggregator.
test.each(['javascript:alert(1)', 'https://www.highergov.com/sl/7'])('%s is shown by no field', (url) => {
  const shown = presentRfpOpportunity({ title: 'Roof', agency: null, url, payload: { url } });
  expect(shown).toMatchObject({ url: null, payload: { url: null, sourceLinkKind: 'unavailable' } });
});

// A third part such as "IMR" is ignored, and a part that begins with an office code is dropped
// whole. "St. Paul" stays because a space follows its stop.
test.each([
  [
    'INTERIOR, DEPARTMENT OF THE.NATIONAL PARK SERVICE.IMR',
    'National Park Service, Department of the Interior',
  ],
  ['DEPT OF DEFENSE.W912DY HUNTSVILLE', 'Dept of Defense'],
  ['U.S. Army Corps of Engineers', 'US Army Corps of Engineers'],
  ['City of St. Paul', 'City of St. Paul'],
])('the agency %s', (agency, shown) => expect(displayAgency(agency)).toBe(shown));

test('a bare title gives way to the one that the text names', () => {
  // "Solicitation" also counts as a label here, but what follows it begins with "Type" and is
  // skipped. The next label gives the title, which "Due" cuts off.
  const text = '**Solicitation Type:** RFP. **Project Title:** Library roof repair Due March 5';
  expect(specificRfpTitle('Request for Proposals 26-01', [text])).toBe('Library roof repair');
  expect(specificRfpTitle('Roofing', [text])).toBe('Roofing');
});

// The offset of six hours moves 20:00 into the next day in UTC.
test.each([
  ['March 5, 2026', '2026-03-05'],
  ['March 5, 2026, 14:00 UTC', '2026-03-05T14:00:00.000Z'],
  ['2026-03-05T20:00-06:00', '2026-03-06T02:00:00.000Z'],
  ['Mar 5, 2026', null],
  ['2026-02-30', null],
  ['2026-03-05T14:00', null],
])('the deadline %s', (text, parsed) => expect(parseDeadline(text)).toBe(parsed));

test("a notice's type counts before its title", () => {
  // "Conference" alone would mark this as an event.
  expect(nonBidNotice({ type: 'Solicitation', title: 'Conference room chairs' })).toBe(false);
  expect(nonBidNotice({ title: 'Industry Day: roofs' })).toBe(true);
});
