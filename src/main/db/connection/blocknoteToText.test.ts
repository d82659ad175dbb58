/*
 * Runs `blocknote_to_text` in SQL on an in-memory connection, so its registration is tested along
 * with its result.
 */
import { expect, it } from 'vitest';
import { openDatabaseConnection } from './openDatabaseConnection.ts';

const document = JSON.stringify({
  schemaVersion: 1,
  blocks: [
    {
      id: 'a',
      type: 'paragraph',
      props: {},
      content: [{ type: 'text', text: 'Hello', styles: {} }],
      children: [],
    },
  ],
});

// The same document gives `Hello` as `blocknote` but comes back unchanged as `machine`. Null and 5
// are no strings, so they give an empty one.
it.each([
  ['a stored document', document, 'blocknote', 'Hello'],
  ['markdown', '# Hello', 'markdown', '# Hello'],
  ['a document in another format', document, 'machine', document],
  ['a text that is no document', '{"blocks":1}', 'blocknote', '{"blocks":1}'],
  ['nothing', null, 'blocknote', ''],
  ['a number', 5, 'markdown', ''],
])('reads %s in SQL', (_case, content, format, text) => {
  const { sqlite } = openDatabaseConnection(':memory:');
  expect(sqlite.prepare('SELECT blocknote_to_text(?, ?)').pluck().get(content, format)).toBe(text);
});
