/*
 * Checks when a draft is refused because its schedule would leave a question unanswered, and the
 * exact text that the refusal gives.
 */
import { expect, test } from 'vitest';
import { PlaybookDraftSchema } from './playbookDraft.ts';

/**
 * Leaves out `kind` and `required`, so the parameter schema makes it a required prompt unless
 * `fields` says otherwise.
 */
const ask = (name: string, fields = {}) => ({ id: name, name, type: 'text', label: name, ...fields });

test.each([
  [
    'one open question',
    { inputs: [ask('region'), ask('note', { required: false })] },
    'This workflow runs on a schedule, so no one is present to answer a question about region. Give it a value now, take the value from an earlier step, or remove it.',
  ],
  [
    'two open questions',
    { inputs: [ask('region'), ask('city')] },
    'This workflow runs on a schedule, so no one is present to answer questions about region, city. Give them values now, take the value from an earlier step, or remove them.',
  ],
  ['a fixed value', { inputs: [ask('region', { kind: 'constant', value: 'EU' })] }, undefined],
  [
    'a question while the schedule is off',
    { inputs: [ask('region')], trigger: { type: 'schedule', enabled: false } },
    undefined,
  ],
])('a scheduled draft with %s', (_name, fields, message) => {
  // A row's fields are spread over this draft, so the last row replaces the whole trigger.
  const draft = {
    name: 'Weekly digest',
    description: '',
    instructions: '',
    trigger: { type: 'schedule', enabled: true, schedule: '0 8 * * 1' },
  };
  const issues = PlaybookDraftSchema.safeParse({ ...draft, ...fields }).error?.issues;
  // Expects exactly one issue, at `inputs`, however many questions are open. For an accepted draft
  // both sides are undefined.
  expect(issues?.map(({ path, message: text }) => [path.join('.'), text])).toEqual(
    message && [['inputs', message]],
  );
});
