/*
 * Pins down which links of an answer count as made up, how they are taken out, and how an address
 * is recognised when a text writes it differently. The tables pair one address or text with its
 * expected result. The last one runs findUrls and findSupportedUrls on the same texts, because the
 * quicker search must agree with the full one.
 */
import { expect, test } from 'vitest';
import { STRIPPED_URL_MARKER } from '#main/tools/index.ts';
import { findUrls } from '#main/tools/index.ts';
import { auditUntraceableIdentifiers, stripUntraceableUrls, urlIdentifiers } from './auditLinks.ts';
import { findSupportedUrls } from './findSupportedUrls.ts';

// Hyphens do not split a token, so the notice number stays whole. "12345678" just reaches the
// minimum of 8 characters, "1234567" misses it, and "documentation" is long enough but has no
// digit.
test.each([
  ['https://a.org/notice/W912DY-24-R-0001/view?id=12345678#x', ['W912DY-24-R-0001', '12345678']],
  ['https://a.org/documentation/1234567', []],
])('%s names %o', (url, identifiers) => expect(urlIdentifiers(url)).toEqual(identifiers));

test.each([
  // Known by heart, though pages of these sites were read.
  ['https://tax.ohio.gov/business/ohio-business-taxes/sales-and-use', false],
  ['https://codes.ohio.gov/ohio-revised-code/section-5739.12', false],
  ['https://www.irs.gov/pub/irs-pdf/f1040sc.pdf', false],
  ['https://www.google.com/maps/@40.7127753,-74.0059728,15z', false],
  ['https://www.google.com/maps/search/?api=1&query=350+Fifth+Avenue+New+York+10118', false],
  ['https://sam.gov/search/?index=opp', false],
  // Given by a tool, in another form, or named by one or by the owner.
  ['https://SAM.gov:443/opp/8f3a2c91b7e84d0f/view/?utm_source=mail#top', false],
  ['https://sam.gov/notice/W912DY-24-R-0001', false],
  ['https://sam.gov/search/?naics=541511', false],
  // Nothing of such a site was read.
  ['https://shop.example/products/48213377', false],
  ['https://sam.gov/opp/4b1f0c3e9d8a4762/view', true],
  ['https://sam.gov/notice/W912DY-24-R-0002', true],
  ['https://www.irs.gov/notice/48213377', true],
])('the link %s looks made up: %s', (url, isMadeUp) => {
  // These texts also settle which sites count as read: irs.gov appears only as the agency
  // "IRS.gov", and shop.example not at all.
  const read = [
    'Notice W912DY-24-R-0001 closes today, see www.google.com and https://codes.ohio.gov/',
    '{"source":"https://tax.ohio.gov/","agency":"IRS.gov"}',
  ];
  const given = ['https://sam.gov/opp/8f3a2c91b7e84d0f/view'];
  // The link stands there twice, once before a full stop, and must be reported once and without
  // the stop.
  const { untraceable } = auditUntraceableIdentifiers(`See ${url} or ${url}.`, given, read, ['NAICS 541511']);
  expect(untraceable).toEqual(isMadeUp ? [url] : []);
});

test('whole links are taken out, and what is gone is reported', () => {
  const answer = 'https://x.org/a, https://x.org/a/b and https://x.org/a';
  // The longer address begins with the one to be removed and must survive whole.
  expect(stripUntraceableUrls(answer, ['https://x.org/a', 'https://x.org/c'])).toEqual({
    content: `${STRIPPED_URL_MARKER}, https://x.org/a/b and ${STRIPPED_URL_MARKER}`,
    stripped: ['https://x.org/a'],
    skipped: ['https://x.org/c'],
  });
});

test.each([
  ['https://a.org/x?b=2&amp;a=1', 'https://a.org/x?a=1&b=2'],
  ['"HTTPS://A.org:443/x/"', 'https://a.org/x'],
  ['(https://a.org/%7Eada/caf\u00e9).', 'https://a.org/~ada/caf%C3%A9'],
  ['İ see https://a.org.', 'https://a.org/'],
  ['https://a.org/x?q=a,b&utm_source=z', 'https://a.org/x?q=a%2Cb'],
  ['https://www.a.org/x https://a.org/x/y https://a.org/x?id=2', null],
])('the text %s holds %s', (text, url) => {
  const wanted = url ?? 'https://a.org/x';
  expect(findUrls(text).has(wanted)).toBe(url !== null);
  // The address on b.org is in none of the texts and must not turn up, and the empty text before
  // the real one must not end the search.
  expect([...findSupportedUrls([wanted, 'https://b.org/'], ['', text])]).toEqual(url ? [url] : []);
});
