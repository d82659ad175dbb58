/*
 * Checks the two pure decisions behind the tours, without a page: which tour an address gets, and
 * which steps remain once it is known what is shown.
 */
import { expect, test } from 'vitest';
import type { PageTourId } from '#shared/pageTours.ts';
import { pageTourForLocation } from './pageTours.ts';
import { resolveTourSteps } from './tourSteps.ts';

test.each<[string, string, PageTourId | null]>([
  ['/', '', 'home'],
  ['/', '?view=chat', null],
  ['/programs/new', '?fresh=1', 'programs'],
  ['/programs/ops', '', 'room'],
  ['/programs/direct', '', null],
  ['/programs/ops/cards', '', null],
  ['/library', '?section=documents', 'documents'],
  ['/library', '', 'knowledge'],
  ['/artifacts/a1', '', 'documents'],
  ['/jobs', '', 'studio'],
  ['/jobs/p1', '', null],
])('%s%s has the tour %s', (pathname, search, tour) => {
  expect(pageTourForLocation(pathname, search)).toBe(tour);
});

test('steps without their element are left out or centred, and cards alone are no tour', () => {
  const step = { title: 'T', description: 'D' };
  const steps = [
    { ...step, element: 'a' },
    { ...step, element: 'b' },
    { ...step, element: 'c', centerIfMissing: true },
    { ...step, element: 'a', skipIfShown: 'a' },
  ];
  // With only "a" shown, the first step stays, "b" is dropped, "c" loses its element and becomes a
  // centred card, and the last is skipped because its `skipIfShown` is shown.
  const shown = (selector: string) => selector === 'a';
  expect(resolveTourSteps(steps, shown)).toEqual([
    { ...step, element: 'a' },
    { ...step, centerIfMissing: true },
  ]);
  // "c" would still make a card here, but no step with an element is left, so the result is empty.
  expect(resolveTourSteps(steps, () => false)).toEqual([]);
});
