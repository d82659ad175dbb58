/*
 * Pins down how proposals are merged into groups and how a group becomes a suggestion in the text.
 * Both tests feed changes one by one through withChange, as the stream does, so the order of the
 * lists matters.
 */
import { expect, test } from 'vitest';
import type { TailorChange } from '#shared/schemas/tailoring.ts';
import { suggestionOf, withChange } from './changeGroups.ts';

/**
 * Builds an insertion after block 'p' whose heading is the title; tests override operations for
 * other kinds.
 */
const section = (
  checkId: string,
  title: string,
  verification: TailorChange['verification'],
): TailorChange => ({
  checkId,
  summary: '',
  verification,
  operations: [{ op: 'insert_blocks', referenceId: 'p', blocks: [{ type: 'heading', content: title }] }],
});

// The first three titles differ only in case, spacing and punctuation. The two Cyrillic ones must
// stay apart: if only Latin letters counted, both would shrink to "1" and merge.
test('proposals of one section form a group that the verified one stands for', () => {
  const groups = [
    section('a', 'Data Security', 'review'),
    section('b', 'data  security!', 'verified'),
    section('c', 'Data security', 'review'),
    section('d', 'Цена 1', 'review'),
    section('e', 'Срок 1', 'review'),
    {
      ...section('f', '', 'review'),
      summary: 'Drop it',
      operations: [{ op: 'remove_blocks', ids: ['x', 'y'] }],
    },
  ].reduce(withChange, []);
  expect(groups.map(({ checkIds }) => checkIds.join(''))).toEqual(['abc', 'd', 'e', 'f']);
  expect(groups.map((group) => suggestionOf(group, []))).toMatchObject([
    {
      anchorId: 'p',
      placement: 'after',
      props: { sig: 'section:data security', preview: '## data  security!' },
    },
    {},
    {},
    { anchorId: 'x', placement: 'before', props: { sig: 'check:f', preview: 'Drop it' } },
  ]);
});

// 'night' replaces the unverified 'warranty' and resets the met ids; 'hours' then says the same
// words and joins them.
test('of two rewrites of one paragraph, only the one that is applied meets its check', () => {
  const rewrite = (checkId: string, content: string, verification: TailorChange['verification']) => ({
    ...section(checkId, '', verification),
    operations: [{ op: 'update_block', id: 'p', content }],
  });
  const groups = [
    rewrite('warranty', 'Five years of warranty.', 'review'),
    rewrite('night', 'We work at night.', 'verified'),
    rewrite('hours', 'We work at  night', 'review'),
  ].reduce(withChange, []);
  expect(groups).toMatchObject([{ change: { checkId: 'night' }, metCheckIds: ['night', 'hours'] }]);
});
