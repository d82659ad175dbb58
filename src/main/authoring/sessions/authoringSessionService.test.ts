/*
 * Exercises the session service against a test database: which changes a session accepts, what an
 * edit does to earlier tests, and how names, schedules and learned values follow from the stored
 * rows. Sessions mostly come from `sessionWith`, whose handle reads the session, its steps and its
 * recorded events back after a call to the service. Several tests are sequences in which the
 * revision left by one call is the number the next must give, so their statements cannot be
 * reordered. Where a damaged row or a finished rehearsal is needed, `updateSessionRow` writes it
 * directly, past the checks of the service.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { chatMessages, getDb } from '#main/db/index.ts';
import { op, requirementsWith, semanticPlan } from '#main/plans/compile.fixture.ts';
import { proposeOutputPreview } from '../planner/proposeOutputPreview.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { compilerRequirementsOf, irRequirementsToSession } from '#shared/schemas/requirementMapping.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { draftedPlaybook } from '../rehearsal/draftedPlaybook.ts';
import { hasMovedOn } from '../rehearsal/rehearsalStatus.ts';
import { authoringSessionService as sessions } from './authoringSessionService.ts';
import { findLearnedDefaults } from './learnedDefaults.ts';
import { registerSessionTerminalHook } from './lifecycle.ts';
import { semanticPlanFingerprint } from './plannerWrites.ts';
import { updateSessionRow } from './sessionRows.ts';

useTestDatabase();

/**
 * The operation's id `find` is what the plan edit further down names in `affected` and `fields`.
 */
const plan = semanticPlan('record_pipeline', [op('find', 'search_records')]);
const noFindings = { errors: [], questions: [], decisions: [], fieldMappings: [] };
/**
 * Reads the chat messages of the whole database, not of one session, so a stray recap in another
 * chat would show up too.
 */
const messages = () =>
  getDb()
    .select()
    .from(chatMessages)
    .all()
    .map(({ content }) => content);

test('a session moves only from the state that it is in, recaps once, and ends once', () => {
  const s = sessionWith([], { goal: 'Find me a list of bids in Ohio.' });
  const ended = vi.fn();
  onTestFinished(registerSessionTerminalHook(ended));
  // The transition itself is allowed, but the row is still `drafting`, so the conditional update
  // matches nothing. The throw comes before an event is recorded, hence the empty list.
  expect(() => sessions.transitionState(s.id, 'ready', 'drafting', '')).toThrow('is not in state ready');
  expect(s.events).toEqual([]);
  sessions.transitionState(s.id, 'drafting', 'ready', '');
  // Moving from `ready` to `ready` is accepted and runs the narrator again. It finds "find list
  // bids ohio." in its own first recap and stays silent, so one message remains.
  sessions.transitionState(s.id, 'ready', 'ready', '');
  expect(messages()).toEqual([
    expect.stringContaining('start testing: Find me a list of bids in Ohio. The plan'),
  ]);

  // The second call finds the session already abandoned and makes no transition, so the terminal
  // hook runs once.
  sessions.abandon(s.id);
  sessions.abandon(s.id);
  expect(ended.mock.calls).toEqual([[s.id]]);
  expect(() => sessions.transitionState(s.id, 'abandoned', 'drafting', '')).toThrow(
    'invalid session state transition',
  );
  expect(() => sessions.touchActivity(s.id)).toThrow('cannot touch session in state abandoned');
  // `setSemanticPlan` updates the row before it asserts that the session is open. The plan that is
  // still undefined afterwards shows that the refusal undoes that write.
  expect(() => sessions.setSemanticPlan(s.id, plan)).toThrow('edits are not allowed');
  expect(s.read().semanticPlan).toBeUndefined();
});

test("the owner's requirements need the revision and cast doubt on tests; the planner's do neither", () => {
  const s = sessionWith(['a']);
  s.set('a', { state: 'validated' });
  const planned = requirementsWith({ output: { shape: 'records', destination: { kind: 'feed' } } });
  // The planner's write neither raises the revision nor marks steps stale, which is why the
  // owner's edit below still finds revision 0.
  sessions.setRequirementsFromIR(s.id, planned);
  const stored = () => compilerRequirementsOf(s.read().requirements ?? expect.unreachable());
  expect([stored(), s.step('a')?.staleReason]).toEqual([planned, undefined]);

  const edited = { ...irRequirementsToSession(planned), constraints: ['Only Ohio'] };
  expect(() => sessions.setRequirements(s.id, edited, 3)).toThrow('revision conflict: expected 3, got 0');
  expect(sessions.setRequirements(s.id, edited, 0).revision).toBe(1);
  expect([stored().constraints, s.step('a')?.staleReason]).toEqual([['Only Ohio'], 'requirements_edited']);
});

test('another time or name leaves the tests and the rehearsal as they are; another destination does not', () => {
  const s = sessionWith(['a']);
  s.set('a', { state: 'validated' });
  const planned = irRequirementsToSession(requirementsWith({}));
  sessions.setRequirementsFromIR(s.id, requirementsWith({}));
  // Makes the rehearsal count for revision 0, the current one, so that the edits below have
  // something to carry along or leave behind.
  updateSessionRow(getDb(), s.id, { chainRehearsalRevision: 0 });
  const isTested = () => !s.step('a')?.staleReason && !hasMovedOn(s.read());

  const later = { ...planned, cadence: { kind: 'cron' as const, expression: '0 9 * * 1' } };
  // The cadence is not part of what was tested: the revision goes from 0 to 1 and the rehearsal's
  // revision follows. The new title then takes both to 2.
  sessions.setRequirements(s.id, later, 0);
  sessions.updatePlaybookDisplayTitle(s.id, 'Monday bids', 1);
  expect(isTested()).toBe(true);
  const mailed = { kind: 'email_recipient' as const, target: 'ana@firm.example' };
  // The destination is part of the tested work, so the revision becomes 3 while the rehearsal
  // stays at 2 and step `a` turns stale.
  sessions.setRequirements(s.id, { ...later, outputDestination: mailed }, 2);
  expect(isTested()).toBe(false);
});

test('an edit of the plan needs the plan that the owner saw, and is marked as theirs', () => {
  const s = sessionWith();
  sessions.setSemanticPlan(s.id, plan);
  // The first write of the plan raised the revision from 0 to 1, so this is what an owner who
  // opens the editor now would hold.
  const seen = { expectedRevision: 1, expectedPlanFingerprint: semanticPlanFingerprint(plan) };
  const edit = { ...seen, affected: ['find'], fields: { find: ['dependsOn'] } };
  // Spoils one half of the pair at a time: a wrong revision is refused although the fingerprint
  // fits, and the other way round.
  for (const moved of [{ expectedRevision: 0 }, { expectedPlanFingerprint: 'older' }]) {
    expect(() => sessions.setSemanticPlan(s.id, plan, { ...edit, ...moved })).toThrow('The plan changed');
  }
  sessions.setSemanticPlan(s.id, plan, edit);
  expect(s.read()).toMatchObject({
    revision: 2,
    semanticPlan: { operations: [{ userEditedFields: ['dependsOn'] }] },
  });

  sessions.setPendingStageGate(s.id, 'compiled');
  // The pending gate is `compiled`, so clearing it on behalf of `draft` changes no row and records
  // no event. The last event is still the one that set the gate.
  sessions.clearPendingStageGateIf(s.id, 'draft');
  expect([s.read().pendingStageGate, s.events.at(-1)?.payload]).toEqual(['compiled', { gate: 'compiled' }]);
});

test('a damaged draft hides no session, and a preview keeps what is sound in it', async () => {
  const [s, broken] = [sessionWith(), sessionWith()];
  expect(() => sessions.setPlaybookDraft(s.id, { name: '', description: '', instructions: '' })).toThrow(
    /name/,
  );
  // The number in `guardrails` makes the draft as a whole unreadable, while `name` and
  // `sampleOutput` are still usable by themselves.
  updateSessionRow(getDb(), s.id, {
    playbookDraftJson: { name: 'Bids', sampleOutput: 'Mine', guardrails: 7 },
  });
  // An intent without its members makes reading this session throw, yet `list` must leave it out
  // and still return the other one.
  updateSessionRow(getDb(), broken.id, { intentJson: {} });
  expect(s.read().playbookDraft).toBeUndefined();
  expect(() => broken.read()).toThrow(/intent/);
  expect(sessions.list({ workspaceId: 'default' }).map(({ id }) => id)).toEqual([s.id]);

  const preview = (format: string) =>
    proposeOutputPreview.execute(
      { format, skeletonContent: '# Bids' },
      { ...toolContext(), authoringSessionId: s.id },
    );
  await preview('table');
  // A format that is not known must not replace the stored `table`, but the preview is recorded as
  // an event all the same.
  await preview('no such format');
  expect(s.read().playbookDraft).toMatchObject({
    name: 'Bids',
    sampleOutput: 'Mine',
    finalOutput: { format: 'table' },
  });
  expect(s.events.map(({ type }) => type)).toEqual(['output_preview', 'output_preview']);
});

test('the planner gets its preview even when the session does not', async () => {
  // No session has this id, so nothing can be stored, and the tool must still answer with the
  // preview.
  const context = { ...toolContext(), authoringSessionId: 'gone' };
  const answer = await proposeOutputPreview.execute({ skeletonContent: '# Report', stepId: 's' }, context);
  expect(answer).toMatchObject({ status: 'previewed', outputPreview: { skeletonContent: '# Report' } });
});

test('a workflow is saved under the name of its plan or of its owner, and for the destination shown', async () => {
  const s = sessionWith();
  const revision = () => s.read().revision;
  const nameAfterPlan = (title: string) => {
    sessions.setSemanticPlan(s.id, { ...plan, title });
    return draftedPlaybook(s.read()).columns.name;
  };
  expect(nameAfterPlan('Find bids')).toBe('Find bids');
  const context = { ...toolContext(), authoringSessionId: s.id };
  await proposeOutputPreview.execute({ skeletonContent: '# Bids' }, context);
  // The name still equals the title of the former plan, "Find bids", so it counts as derived and
  // follows the new title, also with a preview in between.
  expect(nameAfterPlan('List new bids')).toBe('List new bids');
  sessions.updatePlaybookDisplayTitle(s.id, 'Weekly bids', revision());
  // "Weekly bids" is neither the former plan's title nor inferred from the goal, so it counts as
  // the owner's and outlasts a new plan.
  expect(nameAfterPlan('Mail new bids')).toBe('Weekly bids');

  const requirements = irRequirementsToSession(
    requirementsWith({ output: { shape: 'email', destination: { kind: 'email' } } }),
  );
  sessions.setRequirements(s.id, requirements, revision());
  const told = () => draftedPlaybook(s.read()).columns.finalOutput?.destination;
  expect(told()).toBe('email');
  sessions.setRequirements(s.id, { ...requirements, outputDestination: { kind: 'none' } }, revision());
  expect(told()).toBeUndefined();
});

test('a workflow is saved with the schedule that was chosen last, by whichever road', () => {
  const s = sessionWith();
  const scheduled = (cron: string) =>
    requirementsWith({ cadence: { kind: 'schedule', cron, timezone: 'UTC', humanLabel: '' } });
  const texts = { name: 'Bids', description: '', instructions: '' };
  const revise = (schedule: string) =>
    sessions.setPlaybookDraft(s.id, { ...texts, trigger: { type: 'schedule', enabled: true, schedule } });
  const saved = () => draftedPlaybook(s.read()).columns.trigger?.schedule;

  sessions.setRequirementsFromIR(s.id, scheduled('0 9 * * 1'));
  revise('0 9 * * 2');
  // The planner repeats the stored cadence, Monday, so the Tuesday trigger in the draft survives.
  // The Wednesday cadence below differs from the stored one and removes that trigger.
  sessions.setRequirementsFromIR(s.id, scheduled('0 9 * * 1'));
  expect(saved()).toBe('0 9 * * 2');
  sessions.setRequirementsFromIR(s.id, scheduled('0 9 * * 3'));
  expect(saved()).toBe('0 9 * * 3');
  revise('0 9 * * 4');
  // The owner's save drops the draft's trigger even though the cadence is the stored one, so
  // Wednesday wins over Thursday. Revision 0 is still right because none of the calls above raised
  // it.
  sessions.setRequirements(s.id, irRequirementsToSession(scheduled('0 9 * * 3')), 0);
  expect(saved()).toBe('0 9 * * 3');
});

test('the third stalled turn in a row offers adding steps by hand; a question is progress', () => {
  const s = sessionWith();
  const stall = () =>
    sessions.recordDraftAttemptOutcome({
      sessionId: s.id,
      outputPlaybookCalled: false,
      proposedStepCount: 0,
    });
  for (let i = 0; i < 3; i++) stall();
  expect(s.events).toMatchObject(
    ['retry', 'retry', 'manual_step_entry'].map((escapeHatch) => ({ payload: { escapeHatch } })),
  );
  // The status alone marks the progress here, as `questions` is empty. The next stall leaves the
  // count at 0 and adds no event after `compile_complete`.
  sessions.setSemanticCompileResult(s.id, { ...noFindings, status: 'needs_input' });
  stall();
  expect([s.read().draftAttemptCount, s.events.at(-1)?.type]).toEqual([0, 'compile_complete']);
});

// In an answer such as `b3` the letter is the value and the digit the day, stored as `03`. In the
// second case the first session counts for `b`, since day 3 beats day 1, which gives `b` two
// sessions and `a` one. In the third both have two, and `b` wins with 03 against 02.
test.each([
  ['one session is no habit', [['a1', 'a2', 'a3']], []],
  ['a session counts with its latest answer', [['b3', 'a1'], ['b2'], ['a4']], ['b']],
  ['the later answer breaks a tie', [['a1'], ['a2'], ['b3'], ['b1']], ['b']],
  ['more sessions beat a later answer', [['a1'], ['a1'], ['a1'], ['b3'], ['b3']], ['a']],
])('learned defaults: %s', (_, answersOfSessions, values) => {
  for (const answers of answersOfSessions) {
    const fieldMappings = answers.map(([value, day]) => ({
      toolName: 't',
      field: 'f',
      value,
      answeredAt: `0${day}`,
    }));
    // A session of its own for each inner list, because occurrences are counted by session and not
    // by answer.
    sessions.setSemanticCompileResult(sessionWith().id, { ...noFindings, status: 'compiled', fieldMappings });
  }
  sessionWith();
  expect(findLearnedDefaults('default').map(({ value }) => value)).toEqual(values);
  expect(findLearnedDefaults('other')).toEqual([]);
});
