/*
 * Pins down how addresses are normalised, found in running text, matched and taken out again. The
 * cases lean on each other: finding and stripping both cut an address from its sentence and
 * compare normalised forms, while the last two tests hold the looser search for addresses without
 * a scheme to the same idea of what an address is.
 */
import { expect, test } from 'vitest';
import { normalizeUrl } from './normalizeUrl.ts';
import {
  findUrls,
  holdsAddress,
  holdsLongerAddress,
  STRIPPED_URL_MARKER,
  stripUrl,
  websiteOf,
  websitesMadeUpIn,
} from './urlsInText.ts';

// The root keeps its slash, other paths lose a final one. %7e becomes a plain tilde, whereas
// %c3%a9 only gets capitals. Three tracking parameters in a row show that none is skipped while
// others are deleted.
test.each([
  ['HTTPS://Example.ORG:443/a/?utm_source=x&b=2&a=1&fbclid=9#part', 'https://example.org/a?a=1&b=2'],
  ['http://example.org:80/', 'http://example.org/'],
  ['https://example.org/%7euser/%c3%a9?q=a%20b', 'https://example.org/~user/%C3%A9?q=a+b'],
  ['https://example.org/x?utm_a=1&utm_b=2&utm_c=3', 'https://example.org/x'],
  ['Not an Address', 'not an address'],
])('%s is written as %s', (raw, expected) => expect(normalizeUrl(raw)).toBe(expected));

test('finds addresses as a reader sees them', () => {
  const text = `See [the page](https://a.org/wiki/Foo_(bar)), (https://b.org/x). Or https://c.org/y?a=1&amp;b=2!
    {"link":"https://d.org/z\\nnext"} https://... and <https://e.org>`;
  expect([...findUrls(text)]).toEqual([
    'https://a.org/wiki/Foo_(bar)',
    'https://b.org/x',
    'https://c.org/y?a=1&b=2',
    'https://d.org/z',
    'https://e.org/',
  ]);
});

test('takes an address out however it is written, and leaves longer ones whole', () => {
  const text = 'https://A.org/x/?utm_source=m, https://a.org/x and https://a.org/x/more (https://a.org/x).';
  const marker = STRIPPED_URL_MARKER;
  expect(stripUrl(text, 'https://a.org/x')).toBe(
    `${marker}, ${marker} and https://a.org/x/more (${marker}).`,
  );
});

// § stands for the marker. A label that was itself the address yields one marker, not two, and a
// picture inside a link may lose its address while the link around it stays, or the reverse.
test.each([
  ['![chart](https://a.org/x) [the "bid"](<https://a.org/x> "Bid")', 'chart § the "bid" §'],
  ['![](https://a.org/x) [https://a.org/x](https://a.org/x)', '§ §'],
  ['[![logo](https://a.org/x)](https://b.org)', '[logo §](https://b.org)'],
  ['[![logo](https://b.org/l.png)](https://a.org/x)', '![logo](https://b.org/l.png) §'],
])('leaves the words of a link, and no broken Markdown: %s', (text, left) => {
  expect(stripUrl(text, 'https://a.org/x')).toBe(left.replaceAll('§', STRIPPED_URL_MARKER));
});

// Both functions have patterns of their own, which must agree: an address that one finds needs its
// website noted by the other. A host without a dot, such as intranet, counts only with its scheme.
test.each([
  ['https://mill.example/a?d=1', 'See https://mill.example/a?d=1.'],
  ['https://mill.example/a?d=1', 'Flour:\nmill.example/a?d=1'],
  ['https://mill.example./a?d=1', 'https://mill.example./a?d=1'],
  ['https://www.mill.example/a', 'www.mill.example/a'],
  ['https://b.example/a', 'https://mill.example/x,b.example/a'],
  ['https://[2001:db8::1]/a', 'https://[2001:db8::1]/a'],
  ['https://intranet/a', 'https://intranet/a'],
])('whatever finds %s in a text also notes whose address it is', (url, text) => {
  expect(holdsAddress(text, url)).toBe(true);
  expect(websitesMadeUpIn(text, () => false)).toContain(websiteOf(url));
});

test('an address that only shows once the text is drawn is one too, and no part of a word is', () => {
  expect(websitesMadeUpIn('mill\\.example/a and m**ill**.example/b', () => false)).toContain('mill.example');
  expect(holdsAddress('this and/or that', 'https://and/or')).toBe(false);
  const found = 'See https://mill.example/flour/rye?id=7';
  expect(holdsLongerAddress(found, 'https://mill.example/flour')).toBe(true);
  // The path is compared by whole folders: /fl/ does not begin /flour/rye.
  expect(holdsLongerAddress(found, 'https://mill.example/fl')).toBe(false);
});
