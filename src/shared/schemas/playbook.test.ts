/*
 * Guards how playbook updates parse: top-level fields stay absent when they were not sent, while a
 * step that was sent gets its defaults filled in.
 */
import { expect, test } from 'vitest';
import { PlaybookUpdateSchema } from './playbook.ts';

test('an update holds what was sent and nothing else, so that it overwrites nothing else', () => {
  const update = { id: 'p', trigger: { type: 'manual', enabled: false } };
  expect(PlaybookUpdateSchema.parse(update)).toEqual(update);
  // The id is the one field that stays required after `partial()`.
  expect(PlaybookUpdateSchema.safeParse({ name: 'No id' }).success).toBe(false);
});

test('a step needs no more than its id, kind and name', () => {
  const { steps } = PlaybookUpdateSchema.parse({
    id: 'p',
    steps: [{ id: 's', type: 'action', name: 'Search' }],
  });
  // Steps do have defaults, so an update that sends `steps` carries complete steps, not patches to
  // stored ones.
  expect(steps).toEqual([
    {
      id: 's',
      type: 'action',
      name: 'Search',
      instructions: '',
      autoApprove: false,
      approvalMode: 'auto',
      allowedTools: [],
      dataSources: [],
      outputFormat: 'prose',
      deliveryDestination: 'next_step',
      acceptanceCriteria: [],
    },
  ]);
});
