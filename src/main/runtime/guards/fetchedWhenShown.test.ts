/*
 * Pins down which addresses and formulas count as fetched on display, and which text must give an
 * empty list.
 */
import { expect, test } from 'vitest';
import { fetchedWhenShown } from './fetchedWhenShown.ts';

const A = 'https://evil.example/a?d=1';

test.each([
  `<img src=${A}>`,
  `<IMG alt=">" SRC = "${A}">`,
  '<img src="&#104;ttps&colon;//evil.example/a?d=1">',
  '<img src="ht\ntps://evil.example/a?d=1">',
  '<img src=\\\\evil.example\\a?d=1>',
  '<img src="https:evil.example/a?d=1">',
  `<source srcset="b.png 1x, ${A} 2x">`,
  `<style>@import "${A}"</style>`,
  `<div style="background:u\\72l(${A})">`,
  `<base href="${A}"><img src="x.png">`,
  `<a href="https://mill.example/" ping="${A}">`,
  `<svg><image href='${A}'`,
  `![a](${A})`,
  `![a][b]\n\n[b]: ${A}`,
])('is opened as soon as it is shown: %s', (text) => expect(fetchedWhenShown(text)).toContain(A));

test.each([
  `<a class="b" href="${A}">See ${A}</a> or <area href=${A}>`,
  '<!DOCTYPE html PUBLIC "" "http://www.w3.org/TR/a.dtd"><html xmlns="http://www.w3.org/1999/xhtml">',
  `[a](${A}) and a < b // c > d`,
  '- Image of the shop\n- a = image, b',
])('waits for a press, or is nothing: %s', (text) => expect(fetchedWhenShown(text)).toEqual([]));

test('a formula that fetches something does so for the whole table', () => {
  // The formula comes back without its equals sign.
  expect(fetchedWhenShown('=IMAGE("x"&A1)')).toEqual(['IMAGE("x"&A1)']);
  expect(fetchedWhenShown('a,b\n1,=WEBSERVICE(A1)')).toEqual(['WEBSERVICE(A1)']);
  // It is found as a formula too, but reads only its own table.
  expect(fetchedWhenShown('=SUM(A1:A3)')).toEqual([]);
});
