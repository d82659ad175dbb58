import { expect, onTestFinished, test, vi } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { markdownOf, NewArtifactSchema, parseDocumentJson } from '#shared/documents/index.ts';
import { localDate } from '#shared/localDate.ts';
import type { TailorChange, TailorCheck } from '#shared/schemas/tailoring.ts';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  createArtifact,
  createComplianceMatrix,
  createTailorClone,
  requireArtifact,
  tailorAnalyze,
  tailorApplyChange,
  tailorApplyChanges,
  tailorStream,
} from '../index.ts';
import { chunkRequirements, mergeChecks } from './analyzeRequirements.ts';

useTestDatabase();
const removesNothing = {
  summary: '',
  verification: 'review',
  operations: [{ op: 'remove_blocks', ids: ['x'] }],
};
useModelStandIns({
  // JSON escapes line breaks, so they are turned back into real ones for ^ to match at a line
  // start. After CHECK: only the next line counts, so the word further down does not spoil another
  // check's answer.
  answer: (request) =>
    /^REQUIREMENTS:[^]*unusable|^CHECK:\n.*unusable/m.test(
      JSON.stringify(request.body).replaceAll('\\n', '\n'),
    )
      ? [JSON.stringify(removesNothing)]
      : answerFriendly(request),
});

const workspaceId = 'w';
const check = (id: string, more: Partial<TailorCheck> = {}): TailorCheck => ({
  id,
  label: id,
  text: `Says ${id}`,
  targetSection: `About ${id}`,
  blocking: true,
  coverage: 'failing',
  autoCheckable: false,
  status: 'pending',
  regenCount: 0,
  ...more,
});
/**
 * Becomes two blocks, a heading and a paragraph; the last test counts on that when it picks blocks
 * by position.
 */
const addBase = () =>
  createArtifact(
    NewArtifactSchema.parse({
      workspaceId,
      name: 'Quote',
      type: 'document',
      content: '## Price\n\nNine hundred',
    }),
  ).id;
function tailored(...checks: TailorCheck[]) {
  const baseArtifactId = addBase();
  const provenance = { baseArtifactId, requirementsSources: [], checks, createdAt: '' };
  return createTailorClone({ baseArtifactId, name: 'Copy', provenance }).id;
}
const textOf = (id: string) => markdownOf(requireArtifact(id).content, 'blocknote');

test.each([1000, 9000, 40_000])('no word of %i is left out of the twelve chunks', (length) => {
  const words = Array.from({ length }, (_, at) => `word${at}`);
  // Every 300th word opens a new line, so 9000 words make 30 such sections, which must share the
  // twelve chunks.
  const chunks = chunkRequirements(
    words.map((word, at) => (at % 300 ? word : `\nSection ${word}`)).join(' '),
  );
  const kept = new Set(chunks.flatMap((chunk) => chunk.split(/\s+/)));
  expect(words.filter((word) => !kept.has(word))).toEqual([]);
  expect(chunks.length).toBeLessThanOrEqual(12);
});

test('equal checks become the stricter one, labels stay unique, and the cap spares must-haves', () => {
  const groups = [
    [
      check('L-1', { text: 'Is insured.', blocking: false, coverage: 'passing' }),
      check('R-1', { text: '≤ 5 days', blocking: false }),
    ],
    [check('L-2', { text: 'is  INSURED', coverage: 'partial' }), check('L-1', { text: '≥ 5 days' })],
  ];
  // "Is insured." and "is  INSURED" differ only in case, spacing and full stop, so they become
  // one, blocking and partial. The two "5 days" differ in their sign and stay apart; the second
  // comes with L-1, which is taken, and gets R-2.
  expect(mergeChecks(groups)).toMatchObject([
    { label: 'L-1', blocking: true, coverage: 'partial' },
    { label: 'R-1' },
    { label: 'R-2' },
  ]);
  // Three checks for two places: the optional "≤ 5 days" goes, though it stands before the
  // blocking "≥ 5 days".
  expect(mergeChecks(groups, 2).map(({ text }) => text)).toEqual(['Is insured.', '≥ 5 days']);
});

test('an analysis says when a part or a check was dropped, and fails when nothing was read', async () => {
  const analyse = (requirementsText: string) =>
    tailorAnalyze({ baseArtifactId: addBase(), workspaceId, requirementsText });
  expect(await analyse('Nine hundred\nA warranty')).toMatchObject({
    incomplete: false,
    checks: [{ coverage: 'passing' }, { coverage: 'failing' }],
  });
  // The second section is 6300 characters long and must land in a part of its own: in one part
  // with the warranty, its bad answer would lose both.
  expect(await analyse(`# A warranty\n# ${'unusable '.repeat(700)}`)).toMatchObject({
    incomplete: true,
    checks: [{ text: '# A warranty' }],
  });
  expect((await analyse(Array.from({ length: 501 }, (_, at) => `Has ${at}`).join('\n'))).incomplete).toBe(
    true,
  );
  await expect(analyse('unusable')).rejects.toThrow('could not be used');
});

test('what one section must say is proposed as one change', async () => {
  const artifactId = tailored(
    check('name', { targetSection: 'Price' }),
    check('date', { targetSection: '1. price' }),
    check('warranty'),
  );
  const events = await Array.fromAsync(tailorStream({ artifactId }));
  const changes = events.flatMap((event) => (event.type === 'change-ready' ? [event.change] : []));
  // checkId leads the change and checkIds names the others it serves. The sections match although
  // one is numbered and in lower case.
  expect(changes.map(({ checkId, checkIds }) => [checkId, ...(checkIds ?? [])].join(' ')).toSorted()).toEqual(
    ['name date', 'warranty'],
  );
  const { checks } = tailorApplyChanges({ artifactId, changes });
  expect(checks.every(({ status }) => status === 'passed')).toBe(true);
});

test('only changes that fit are proposed, and only checks whose whole change applied become compliant', async () => {
  const artifactId = tailored(
    check('a', { text: 'One | two\nthree' }),
    check('twin', { status: 'open' }),
    check('unusable'),
    check('b', { status: 'presumed' }),
    check('off', { status: 'dismissed' }),
  );
  const events = await Array.fromAsync(tailorStream({ artifactId }));
  expect(events.at(-1)).toEqual({ type: 'done', failed: 1 });
  const changes = events.flatMap((event) => (event.type === 'change-ready' ? [event.change] : []));
  expect(changes.map(({ checkId }) => checkId).toSorted()).toEqual(['a', 'twin']);

  const id = parseDocumentJson(requireArtifact(artifactId).content).blocks[1]?.id;
  // The first operation would work, but the second names a block that does not exist. "Nine
  // hundred" is still expected below, so the removal must not outlast the failure.
  const half: TailorChange = {
    checkId: 'unusable',
    checkIds: ['b'],
    summary: '',
    verification: 'review',
    operations: [
      { op: 'remove_blocks', ids: [id] },
      { op: 'update_block', id: 'gone', content: 'New' },
    ],
  };
  expect(() => tailorApplyChange({ artifactId, change: half })).toThrow(
    'Change failed: update_block: no block',
  );
  expect(() => tailorApplyChanges({ artifactId, changes: [half] })).toThrow('None of the changes applied.');
  // All four ids are offered as passed, but only those of the change that applied become so: a,
  // and twin through checkIds.
  const { checks, focusBlockIds } = tailorApplyChanges({
    artifactId,
    changes: [half, { ...changes.find(({ checkId }) => checkId === 'a')!, checkIds: ['twin'] }],
    passCheckIds: ['a', 'twin', 'unusable', 'b'],
  });
  expect(checks.map(({ status }) => status)).toEqual([
    'passed',
    'passed',
    'pending',
    'presumed',
    'dismissed',
  ]);
  expect(textOf(artifactId)).toMatch(/Nine hundred\s+## About a/);
  const { blocks } = parseDocumentJson(requireArtifact(artifactId).content);
  expect(focusBlockIds).toEqual(blocks.slice(2).map((block) => block.id));

  // Before 11:00 UTC it is still the day before in Pago Pago, eleven hours behind; from then on it
  // is already the next day in Kiritimati, fourteen ahead.
  const home = process.env.TZ;
  onTestFinished(() => void vi.stubEnv('TZ', home));
  // Where it is another day than in UTC.
  vi.stubEnv('TZ', new Date().getUTCHours() < 11 ? 'Pacific/Pago_Pago' : 'Pacific/Kiritimati');
  const matrix = textOf(createComplianceMatrix(artifactId).id);
  expect(matrix).toContain(`Generated ${localDate(new Date())}.`);
  expect(matrix).toContain('5 requirements — 2 compliant, 0 to verify, 2 outstanding.');
  // A bare pipe would end the cell and a line break the row, so the one is escaped and the other
  // becomes a space.
  expect(matrix).toContain('| a | One \\| two three | — | About a | Compliant |');
});
