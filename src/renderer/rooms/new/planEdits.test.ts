/*
 * Checks the plan edits as plain functions on the sample plan, and the wording of refused input.
 * Edits are chained, each on the plan that the one before returned, and results are parsed with
 * the shared schema to show that they could be stored.
 */
import { expect, it } from 'vitest';
import { programRoomOperationalPlanSchema } from '#shared/rooms/index.ts';
import { PLAN } from './draft.fixture.ts';
import * as edits from './planEdits.ts';
import { prettyError } from './prettyError.ts';

/**
 * The id has a capital, a space and a leading sign, so its key shows the whole clean-up: `_Ada 7`
 * gives `existing-ada-7`.
 */
const ada = { id: '_Ada 7', name: 'Ada', role: '', description: null };
const owners = (plan: typeof PLAN) => plan.responsibilities.map((job) => job.accountableAgentKey);

it('hands the lead and its jobs on, also across an empty team', () => {
  // The second add finds the agent's id in the team and changes nothing.
  const both = edits.addExistingTeammate(edits.addExistingTeammate(PLAN, ada), ada);
  expect(both.team.map(({ key, isLead }) => [key, isLead])).toEqual([
    ['new-mara', true],
    ['existing-ada-7', false],
  ]);
  const alone = edits.removeTeamMember(both, 'new-mara');
  expect(owners(alone)).toEqual(['existing-ada-7', 'existing-ada-7']);
  // With the team empty, the jobs still name `existing-ada-7`. The next member becomes the lead
  // and takes them over.
  const anew = edits.addNewTeammate(edits.removeTeamMember(alone, 'existing-ada-7'), 'Track orders');
  expect(owners(anew)).toEqual(['new-teammate-1', 'new-teammate-1']);
  for (const plan of [both, alone, anew]) expect(programRoomOperationalPlanSchema.parse(plan)).toEqual(plan);
});

it('adds jobs before the health check, under keys of their own, up to the limit', () => {
  // 22 characters six times, 131 once trimmed: too long for a title of 100.
  const purpose = 'Chase late suppliers. '.repeat(6);
  // The plan starts with two jobs and ends with ten, so eight of the twelve adds count and the
  // last four return the plan as it was.
  const full = Array.from({ length: 12 }).reduce<typeof PLAN>(
    (plan) => edits.addResponsibility(plan, 'new-mara', purpose),
    PLAN,
  );
  const { responsibilities } = programRoomOperationalPlanSchema.parse(full);
  expect(responsibilities.map(({ kind }) => kind)).toEqual([
    ...Array<string>(9).fill('operational'),
    'stewardship',
  ]);
  expect(responsibilities[1]?.title).toBe(`${purpose.slice(0, 97)}…`);
  expect(responsibilities[2]?.key).toBe(`${responsibilities[1]?.key}-2`);
});

// The prefix has to be the one for sources; the one for capabilities leaves them alone, even with
// the same key.
it.each([
  ['unsupported-source:fax:1', 0],
  ['unsupported:fax:1', 1],
  ['source:fax:1', 1],
])('dropping %s leaves %i sources', (itemKey, left) => {
  const [job] = edits.removeUnsupportedRequirement(PLAN, itemKey).responsibilities;
  expect(job?.sourceRequirements).toHaveLength(left);
});

// An empty list and a plain sentence both come back unchanged. A path is joined with dots, and is
// shown as it is when it has no label.
it.each([
  ['[{"path":["name"],"message":"Too short"},{"path":["a",0]}]', 'Room name: Too short · a.0: invalid'],
  ['[{"message":"Odd"}]', 'Input: Odd'],
  ['[]', '[]'],
  ['Try again.', 'Try again.'],
])('words the refusal %s', (message, shown) => expect(prettyError(message)).toBe(shown));
