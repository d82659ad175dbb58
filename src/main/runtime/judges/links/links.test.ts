import { expect, test } from 'vitest';
import { STRIPPED_URL_MARKER } from '#main/tools/index.ts';
import { findUrls } from '#main/tools/index.ts';
import { auditUntraceableIdentifiers, stripUntraceableUrls, urlIdentifiers } from './auditLinks.ts';
import { findSupportedUrls } from './findSupportedUrls.ts';

test.each([
  ['https://a.org/notice/W912DY-24-R-0001/view?id=12345678#x', ['W912DY-24-R-0001', '12345678']],
  ['https://a.org/documentation/1234567', []],
])('%s names %o', (url, identifiers) => expect(urlIdentifiers(url)).toEqual(identifiers));

test('a link is traceable by its address or by what it names', () => {
  const answer =
    'https://A.org:443/x/?utm_source=mail&b=2&a=1#part https://b.org/notice/AB-1234567 https://made.up/c and https://made.up/c';
  const audit = (texts?: string[]) =>
    auditUntraceableIdentifiers(answer, ['https://a.org/x?a=1&b=2'], texts).untraceable;
  expect(audit()).toEqual(['https://b.org/notice/AB-1234567', 'https://made.up/c']);
  expect(audit(['Notice AB-1234567 closes today'])).toEqual(['https://made.up/c']);
});

test('whole links are taken out, and what is gone is reported', () => {
  const answer = 'https://x.org/a, https://x.org/a/b and https://x.org/a';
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
  expect([...findSupportedUrls([wanted, 'https://b.org/'], ['', text])]).toEqual(url ? [url] : []);
});
