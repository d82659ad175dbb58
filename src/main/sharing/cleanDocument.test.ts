/*
 * Gives serializeSharedDoc a markdown text and a block document that hold local addresses, and
 * checks what text remains and what is counted.
 */
import { expect, it } from 'vitest';
import { serializeSharedDoc } from './cleanDocument.ts';

it('takes local pictures and links out of markdown, and leaves web addresses and plain text', () => {
  // The last piece has no closing bracket, so it is not a link and must come back unchanged.
  const kept = '![logo](https://a.example/l.png) [site](https://a.example "Site") a[i](unclosed';
  const content = `![stamp](tavrin-file://s[1].png "Stamp") [terms](file:///home/ada/t.pdf) ${kept}`;
  expect(serializeSharedDoc({ title: 'T', content })).toMatchObject({
    doc: { content: `_An image was not shared._ terms ${kept}`, contentFormat: 'markdown' },
    omittedImages: 1,
  });
});

it('reaches into tables and nested blocks', () => {
  const link = { type: 'link', href: 'file:///home/ada', content: [{ type: 'text', text: 'Home' }] };
  const video = { id: 'v', type: 'video', props: { url: 'tavrin-file://home/ada' } };
  // A cell can be a bare list or an object with content; the row has one of each.
  const rows = [{ cells: [[link], { content: [link] }] }];
  const content = JSON.stringify([{ id: 't', type: 'table', content: { rows }, children: [video] }]);
  const { doc, omittedFiles } = serializeSharedDoc({ title: 'T', content });
  expect(doc.content).not.toContain('ada');
  // Three matches are "Home" from both cells and one notice for the video. A link that loses its
  // address keeps its text and is not counted, so omittedFiles is 1.
  expect([doc.content.match(/Home|A file was not shared/g)?.length, omittedFiles]).toEqual([3, 1]);
});
