/*
 * Checks how opportunities are scored against what the company has confirmed. The first two tables
 * call the scoring functions directly with a fixed time or certificate. The other tests work on a
 * database: they capture facts, then resolve an opportunity on demand or let the background work
 * react to the changes. The program flag has to be on for these, and each test turns it on itself,
 * in the last one at a point that matters.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import {
  captureStateEntity,
  confirmStateEntity,
  deprecateStateEntity,
  listStateEvents,
} from '#main/knowledge/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addOpportunity } from '../proposals/proposals.fixture.ts';
import { runwayComponent, setAsideComponent } from './groundedFit.ts';
import { requireOpportunity } from './opportunityRows.ts';
import { resolveQualification, startQualification } from './qualification.ts';

useTestDatabase();

const workspaceId = 'default';
const ISO = { text: 'The contractor must hold ISO-9001 certification.', mandatory: true };
/**
 * Facts count as confirmed by the owner unless a test names another authority.
 */
const capture = (
  type: 'certification' | 'product' | 'organization',
  name: string,
  authority: 'user_confirmed' | 'official_document' = 'user_confirmed',
) => captureStateEntity({ workspaceId, type, name, authority }).entityId;
const switchOn = () => setProgramFlag(workspaceId, 'programs.stateFirstQualification', true);

// In order: already begun, 0.625 days rounded up to 1, exactly 15 days, 90 days capped at 30, and
// a text that is no date.
it.each([
  ['2031-03-03', 0],
  ['2031-03-04', 1],
  ['2031-03-18T09:00:00Z', 8],
  ['2031-06-01', 15],
  ['soon', 10],
])('gives a deadline of %s its runway on the morning of March 3', (deadline, points) => {
  expect(runwayComponent(deadline, Date.parse('2031-03-03T09:00:00Z')).points).toBe(points);
});

// The first row has only stopwords left and nothing to check. In the third a plain small business
// lacks "women owned", and in the fourth "vosb" is merely part of a longer word. A blank set-aside
// is open to all.
it.each([
  ['Total Small Business Set-Aside (FAR 19.5)', 'WOSB', 8],
  ['Women-Owned Small Business', 'Certified women-owned business', 15],
  ['Women-Owned Small Business', 'Small business', 4],
  ['SDVOSB', 'VOSB', 4],
  [' ', 'WOSB', 15],
])('weighs the set-aside %s against %s', (setAside, name, points) => {
  expect(setAsideComponent(setAside, [{ name }]).points).toBe(points);
});

it('lets only the owner satisfy a mandatory requirement, by whole words', () => {
  switchOn();
  const id = addOpportunity({ estimatedValue: 1_250_000.4 }, [
    ISO,
    { text: 'ISO 9001 is preferred.', mandatory: false },
    { text: 'Clark County needs cameras.', mandatory: true },
  ]);
  // Resolves again at each call, so the same helper shows the state before and after a change.
  const derived = () =>
    resolveQualification(workspaceId, id).requirements.map((resolution) => resolution.derived);
  // A certificate known only from a document satisfies the preferred requirement but leaves the
  // mandatory one partial until the owner confirms it.
  const certificate = capture('certification', 'ISO 9001', 'official_document');
  expect(derived()).toEqual(['partial', 'satisfied', 'unknown']);

  confirmStateEntity(workspaceId, certificate);
  capture('organization', 'Clark County');
  // "Camera" is not the whole word "cameras", and holding the county's name as an organization
  // proves nothing either, so the third requirement stays unknown.
  capture('product', 'Camera');
  expect(derived()).toEqual(['satisfied', 'satisfied', 'unknown']);
  // Product fit 45 × (2/5 + 2/3) / 2, a value without a policy 18, no deadline 10, no set-aside 15.
  expect(resolveQualification(workspaceId, id).fit).toMatchObject({
    score: 67,
    grounded: false,
    criticalGaps: [expect.any(String)],
  });
  // To look at an opportunity changes nothing about it.
  expect(requireOpportunity(id).groundedFit).toBeNull();
});

it('credits each of several quick changes with its own effect, a retirement too, and leaves closed bids alone', async () => {
  // Has to start before the changes below so that it sees them. What it returns is run at the end
  // of the test to stop it.
  onTestFinished(startQualification());
  const [open, closed] = [addOpportunity({}, [ISO]), addOpportunity({ stage: 'won' }, [ISO])];
  // Captured while the flag is still off; the exact list expected below shows that it leaves no
  // impact.
  capture('product', 'Before the switch');
  switchOn();
  capture('product', 'Cameras');
  const certificate = capture('certification', 'ISO 9001');
  // Follows the capture at once, so both changes are waiting together and each must still be
  // credited with its own step.
  deprecateStateEntity(workspaceId, certificate);

  // Keeps only the impact events, each with the fact that caused it and the opportunities it
  // changed.
  const impacts = () =>
    listStateEvents(workspaceId)
      .filter(({ eventType }) => eventType === 'impact')
      .map(({ entityId, newValueJson }) => [entityId, JSON.parse(newValueJson!).opportunities]);
  const impact = (from: string, to: string) => [
    certificate,
    [{ opportunityId: open, requirementChanges: [{ from, to }] }],
  ];
  // The work goes on after the calls have returned, so the test polls for up to ten seconds. The
  // retirement is listed before the capture. `toMatchObject` also compares the length of arrays,
  // so a third impact, such as one for the closed bid, would fail.
  await vi.waitFor(
    () => expect(impacts()).toMatchObject([impact('satisfied', 'unknown'), impact('unknown', 'satisfied')]),
    10_000,
  );
  expect(requireOpportunity(closed).groundedFit).toBeNull();
});
