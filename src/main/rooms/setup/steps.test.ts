/*
 * Checks which setup step a room is reminded of next, and how the marks behind those reminders are
 * stored. Most cases walk one room through a series of changes and read the summary after each, so
 * every expectation rests on the steps before it. The order that emerges is a plea for web access,
 * then the source, the goal and the standing priorities. The last case looks at the stored records
 * themselves, including ones that cannot be parsed.
 */
import { beforeEach, expect, it } from 'vitest';
import {
  connections,
  getDb,
  playbooks,
  programCharters,
  programRoomResponsibilities,
  upsertSetting,
} from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { ensureProgramCharterRow } from '../definitions/charterRow.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { saveWebAccessProposals } from '../jobs/webAccessProposals.ts';
import { provideRooms } from '../startRooms.ts';
import { addStandingRule } from '../workspace/standingRules.ts';
import {
  invalidateProgramRoomSetupBindingsForConnection,
  selectProgramRoomSetupConnection,
} from './bindings.ts';
import {
  getRoomFirstUse,
  getSetupEligibleAt,
  markRoomFirstUse,
  markRoomSetupInterview,
  readRoomSetupInterviewMarks,
} from './firstUse.ts';
import { addAccount, addSetup, GMAIL_CONTRACT, planOf, sourceOf } from './setup.fixture.ts';
import { upsertProgramSourceBinding } from './sources.ts';
import { getOutstandingSetupSummary } from './steps.ts';

useTestDatabase();
beforeEach(provideRooms);

const room = ['default', 'orders'] as const;
const [workspaceId, programId] = room;
/**
 * A function, so that each expectation reads the state as it is at that moment.
 */
const summary = () => getOutstandingSetupSummary(...room);
const GOAL = "Room setup: the room's goal is still unset.";

it('asks for source, goal and priorities in turn, and for a declined source again once it was had and lost', () => {
  addRoom({ definition: { workContract: GMAIL_CONTRACT } });
  expect(summary()).toBe('Room setup: connecting Gmail is still unset.');
  // Marks the source as declined: nothing is connected, yet the summary moves on to the goal.
  markRoomFirstUse(...room, 'source');
  expect(summary()).toBe(GOAL);
  ensureProgramCharterRow(...room);
  // With this charter in place the next step is the priorities, so guardrail text does not count
  // as a standing priority. No filter is needed, as the case has just one room.
  getDb().update(programCharters).set({ goalText: ' ', guardrailsText: 'Never promise a date' }).run();
  expect(summary()).toBe('Room setup: standing priorities is still unset.');
  addStandingRule(...room, 'Wholesale orders come first');
  // Null stands for nothing left to ask, and a declined source does not prevent it.
  expect(summary()).toBeNull();

  const gmail = { connectionId: addAccount('mail', 'google-workspace'), integrationId: 'google-workspace' };
  // The source is now had after all, in spite of the earlier refusal. Readiness only tests that a
  // verification time is set, so any text will do.
  upsertProgramSourceBinding({
    workspaceId,
    programId,
    sourceKey: 'primary-inbox',
    ...gmail,
    verifiedAt: 'now',
  });
  expect(summary()).toBeNull();
  // Only the account changes; the binding and the refusal stay as they are. The reminder returns
  // because the refusal was about a source never had, not about one that was lost.
  getDb().update(connections).set({ status: 'needs_reauth' }).run();
  expect(summary()).toContain('connecting Gmail');
});

it('takes the source of a described room from what its plan requires', () => {
  addRoom({ programId: 'relaxed' });
  // An optional source is not worth a reminder, so this room starts with the goal.
  addSetup(planOf({ sourceRequirements: [sourceOf('slack', { required: false })] }), 'relaxed');
  expect(getOutstandingSetupSummary(workspaceId, 'relaxed')).toBe(GOAL);

  addRoom();
  const at = addSetup(planOf({ sourceRequirements: [sourceOf('slack', { label: 'Slack' })] }), programId);
  // Declined before the account is chosen, so that the final expectation shows the loss
  // outweighing the refusal here too.
  markRoomFirstUse(...room, 'source');
  selectProgramRoomSetupConnection({
    ...at,
    integrationId: 'slack',
    connectionId: addAccount('team', 'slack'),
  });
  expect(summary()).toBe(GOAL);
  // Here the loss comes through the setup bindings of the account, not through its status as in
  // the case above.
  invalidateProgramRoomSetupBindingsForConnection('team');
  expect(summary()).toContain('connecting Slack');
});

it('puts a plea for web access first, until the job has it', () => {
  const { roomId } = addRoom();
  const row = { workspaceId, createdAt: '', updatedAt: '' };
  // The job searches the web in either version; what varies is the list of allowed tools, which is
  // empty at first.
  const planWith = (...allowedTools: string[]) => ({
    planData: { steps: [{ toolName: 'web_search' }, { allowedTools }] },
  });
  getDb()
    .insert(playbooks)
    .values({ ...row, id: 'p', name: 'P', lastModified: '', ...planWith() })
    .run();
  // Columns that the job row needs besides its own. The playbook id has to match the row inserted
  // above, since the allowed tools are changed there.
  const plan = {
    setupId: 's',
    setupRevision: 1,
    planJson: {},
    planHash: '',
    physicalPlanHash: '',
    playbookId: 'p',
  };
  const job = { id: 'job', responsibilityKey: 'job', kind: 'operational' as const, title: 'Watch prices' };
  getDb()
    .insert(programRoomResponsibilities)
    .values({ ...row, ...plan, ...job, programId, roomId, accountableAgentId: 'penny' })
    .run();
  // The responsibility id ties the proposal to the job, whose title then appears in the summary.
  saveWebAccessProposals(...room, [
    { responsibilityId: 'job', reason: '', proposedAt: '', status: 'open', runId: null },
  ]);
  // The goal is unset as well, which shows that the plea comes before it.
  expect(summary()).toBe(
    'Room setup: web access for the "Watch prices" workflow is waiting for the owner\'s answer.',
  );
  // The proposal itself stays open. Giving the playbook the tool is enough to end the plea.
  getDb().update(playbooks).set(planWith('fetch_web')).run();
  expect(summary()).toBe(GOAL);
});

it('keeps the first time of a mark, and reads a damaged record as empty', () => {
  // Writes the same text to all three records, so each reader has to pick out its own fields and
  // ignore the rest.
  const store = (text: string) => {
    for (const record of ['setupInterview', 'firstUse', 'setupEligibleAt']) {
      upsertSetting(workspaceId, `program.${record}.${programId}`, text);
    }
  };
  // Mixes good and bad values: startedAt is a number and gets dropped, and goalDeclined is the
  // string "true", which does not count as the boolean.
  store('{"completedAt":"first","startedAt":1,"goalDeclined":"true","goal":"soon"}');
  markRoomSetupInterview(...room, 'completedAt');
  // The new mark did not replace the time already stored.
  expect(readRoomSetupInterviewMarks(...room)).toEqual({ completedAt: 'first' });
  expect(getRoomFirstUse(...room).goalDeclined).toBe(false);
  expect(getSetupEligibleAt(...room)).toEqual({ goal: 'soon' });
  store('{broken');
  // Marking has to work on a record that is not valid JSON, starting from an empty one instead of
  // throwing.
  markRoomFirstUse(...room, 'checks');
  expect(getRoomFirstUse(...room)).toMatchObject({ checksDeclined: true, welcomed: false });
});
