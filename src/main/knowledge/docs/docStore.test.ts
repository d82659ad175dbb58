/*
 * Runs the document store and the applicability functions against a test database. The first tests
 * cover content: a broken block document leaves the row as it was, and a write within the same
 * millisecond still renews remembered text. The others bind a document to a program, then check
 * who sees it and which scope writes are refused.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb } from '#main/db/index.ts';
import type { BlockDocument } from '#shared/documents/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  changeKnowledgeApplicability,
  getKnowledgeApplicability,
  listApplicableKnowledgeDocs,
  listProgramOriginKnowledgeDocs,
  writeKnowledgeApplicability,
} from './applicability.ts';
import { addKnowledgeDoc, requireKnowledgeDoc, setDocColumns, writeKnowledgeDocContent } from './docStore.ts';
import { knowledgeDocText } from './docText.ts';
import { InvalidKnowledgeContentError } from './storedContent.ts';

useTestDatabase();

/**
 * Only `Date` is faked, so timers still run. The real clock returns when the test ends.
 */
function holdTheClock(): void {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
}

// Three ways to be broken: JSON that is cut off, JSON text with its keys in another order and a
// bad block, and an object whose block has no id.
test.each([
  ['{"schemaVersion":1,"blocks":[{"id":', /looks like block-document JSON/],
  [' { "warnings": [], "blocks": [7], "schemaVersion": 1 }', /id-addressed block operations/],
  [
    { schemaVersion: 1, blocks: [{ type: 'paragraph' }] },
    /^Document failed schema validation: blocks\.0\.id: /,
  ],
])('a broken document is refused, not kept as prose: %j', (content, message) => {
  // Starts with a brace yet is accepted as prose, so a brace alone does not cause a refusal.
  const doc = addKnowledgeDoc({ workspaceId: 'w', title: 'Prices', content: '{"price": 4} is no document' });
  const write = () =>
    writeKnowledgeDocContent(getDb(), doc.id, { content: content as BlockDocument | string });
  expect(write).toThrow(InvalidKnowledgeContentError);
  expect(write).toThrow(message);
  // Compares the whole row, `updatedAt` included: the content is checked before the update begins.
  expect(requireKnowledgeDoc(doc.id)).toEqual(doc);
});

test('a write in the same millisecond is seen by those who remember the text', () => {
  holdTheClock();
  const doc = addKnowledgeDoc({ workspaceId: 'w', title: 'Prices', contentMigrationError: 'failed' });
  // This read fills the cache under the first `updatedAt`; without it the last expectation would
  // prove nothing.
  expect(knowledgeDocText(doc)).toBe('');
  // The clock stands still, so `timeAfter` has to add a millisecond. With an equal time the cache
  // would go on answering with the empty text.
  writeKnowledgeDocContent(getDb(), doc.id, { content: '# Vinyl\n\n**Four** dollars' });
  const written = requireKnowledgeDoc(doc.id);
  expect(written).toMatchObject({ title: 'Prices', contentFormat: 'blocknote', contentMigrationError: null });
  expect(knowledgeDocText(written)).toBe('Vinyl\nFour dollars');
});

/**
 * Knows just the programs "inbox" and "bids", which is why "gone" is refused below. `provide`
 * returns its own undo, which runs when the test ends.
 */
function boundDoc() {
  onTestFinished(
    provide(programDirectory, {
      hasProgram: (_, id) => ['inbox', 'bids'].includes(id),
      roomName: (_, id) => id,
    }),
  );
  const { id } = addKnowledgeDoc({ workspaceId: 'w', title: 'Rule' });
  return {
    workspaceId: 'w',
    targetType: 'knowledge_doc',
    targetId: id,
    scopeKey: 'program:inbox',
    usage: 'context',
  } as const;
}

test('a change of scope keeps origin and metadata, and needs the latest time', () => {
  holdTheClock();
  const target = boundDoc();
  const first = writeKnowledgeApplicability({
    ...target,
    originProgramId: 'inbox',
    sourceKey: 'k',
    metadata: { revision: 1 },
  });
  expect(listApplicableKnowledgeDocs('w', 'bids')).toEqual([]);

  // Asks for another origin on purpose: the result must still carry "inbox" and the metadata of
  // the first write.
  const change = {
    ...target,
    scopeKey: '*',
    originProgramId: 'bids',
    sourceKey: null,
    expectedUpdatedAt: first.updatedAt,
  };
  const second = changeKnowledgeApplicability(change);
  expect(second).toEqual({ ...first, scopeKey: '*', sourceKey: null, updatedAt: expect.any(String) });
  // The same change again now holds an outdated time, as the second write moved `updatedAt`
  // despite the frozen clock.
  expect(() => changeKnowledgeApplicability(change)).toThrow(
    'Knowledge scope changed. Reload before saving again.',
  );
  expect(listApplicableKnowledgeDocs('w', 'bids')).toMatchObject([
    { doc: { title: 'Rule' }, applicability: second },
  ]);

  // Switching a document off takes it from the applicable list, but the list by origin still has
  // it.
  setDocColumns(target.targetId, { active: false });
  expect(listApplicableKnowledgeDocs('w', 'inbox')).toEqual([]);
  expect(listProgramOriginKnowledgeDocs('w', 'inbox')).toHaveLength(1);
});

// Each case spoils an otherwise valid scope. In the last one no record exists yet, so an expected
// time cannot match.
test.each([
  [{ workspaceId: 'other' }, 'Knowledge item not found in this workspace.'],
  [{ targetType: 'memory_item' }, 'Knowledge item not found in this workspace.'],
  [{ scopeKey: 'program:gone' }, 'Program not found in this workspace.'],
  [{ scopeKey: '*', originProgramId: 'gone' }, 'Program not found in this workspace.'],
  [{ expectedUpdatedAt: '2026-01-01' }, 'Knowledge scope changed.'],
] as const)('a scope with %j is refused', (change, message) => {
  const target = boundDoc();
  expect(() => writeKnowledgeApplicability({ ...target, ...change })).toThrow(message);
  expect(getKnowledgeApplicability('w', 'knowledge_doc', target.targetId)).toBeNull();
});
