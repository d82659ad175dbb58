/*
 * Checks how answers of connections are read: JSON and error texts out of content blocks, and
 * resources through the read tool. Tables pair an input with its result, and
 * `mcpBridge.readResource` is mocked, so no connection is needed.
 */
import { expect, test, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { readResourceTool } from './resourceTools.ts';
import { mcpErrorText, readMcpJsonContent } from './resultContent.ts';

const text = (content: string) => ({ type: 'text', text: content });

// Surrounding blanks are fine, but plain `null`, broken JSON, a second block or a bare string give
// no data.
test.each<[unknown, unknown]>([
  [[text(' [1, 2] ')], [1, 2]],
  [[text('{}')], {}],
  [[text('{broken')], undefined],
  [[text('null')], undefined],
  [[text('{}'), text('{}')], undefined],
  ['{}', undefined],
])('the data in %j is %j', (content, expected) =>
  expect(readMcpJsonContent(content)).toEqual(expected === undefined ? undefined : { value: expected }),
);

test.each<[unknown, string]>([
  [[text('a'), { type: 'image' }, text(''), text('b')], 'a\nb'],
  ['Gone', 'Gone'],
  [[], 'The tool reported an error.'],
])('%j says %j', (content, expected) => expect(mcpErrorText(content)).toBe(expected));

const base64 = (bytes: string | number[]) => Buffer.from(bytes as string).toString('base64');
// Thirteen characters are cut at 10, while exactly ten are not. A limit of 0 still gives the whole
// text. Three bytes that are not UTF-8 count as 4 base64 characters.
test.each<[object, number, object]>([
  [{ text: '0123456789abc' }, 10, { content: '0123456789', truncated: true }],
  [{ text: '0123456789' }, 10, { content: '0123456789', truncated: false, mimeType: null }],
  [{ text: 'all', uri: 'x://own', mimeType: 'text/plain' }, -1, { uri: 'x://own', mimeType: 'text/plain' }],
  [{ blob: base64('Grüße') }, 0, { content: 'Grüße' }],
  [{ blob: base64([0xff, 0xd8, 0xff]) }, 0, { content: '[Binary content, 4 base64 characters]' }],
])('reads the resource %j', async (item, max_chars, expected) => {
  const readResource = vi.spyOn(mcpBridge, 'readResource');
  // The empty uri forces the fallback to the requested one unless a case sets its own; the second
  // item must be ignored.
  readResource.mockResolvedValueOnce([
    { uri: '', ...item },
    { uri: 'second', text: '' },
  ] as never);
  const input = { connection_id: 'c', uri: 'x://1', max_chars };
  expect(await readResourceTool.execute(input, {} as ToolExecutionContext)).toMatchObject({
    uri: 'x://1',
    ...expected,
  });
});
