/*
 * Pins how typed lists of websites become bare host names, and which addresses have a host at all.
 */
import { expect, it } from 'vitest';
import { hostOfUrl, parseAllowedHosts } from './webHosts.ts';

// Just one leading dot is removed, so "..x.example" keeps its second; a lone "/" becomes empty and
// is dropped.
it.each([
  [
    'https://me@Shop.Example:8080/a?b#c, *.news.example; .wiki.example.',
    ['shop.example', 'news.example', 'wiki.example'],
  ],
  ['a.example\nb.example a.example', ['a.example', 'b.example']],
  ['..x.example ,; /', ['.x.example']],
  ['', []],
  [null, []],
])('reads the websites in %j', (text, hosts) => expect(parseAllowedHosts(text)).toEqual(hosts));

it.each([
  ['https://Shop.example:8080/a', 'shop.example'],
  ['mailto:ines@shop.example', undefined],
  ['shop.example', undefined],
])('finds the host of %s', (address, host) => expect(hostOfUrl(address)).toBe(host));
