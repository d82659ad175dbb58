/*
 * Drives the planner's tools directly, without a model or a turn, and checks the answers as well
 * as the session and step rows they leave behind. The tests start from `planning`, a session
 * without steps, or from `tested`, where the sample plan is compiled and its steps are marked as
 * validated. The sample has three operations, `list_files`, `summarize` and `mail`, each resting
 * on the one before, and many of the expected values rely on that order.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { authoringCompileSessions, getDb, timestamp, upsertSetting } from '#main/db/index.ts';
import { planCritic } from '#main/plans/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { folderSummaryProposal } from '#tests/support/standIns/offline/planner.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { ActiveTimeClock, waitAtGate } from '../buildState/gates.ts';
import { abandon } from '../sessions/lifecycle.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { createRepairAttempt } from '../steps/repairAttempts.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { computeAuthoringAgenda } from './agenda.ts';
import { callAsPlanner, usePlanner } from './planner.fixture.ts';

// The order counts: `usePlanner` writes a setting before each test, so the database has to be set
// up first.
useTestDatabase();
usePlanner();

const proposal = folderSummaryProposal('.');
/**
 * `list` is the operation that most cases alter, and `rest` holds `summarize` and `mail`, which
 * complete the plan.
 */
const [list, ...rest] = proposal.semanticPlan.operations;
/**
 * Takes unchecked values on purpose, so that a case can pass a faulty operation. Called with
 * nothing, it gives a plan without operations.
 */
const withOperations = (...operations: unknown[]) => ({
  ...proposal,
  semanticPlan: { ...proposal.semanticPlan, operations },
});

/**
 * With `paced` the draft has to wait for the owner before it compiles. Without it a proposal
 * compiles at once.
 */
function planning(paced = false) {
  const session = sessionWith([], { paced });
  const call = (tool: string, input?: Record<string, unknown>) => callAsPlanner(session.id, tool, input);
  const revise = (operationId: string, changes: object) =>
    call('revise_semantic_operation', { operationId, changes });
  return {
    ...session,
    call,
    revise,
    propose: (input: object = proposal) => call('propose_semantic_plan', { ...input }),
  };
}

/**
 * The steps are marked by hand and no test of theirs is run. A later `proposed` or `demoted`
 * therefore shows what a patch took away.
 */
async function tested() {
  const session = planning();
  await session.propose();
  for (const stepId of Object.keys(session.states())) session.set(stepId, { state: 'validated' });
  return session;
}

describe('proposing', () => {
  const { requirements } = proposal;
  // Each row pairs the path that must be reported with the input that causes it. A doubled id is
  // reported at the second of the two, hence `operations.1.id`.
  test.each([
    ['requirements', { ...proposal, requirements: '{"cadence": ' }],
    [
      'requirements.cadence.kind',
      { ...proposal, requirements: { ...requirements, cadence: { kind: 'weekly' } } },
    ],
    [
      'requirements.cadence',
      {
        ...proposal,
        requirements: { ...requirements, cadence: { ...requirements.cadence, cron: 'Mondays' } },
      },
    ],
    ['semanticPlan.operations', withOperations()],
    ['semanticPlan.operations.0', withOperations({ ...list, recipient: 'ada@example.org' })],
    ['semanticPlan.operations.1.id', withOperations(list, list)],
  ])('a fault at %s stores nothing', async (path, input) => {
    const session = planning();
    // `toMatchObject` compares the lengths of arrays too, so one fault must give exactly one
    // issue.
    expect(await session.propose(input)).toMatchObject({ ok: false, issues: [{ path }] });
    expect(session.events).toEqual([]);
  });

  test('a paced draft takes changes, but compiles only for the owner; later repairs do not ask again', async () => {
    const session = planning(true);
    expect(await session.propose()).toMatchObject({
      ok: true,
      draftSummary: expect.stringContaining('\n\n1. List the files — List the files in the folder.\n2. '),
    });
    // A revision made while the draft waits gets this answer too, although its change is kept: the
    // new title turns up in the step below.
    const waiting = { ok: false, awaitingConfirmation: true };
    expect(await session.call('compile_semantic_plan')).toMatchObject(waiting);
    expect(await session.revise('summarize', { title: 'Sum up' })).toMatchObject(waiting);
    expect(computeAuthoringAgenda(session.id)).toMatchObject({ requiredAction: 'ask_user' });
    expect(session.states()).toEqual({});

    // Clearing the gate stands for the owner's yes. From then on a proposal compiles directly,
    // even though the session is paced.
    updateSessionRow(getDb(), session.id, { pendingStageGate: null });
    await session.call('compile_semantic_plan');
    expect(session.step('summarize')?.physicalStepSnapshot?.title).toBe('Sum up');
    expect(await session.propose()).toMatchObject({ compileStatus: 'compiled' });
  });

  test('the owner is not asked about a plan that cannot be built', async () => {
    const session = planning(true);
    const task = { sessionId: session.chatSessionId };
    // The summary is to be mailed, and nothing sends it.
    const input = { ...withOperations(list, rest[0]) };
    expect(await callAsPlanner(session.id, 'propose_semantic_plan', input, task)).toMatchObject({
      ok: false,
      openQuestions: [{ id: 'delivery_missing' }],
    });
    // The gate is set even though the owner is not asked yet, so the missing delivery does not let
    // the plan slip past the confirmation.
    expect(session.read()).toMatchObject({ pendingStageGate: 'draft' });
    expect(session.states()).toEqual({});
  });

  test('a session that has ended takes nothing', async () => {
    const session = await tested();
    abandon(session.id);
    // Read after the session was ended, so that the comparison below covers just what the three
    // calls did.
    const before = session.read();
    const answers = [
      session.propose(),
      session.revise('mail', { goal: 'x' }),
      session.call('compile_semantic_plan'),
    ];
    expect(await Promise.all(answers)).toMatchObject([{ ok: false }, { ok: false }, { ok: false }]);
    expect(session.read()).toEqual(before);
  });

  test('the same wall again and again tells the planner to stop', async () => {
    const session = planning();
    const loops = [];
    // The same unknown tool is proposed five times. The fourth answer says to stop and the fifth
    // does not, so the advice comes once and is not repeated at each further try.
    for (let round = 0; round < 5; round++) {
      const answer = await session.propose(
        withOperations({ ...list, inferredTools: ['folder_lister'] }, ...rest),
      );
      loops.push(JSON.stringify(answer).includes('Stop changing the plan'));
    }
    expect(loops).toEqual([false, false, false, true, false]);
  });

  test.each([
    ['joins the result', false, [{ message: 'Too vague' }]],
    ['is dropped once the plan has changed', true, []],
  ])("the critic's finding %s", async (_what, isChanged, criticFindings) => {
    // `usePlanner` turns the critic off before each test, so these cases have to turn it on
    // themselves.
    upsertSetting('default', 'compile.semantic_critic', 'true');
    // Held open by hand, so that the plan can change while the critic is still at work.
    const critique = Promise.withResolvers<Awaited<ReturnType<typeof planCritic.reviewSemantic>>>();
    const reviewSemantic = vi.spyOn(planCritic, 'reviewSemantic').mockReturnValue(critique.promise);
    onTestFinished(() => reviewSemantic.mockRestore());
    const session = planning();
    await session.propose();
    // The same plan once more. The count at the end shows that it does not start a second review.
    await session.propose();
    if (isChanged) await session.revise('summarize', { goal: 'Count the files.' });
    critique.resolve({ ran: true, issues: [{ severity: 'warning', code: 'other', message: 'Too vague' }] });
    // The finding is stored in callbacks that follow the promise. Waiting for the next
    // `setImmediate` lets them run before the session is read.
    await new Promise(setImmediate);
    expect(session.read().semanticCompileResult?.criticFindings).toMatchObject(criticFindings);
    expect(reviewSemantic).toHaveBeenCalledOnce();
  });
});

describe('patching', () => {
  const count = {
    id: 'count',
    type: 'aggregate',
    title: 'Count',
    goal: 'Count them.',
    dependsOn: ['list_files'],
  };

  // The states are those of the steps after the patch. A new title keeps all three tests, while a
  // new goal for `summarize` resets it and `mail`, which reads it, but leaves `list_files` alone.
  // Changes may also come as a JSON string, as in the third row. A removed step stays behind as
  // `demoted`.
  test.each([
    ['revise', { operationId: 'summarize', changes: { title: 'Sum up' } }, 'validated validated validated'],
    [
      'revise',
      { operationId: 'summarize', changes: { goal: 'Count the files.' } },
      'validated proposed proposed',
    ],
    [
      'revise',
      { operationId: 'list_files', changes: '{"toolArgs":{"path":"b"}}' },
      'proposed proposed proposed',
    ],
    ['remove', { operationId: 'summarize' }, 'validated proposed demoted'],
  ])('%s %j keeps the tests that still hold', async (verb, input, states) => {
    const session = await tested();
    expect(await session.call(`${verb}_semantic_operation`, input)).toMatchObject({ ok: true });
    expect(Object.values(session.states()).join(' ')).toBe(states);
  });

  test('an operation that is removed and added again comes back untested, in its place', async () => {
    const session = await tested();
    const add = () =>
      session.call('add_semantic_operation', { operation: count, afterOperationId: 'list_files' });
    await add();
    // Marked as validated so that `proposed` at the end proves the old test was not taken over
    // when the operation came back.
    session.set('count', { state: 'validated' });
    await session.call('remove_semantic_operation', { operationId: 'count' });
    expect(session.states()).toMatchObject({ count: 'demoted', list_files: 'validated' });
    await add();
    // The first two entries are enough to show that `count` stands right behind `list_files`, and
    // not at the end where a plain append would put it.
    expect(Object.entries(session.states()).slice(0, 2)).toEqual([
      ['list_files', 'validated'],
      ['count', 'proposed'],
    ]);
  });

  test.each([
    ['add', { operation: { ...count, id: 'mail' } }, 'already exists'],
    ['add', { operation: { ...count, goal: 3 } }, 'The new operation is invalid: goal: '],
    ['add', { operation: count, afterOperationId: 'x' }, 'Existing ids: list_files, summarize, mail.'],
    ['remove', {}, 'operationId is required.'],
    ['revise', { operationId: 'mail', changes: { recipient: 'a' } }, '"recipient" cannot be changed'],
    [
      'revise',
      { operationId: 'mail', changes: { type: 'post' } },
      'The revised operation is invalid: type: ',
    ],
  ])('%s %j is refused and changes nothing', async (verb, input, error) => {
    const session = await tested();
    const before = session.read();
    const answer = await session.call(`${verb}_semantic_operation`, input);
    // `toEqual` allows no further fields, so a refusal carries its reason and nothing else.
    expect(answer).toEqual({ ok: false, error: expect.stringContaining(error) });
    // The whole session is compared, its revision included, so a refused patch must not even count
    // as a change.
    expect(session.read()).toEqual(before);
  });

  test('a repair that the owner accepted outlasts a change elsewhere, not one of its own operation', async () => {
    const session = await tested();
    const path = () => session.step('list_files')?.physicalStepSnapshot?.staticInputs?.path;
    const patch = { staticInputs: { path: 'mended' } };
    // The repair is written to the step and not to the plan. A compile that rebuilt the step from
    // the plan alone would lose `mended`.
    stepStateService.applyRepairPatch(session.id, 'list_files', patch, {
      expectedRevision: session.read().revision,
    });
    await session.revise('mail', { goal: 'E-mail it.' });
    expect(path()).toBe('mended');
    // Now the operation behind the repaired step is changed, and the path given by the plan wins
    // over the repair.
    await session.revise('list_files', { toolArgs: { path: 'other' } });
    expect(path()).toBe('other');
  });

  test('a revision wakes the build that waits for it, and settles the repair that was asked for', async () => {
    const session = await tested();
    const { id: authoringSessionId, workspaceId } = session;
    const now = timestamp();
    const limits = { budgetMaxUsd: 1, wallClockMaxMs: 1, wallClockStartedAt: now, createdAt: now };
    getDb()
      .insert(authoringCompileSessions)
      .values({
        id: 'build',
        authoringSessionId,
        workspaceId,
        state: 'running',
        currentStepId: 'mail',
        ...limits,
      })
      .run();
    // The session has to point to the build, or the revision could not tell which one is waiting.
    updateSessionRow(getDb(), session.id, { activeCompileSessionId: 'build' });
    // Not awaited here: the build must already be waiting when the revision arrives. The timeout
    // ends the wait if nothing wakes it.
    const waiting = waitAtGate(
      'awaiting_planner',
      { compileSessionId: 'build', stepId: 'mail' },
      {
        signal: new AbortController().signal,
        clock: new ActiveTimeClock('build'),
        timeoutMs: 2000,
        announce() {},
      },
    );
    // The repair aims at an error that the new compile does not report, which is why it is settled
    // as `fixed`.
    createRepairAttempt(session.id, { scope: 'step', targetErrorIds: ['gone'], targetStepIds: ['mail'] });
    await session.revise('mail', { goal: 'E-mail it.' });
    expect(await waiting).toMatchObject({ resolved: true });
    expect(session.events.at(-1)).toMatchObject({
      type: 'compile_repair_resolved',
      payload: { status: 'fixed' },
    });
  });
});

test("the owner's answer fills its step, outdates a rehearsal, and is offered to later sessions", async () => {
  // Both inputs are required, but just `shelf` is marked as coming from the user, so it is the one
  // field that the compiler asks about.
  useTool({
    name: 'list_shelf',
    inputSchema: {
      type: 'object',
      properties: { query: { type: 'string' }, shelf: { type: 'string' } },
      required: ['query', 'shelf'],
    },
    requiredInputSources: { shelf: 'user' },
    execute: async () => [],
  });
  // Each call opens a new session, so whatever a later one knows of an answer must have been kept
  // outside the session. The empty `toolArgs` leave the shelf open.
  const ask = async () => {
    const session = planning();
    const search = {
      ...list,
      type: 'search_records',
      toolArgs: {},
      sourceRefs: [],
      inferredTools: ['list_shelf'],
    };
    await session.propose(withOperations(search, ...rest));
    return { session, question: session.read().semanticCompileResult?.questions[0] };
  };
  // Two sessions give the same answer. The second is still asked without a hint, so one earlier
  // answer is not enough for an offer.
  for (let round = 0; round < 2; round++) {
    const { session, question } = await ask();
    expect(question?.prompt).not.toContain('earlier');
    expect(computeAuthoringAgenda(session.id)).toMatchObject({ phase: 'compile_questions' });
    expect(await session.call('get_latest_compile_report')).toMatchObject({
      questions: [{ field: 'shelf' }],
    });
    const answer = (questionId: unknown) =>
      session.call('answer_compile_question', { questionId, value: 'B2' });
    expect(await answer('other')).toMatchObject({ ok: false });
    const { revision } = session.read();
    // The rehearsal is recorded as passed for the current revision. The answer then changes the
    // plan, which is what makes that evidence stale.
    updateSessionRow(getDb(), session.id, {
      chainRehearsalRevision: revision,
      chainRehearsalStatus: 'passed',
    });
    expect(await answer(question?.id)).toMatchObject({ compileStatus: 'compiled' });
    expect(session.step('list_files')?.physicalStepSnapshot?.staticInputs).toMatchObject({ shelf: 'B2' });
    expect(computeAuthoringAgenda(session.id)?.staleArtifacts).toEqual(['rehearsal_evidence', 'readiness']);
  }
  const { session, question } = await ask();
  expect(question?.prompt).toContain('you chose "B2"');
  // The earlier choice is offered in the question but not filled in: the compile still waits for
  // the owner.
  expect(session.read().semanticCompileResult?.status).toBe('needs_input');
});
