/*
 * Runs a table of addresses through the web page check; the blob and javascript rows contain an
 * https address, yet only the leading scheme counts.
 */
import { expect, test } from 'vitest';
import { isExternalWebUrl } from './externalUrl.ts';

test.each([
  ['https://example.com/a?b#c', true],
  ['HTTP://localhost:3000', true],
  ['mailto:a@b.example', false],
  ['file:///etc/passwd', false],
  ['javascript:alert("https://example.com")', false],
  ['tavrin://oauth/callback', false],
  ['blob:https://example.com/1', false],
  ['example.com', false],
])('%s is a web page: %s', (url, expected) => {
  expect(isExternalWebUrl(url)).toBe(expected);
});
