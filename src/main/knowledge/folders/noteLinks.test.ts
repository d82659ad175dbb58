/*
 * Checks in two steps how links between notes are read and counted: first which targets the parser
 * finds in a text, then what they lead to among four notes, of which only Home has any content.
 */
import { expect, test } from 'vitest';
import { parseNoteLinks, resolveNoteLinks } from './noteLinks.ts';

test.each([
  ['[[Mill|the mill]] [[mill]] ![[Plan]] [[ |x]]', ['Mill', 'Plan'], []],
  ['````\n[[a]]\n```\n[[b]]\n````\r\n[[c]] `[[d]]` ``[[e]]``\n~~~\n[[f]]', ['c'], []],
  [
    '[a](a%20b.md#top "Title") [b](<c d.MD>) [c](100%.md) [d](A%20B.md#top)',
    [],
    ['a b.md#top', 'c d.MD', '100%.md'],
  ],
  ['[a](https://x.example/a.md) [b](//x/a.md) [c](#a.md) ![d](logo.png) [e](.md)', [], []],
])('the links of %j', (text, wikilinks, mdLinks) => {
  expect(parseNoteLinks(text)).toEqual({ wikilinks, mdLinks });
});

// "Prices" is found by file name and "The price list" by title; both are the same note, so they
// make one connection.
test.each([
  ['[[b/Mill]] [x](../b/mill.md) [[Home]]', 1, 0],
  ['[x](mill.md)', 1, 0],
  ['[[Mill]]', 0, 1],
  ['[[Prices#Flour]] [[The price list]]', 1, 0],
  ['[[Home]] [[#Top]]', 0, 0],
  ['[[Nowhere]] [[nowhere]] [x](../../out.md)', 0, 2],
])('%j makes %i connections and %i dead ends', (content, connectionCount, unresolvedLinkCount) => {
  // The blank folder and the two missing ones count as the general folder, which with "a" makes
  // two.
  const statistics = resolveNoteLinks([
    { id: '1', title: 'Home', sourcePath: 'a/home.md', folder: 'a', content },
    { id: '2', title: 'Mill', sourcePath: 'a/mill.md', folder: 'a' },
    { id: '3', title: 'Other mill', sourcePath: 'b/mill.md', folder: ' ' },
    { id: '4', title: 'The price list', sourcePath: 'prices.md' },
  ]);
  const connectedNoteCount = connectionCount * 2;
  expect(statistics).toEqual({
    noteCount: 4,
    folderCount: 2,
    connectionCount,
    connectedNoteCount,
    unresolvedLinkCount,
  });
});
