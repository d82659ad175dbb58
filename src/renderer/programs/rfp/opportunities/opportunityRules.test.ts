/*
 * Checks the wording of deadlines and detail lines, and the filtering and order of the list,
 * against a clock that stands still at noon UTC on 2 March 2026. Each table row is one case, built
 * with the fixture, so the expected day counts follow from that moment.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listedOpportunities } from './listRules.ts';
import { opportunityOf } from './opportunity.fixture.ts';
import { deadlineLine, deadlinePill, rfpDetailLine } from './opportunityWords.ts';

// Set before each test, because "days left" and "today" are read from the clock.
beforeEach(() => void vi.setSystemTime('2026-03-02T12:00:00Z'));
// Gives the real clock back, so that no later test runs in March 2026.
afterEach(() => void vi.useRealTimers());

// Noon on the 9th is exactly 7 days away and still urgent; one minute more counts as 8 days and
// turns neutral. The pill says "Due" both for today and for overdue, where the line tells them
// apart.
test.each([
  ['2026-03-01T13:00:00Z', 'overdue', 'Due', 'warning'],
  ['2026-03-02T09:00:00Z', 'due today', 'Due', 'warning'],
  ['2026-03-03', '1 day left', '1 day left', 'warning'],
  ['2026-03-09T12:00:00Z', '7 days left', '7 days left', 'warning'],
  ['2026-03-09T12:01:00Z', '8 days left', '8 days left', 'neutral'],
])('the line and the pill agree about a deadline of %s', (responseDeadline, left, label, variant) => {
  const opportunity = opportunityOf('a', { responseDeadline });
  expect(deadlineLine(opportunity).split(' · ')[1]).toBe(left);
  expect(deadlinePill(opportunity)).toEqual({ label, variant });
});

// A reported deadline counts only when it starts with a day that exists, followed by a "T" or
// nothing.
test.each([
  [
    '2026-03-05T17:00:00Z',
    'Due 2026-03-05 (provider-reported; confirm with issuer)',
    '3 days left, unconfirmed',
  ],
  ['2026-02-30', 'Deadline unknown', 'No deadline'],
  ['2026-03-05 or so', 'Deadline unknown', 'No deadline'],
])('a provider’s deadline of %s reads "%s"', (reportedResponseDeadline, line, pill) => {
  const opportunity = opportunityOf('a', { payload: { reportedResponseDeadline } });
  expect([deadlineLine(opportunity), deadlinePill(opportunity).label]).toEqual([line, pill]);
});

test('a card’s line says what is unconfirmed, and leaves the deadline of a bid in progress to its pill', () => {
  const payload = { relevancePolicyVersion: 'product-fit-v1', evidenceStatus: 'partial' };
  const given = { matchScore: 72, agency: 'Parks', responseDeadline: '2026-03-05', payload };
  const line = 'Product fit 72% · Details unconfirmed · Parks';
  expect(rfpDetailLine(opportunityOf('a', given), 'inprogress')).toBe(line);
  expect(rfpDetailLine(opportunityOf('a', given), 'new')).toBe(`${line} · Mar 5, 2026 · 3 days left`);
});

/**
 * Each undecided case is named for its fit or its days left. From noon on the 2nd, the start of
 * the 16th is 13.5 days away and counts as 14, just inside "Due soon"; the 17th counts as 15.
 */
const ALL = [
  opportunityOf('open-60', { matchScore: 60 }),
  opportunityOf('in-15', { responseDeadline: '2026-03-17', matchScore: 79, groundedFit: 95 }),
  opportunityOf('in-14', { responseDeadline: '2026-03-16', matchScore: 80, stage: 'drafting' }),
  opportunityOf('overdue', { responseDeadline: '2026-02-01' }),
  opportunityOf('open-90', { matchScore: 90, createdAt: '2026-03-02T12:00:00.000Z' }),
  opportunityOf('passed', { stage: 'rejected', matchScore: 99 }),
];

// With equal lack of a deadline, open-90 goes before open-60 by fit. The 95 of in-15 is its
// grounded fit, yet it is listed by its 79 and misses the strong chip.
test.each([
  [{}, 'open-90 in-14 in-15 open-60 overdue'],
  [{ sort: 'deadline' }, 'overdue in-14 in-15 open-90 open-60'],
  [{ chip: 'deadline' }, 'in-14 overdue'],
  [{ chip: 'strong' }, 'open-90 in-14'],
  [{ chip: 'strong', bucket: 'new' }, 'open-90'],
  [{ chip: 'new-today' }, 'open-90'],
  [{ chip: 'passed' }, 'passed'],
])('the list for %j', (choices, ids) => {
  expect(listedOpportunities(ALL, choices).map(({ id }) => id)).toEqual(ids.split(' '));
});
