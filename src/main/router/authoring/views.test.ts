/*
 * Covers what the owner sees and edits in a draft: the plan view, the workflow graph, step
 * configuration, compile questions, rethinking, the output preview and step removal. Most tests
 * start from the same three-step plan, put in through the planner's own tool and marked as tested.
 * They then act through the procedures and read the result back as cards, step states or database
 * rows. Edits carry the revision and fingerprint last read, so a test can pass older ones to play
 * a stale editor.
 */
import { describe, expect, onTestFinished, test } from 'vitest';
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { callAsPlanner, usePlanner } from '#main/authoring/planner/planner.fixture.ts';
import { updateSessionRow } from '#main/authoring/sessions/sessionRows.ts';
import { closeTestRun, openTestRun } from '#main/authoring/stepTests/testRecords.ts';
import { authoringCompileSessions, chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { chatGateStore } from '#main/engine/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { AgentRuntime, agentRuntime } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import type { StepConfigurationPatch } from '#shared/schemas/stepConfiguration.ts';
import type { WorkflowGraphCommand } from '#shared/schemas/workflowGraph.ts';
import { standIn } from '#tests/support/standIn.ts';
import { folderSummaryProposal } from '#tests/support/standIns/offline/planner.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { router } from '../procedure.ts';
import { viewProcedures } from './views.ts';

useTestDatabase();
const { models } = useModelStandIns();
usePlanner();

const authoring = router(viewProcedures).createCaller({});
const proposal = folderSummaryProposal('.');

/** A folder is listed, summarised and mailed; every step has passed its test. */
async function draft({ paced = false, first = {} } = {}) {
  const session = sessionWith([], { paced });
  // `first` overrides fields of the first operation alone, so a test can change how the plan
  // begins while the two operations after it stay as they are.
  const [list, ...rest] = proposal.semanticPlan.operations;
  await callAsPlanner(session.id, 'propose_semantic_plan', {
    ...proposal,
    semanticPlan: { ...proposal.semanticPlan, operations: [{ ...list, ...first }, ...rest] },
  });
  // The states are set directly, without running a tool. Later tests can then tell which steps
  // lose 'validated' through an edit.
  for (const stepId of Object.keys(session.states())) session.set(stepId, { state: 'validated' });
  const of = { workspaceId: session.workspaceId, authoringSessionId: session.id };
  return {
    ...session,
    of,
    // Asks the procedure afresh at each call, so it shows the plan after the latest edit.
    cards: async () => (await authoring.planView(of)).steps,
    // Reads the current revision and fingerprint just before editing, so a plain call is up to
    // date. `seen` is spread last and can replace them, or the workspace, with values that should
    // be refused.
    async edit(command: WorkflowGraphCommand, seen: object = {}) {
      const { revision: expectedRevision, fingerprint = '' } = await authoring.getWorkflowGraph(of);
      const request = { ...of, expectedRevision, expectedPlanFingerprint: fingerprint, command };
      return authoring.editWorkflowGraph({ ...request, ...seen });
    },
    // Works like `edit`, but the fingerprint here belongs to the one operation being saved, not to
    // the whole plan.
    async save(operationId: string, patch: StepConfigurationPatch, seen: object = {}) {
      const { revision, fingerprint = '' } = await authoring.getStepConfigurationSchema({
        ...of,
        operationId,
      });
      const request = {
        ...of,
        operationId,
        expectedRevision: revision,
        expectedOperationFingerprint: fingerprint,
      };
      return authoring.saveStepConfiguration({ ...request, patch, ...seen });
    },
  };
}

describe('the plan view', () => {
  test('a paced draft shows its operations, and waits at one gate, not two', async () => {
    const { of, chatSessionId, cards } = await draft({ paced: true });
    // Before the draft is confirmed the cards come from the semantic plan, and the stage gate is
    // the one thing waited for.
    expect(await authoring.planView(of)).toMatchObject({
      steps: [{ origin: 'semantic' }, { dependsOn: ['list_files'] }, { label: 'Mail it to you' }],
      output: { kind: 'email_recipient', label: expect.stringMatching(/^Email · .+@/) },
      pendingInput: [{ id: 'stage_gate:draft' }],
    });
    // An open question in the chat takes the place of the stage gate in the list. The match is on
    // the whole array, so a second entry would fail it.
    chatGateStore.open({ sessionId: chatSessionId, inputId: 'ok?', panelType: 'confirmation', props: {} });
    expect((await authoring.planView(of)).pendingInput).toMatchObject([{ kind: 'chat_gate', id: 'ok?' }]);
    // The graph still gives the unconfirmed draft as its reason, although the plan view now shows
    // the chat's question.
    expect((await authoring.getWorkflowGraph(of)).reason).toMatch(/^Confirm the draft/);

    // Recompiling turns the operations into physical steps, so the first card changes its origin
    // from 'semantic' to 'validated' and gains a connection.
    expect(await authoring.recompileSemantic(of)).toEqual({ status: 'compiled', questionCount: 0 });
    expect((await cards())[0]).toMatchObject({
      origin: 'validated',
      detail: { connectionId: 'files', operationType: 'fetch_records' },
    });
  });

  test('a stale step is not ready, and a waiting build holds both editors but for its own step', async () => {
    const session = await draft();
    const { of } = session;
    // The step is still 'validated', but a stale reason is enough to show it as planned instead of
    // ready.
    session.set('summarize', { staleReason: 'goal_edited' });
    session.set('mail', { state: 'blocked' });
    expect((await session.cards()).map(({ status }) => status)).toEqual(['ready', 'planned', 'needs_fix']);

    const limits = { budgetMaxUsd: 1, wallClockMaxMs: 1, wallClockStartedAt: timestamp() };
    // The build waits at 'mail'. That step id decides below which configuration may still be
    // saved.
    const build = { id: 'build', currentStepId: 'mail', createdAt: timestamp(), ...limits };
    getDb()
      .insert(authoringCompileSessions)
      .values({ ...of, ...build, state: 'awaiting_user_decision' })
      .run();
    // The row alone does not tie the build to the session; the session has to name it as its
    // active one.
    updateSessionRow(getDb(), session.id, { activeCompileSessionId: 'build' });
    expect((await authoring.planView(of)).pendingInput).toMatchObject([
      { id: 'convergence:build:mail', attempts: 0 },
    ]);
    // Graph edits are refused even for 'mail', since they could change the plan under the waiting
    // build. Configuration is held back per step: 'summarize' is refused, while 'mail', where the
    // build waits for the owner, can be saved.
    await expect(session.edit({ kind: 'add_approval', targetId: 'mail' })).rejects.toThrow(/active build/);
    await expect(session.save('summarize', { title: 'Sum up' })).rejects.toThrow(/active test/);
    expect(await session.save('mail', { title: 'Post' })).toMatchObject({ saved: true });
  });
});

describe('editing the graph', () => {
  test('an approval guards its step, has a card, and can be taken away again', async () => {
    const session = await draft();
    expect(await session.edit({ kind: 'add_approval', targetId: 'mail' })).toMatchObject({
      compileStatus: 'compiled',
      revision: session.read().revision,
    });
    // The approval is placed third, directly before its target. It takes over the dependency on
    // 'summarize', and 'mail' now depends on the approval.
    const [, , gate, mail] = await session.cards();
    expect(gate).toMatchObject({ detail: { approvalTarget: 'mail' }, dependsOn: ['summarize'] });
    expect(mail?.dependsOn).toContain(gate?.key);
    expect(session.step('mail')?.physicalStepSnapshot?.humanApproval?.operationId).toBe(gate?.key);

    // Cutting the link between an approval and its target removes the approval altogether: the
    // cards go from four back to three, and the mark on the physical step is gone.
    await session.edit({ kind: 'disconnect', sourceId: gate?.key ?? '', targetId: 'mail' });
    expect(await session.cards()).toHaveLength(3);
    expect(session.step('mail')?.physicalStepSnapshot?.humanApproval).toBeUndefined();
  });

  test('a new step is wired in, and only what changed loses its test', async () => {
    const session = await draft();
    const added = { type: 'draft_message', title: 'Shorten', goal: 'Cut it to three lines.' } as const;
    await session.edit({ kind: 'add_step', ...added, afterId: 'summarize' });
    const id = (await session.cards()).find(({ label }) => label === 'Shorten')?.key ?? '';
    // A data connection replaces the input that 'mail' had from 'summarize': the bindings hold
    // exactly one entry, from the new step.
    await session.edit({ kind: 'connect', sourceId: id, targetId: 'mail', connection: 'data' });
    expect((await authoring.getWorkflowGraph(session.of)).bindings.mail).toMatchObject([{ fromStepId: id }]);
    // The order of the entries is checked along with the states. The steps before the insertion
    // keep their tests; the new step has none yet, and 'mail' loses its own because its input
    // changed.
    expect(Object.entries(session.states())).toEqual([
      ['list_files', 'validated'],
      ['summarize', 'validated'],
      [id, 'proposed'],
      ['mail', 'proposed'],
    ]);

    // After the rebinding 'mail' still depended on 'summarize'. Taking that link away leaves the
    // new step as its sole dependency.
    await session.edit({ kind: 'disconnect', sourceId: 'summarize', targetId: 'mail' });
    expect((await session.cards()).at(-1)?.dependsOn).toEqual([id]);

    // An order connection adds a dependency without passing data, so the input sources of 'mail'
    // stay as they were.
    await session.edit({ kind: 'connect', sourceId: 'list_files', targetId: 'mail', connection: 'order' });
    expect((await session.cards()).at(-1)).toMatchObject({
      dependsOn: [id, 'list_files'],
      detail: { inputSources: [{ fromStepId: id }] },
    });
  });

  test('a refused edit leaves no trace', async () => {
    const session = await draft();
    // Taken before the attempts and compared after them, so one refused command that changed the
    // session would show, even in its revision alone.
    const before = session.read();
    const guard = { kind: 'add_approval', targetId: 'mail' } as const;
    const wire = { kind: 'connect', sourceId: 'list_files', targetId: 'mail', connection: 'data' } as const;
    // The first three rows send a valid command with outdated or foreign identifiers, the others a
    // command that is wrong in itself. Connecting 'mail' to 'list_files' would close a cycle,
    // because 'mail' already depends on it through 'summarize'. For the same reason there is no
    // direct link between the two to disconnect. In the last row any message will do.
    const refused: [WorkflowGraphCommand, RegExp, object?][] = [
      [guard, /plan changed/, { expectedRevision: before.revision - 1 }],
      [guard, /plan changed/, { expectedPlanFingerprint: 'older' }],
      [guard, /Session not found in workspace/, { workspaceId: 'other' }],
      [{ ...guard, targetId: 'list_files' }, /no valid target/],
      [{ ...wire, sourceId: 'mail', targetId: 'list_files', connection: 'order' }, /cycle/],
      [{ ...wire, toField: '__proto__.x' }, /Invalid field name/],
      [{ kind: 'disconnect', sourceId: 'list_files', targetId: 'mail' }, /no such connection/],
      [{ kind: 'add_step', type: 'edit_artifact', title: 'Edit', goal: 'Edit the report.' }, /./],
    ];
    for (const [command, message, seen] of refused) {
      await expect(session.edit(command, seen)).rejects.toThrow(message);
    }
    expect(session.read()).toEqual(before);
  });
});

describe("a step's configuration", () => {
  test('a new name keeps every test; another argument reaches the step and costs them', async () => {
    const session = await draft();
    // The title is trimmed, and as a name has no effect on what the step does, its card stays
    // ready.
    await session.save('list_files', { title: ' Look ' });
    expect((await session.cards())[0]).toMatchObject({ label: 'Look', status: 'ready' });

    // An outdated fingerprint is answered with `saved: false` instead of an error, unlike the
    // invalid values after it, which reject.
    const stale = { expectedOperationFingerprint: 'older' };
    expect(await session.save('list_files', { title: 'Lost' }, stale)).toMatchObject({ saved: false });
    await expect(session.save('list_files', { goal: ' ' })).rejects.toThrow(
      'Goal / instructions is required',
    );
    await expect(session.save('mail', { query: 'x' })).rejects.toThrow('no editable search query');
    // The recipient is filled by a binding, so a fixed value for the same field is refused rather
    // than left to compete with it.
    await expect(session.save('mail', { toolArgs: { to: 'x@example.com' } })).rejects.toThrow(
      'Field to is bound',
    );

    expect(await session.save('list_files', { toolArgs: { path: 'invoices' } })).toMatchObject({ ok: true });
    expect(session.step('list_files')?.physicalStepSnapshot?.staticInputs).toEqual({ path: 'invoices' });
    // The changed path costs 'list_files' its test, and also the two steps that build on its
    // output.
    expect(Object.values(session.states())).toEqual(['proposed', 'proposed', 'proposed']);
    // Just the title and the arguments are marked as edited by the owner. The refused goal left no
    // mark.
    expect(
      await authoring.getStepConfigurationSchema({ ...session.of, operationId: 'list_files' }),
    ).toMatchObject({
      toolValues: { path: 'invoices' },
      operation: { userEditedFields: ['title', 'toolArgs'] },
    });
  });
});

test("the owner's answer settles its question and reaches the step", async () => {
  // 'shelf' is required and declared as coming from the user, so the compiler has to ask for it
  // when the plan gives no value.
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
  // The empty `toolArgs` leave the shelf open, which is what raises the question answered below.
  const first = { type: 'search_records', toolArgs: {}, sourceRefs: [], inferredTools: ['list_shelf'] };
  const session = await draft({ first });
  const [question] = (await authoring.planView(session.of)).compileQuestions;
  const answer = { questionId: question?.id ?? '', toolName: 'list_shelf', field: 'shelf', value: 'B2' };
  // One answer makes one mapping, and it names the step that will change. Afterwards nothing is
  // pending in the plan view.
  expect(await authoring.answerCompileQuestion({ ...session.of, ...answer })).toMatchObject({
    applied: true,
    totalMappings: 1,
    willAffectSteps: ['list_files'],
  });
  expect((await authoring.planView(session.of)).pendingInput).toEqual([]);
});

test('a rethink clears the plan in one event, and only for the revision that was seen', async () => {
  // Rethinking writes to the planner's chat, so this test gets a runtime of its own, put back when
  // it ends.
  onTestFinished(standIn(agentRuntime, new AgentRuntime()));
  const session = await draft();
  // A step in the middle of a test is cleared as well, which is why three steps are affected and
  // not two.
  session.set('mail', { state: 'testing' });
  const { revision } = session.read();
  // Emptied in place, so the comparison below sees just the events that rethinking adds.
  session.events.length = 0;
  // The revision is fixed outside the function, so the second call repeats the old one. The first
  // call has raised it by one, and the repeat is refused.
  const rethink = () =>
    authoring.rethinkPlan({ ...session.of, expectedRevision: revision, reason: 'three_failures' });
  expect(await rethink()).toEqual({ affected: 3, newRevision: revision + 1 });
  await expect(rethink()).rejects.toThrow(/reload and retry/);
  // One event lists all three steps, where clearing them one by one would have produced three.
  expect(session.events).toMatchObject([
    { payload: { cascadeReason: 'rethink_plan', affectedStepIds: ['list_files', 'summarize', 'mail'] } },
  ]);
  expect(await session.cards()).toEqual([]);
  expect(getDb().select().from(chatMessages).all().at(-1)?.content).toMatch(/after three failed/);
});

test('a preview is composed of the most refined real records, and outlasts a failed attempt', async () => {
  const session = await draft();
  const { of } = session;
  // Records a finished test run with the given output and points the step at it, as a successful
  // test would. The output lives in the run and not in the step, so both parts are needed. The
  // default mode marks it as a real call.
  const passed = (
    stepId: string,
    toolName: string,
    output: unknown,
    validationMode = 'dispatch_only' as const,
  ) => {
    const lastTestRunId = openTestRun('default', session.id, stepId);
    closeTestRun(lastTestRunId, { output });
    const test = { lastTestRunId, lastTestStatus: 'succeeded', lastTestAt: timestamp() } as const;
    session.set(stepId, { ...test, validationMode, physicalStepSnapshotJson: step(stepId, { toolName }) });
  };
  expect(await authoring.getOutputPreview(of)).toEqual({ kind: 'none' });
  passed('mail', 'web_search', { results: [{ title: 'Made up' }] });
  // The output looks usable, but a mocked run is not real data. The step gets a fallback preview
  // and zero records, and no model reply is queued for it.
  session.set('mail', { validationMode: 'mocked' });
  expect(await authoring.getOutputPreview(of)).toMatchObject({ kind: 'fallback', stepId: 'mail' });
  expect(await authoring.generateOutputPreview(of)).toEqual({ ran: true, recordCount: 0 });

  // Counting goes by content: a text block with words is one record and an empty one is none, a
  // plain array counts its items, and an empty `results` gives zero even beside a summary.
  for (const [output, recordCount] of [
    [[{ type: 'text', text: '[FILE] invoice.txt' }], 1],
    [[{ type: 'text', text: '' }], 0],
    [[{ id: 1 }, { id: 2 }], 2],
    [{ summary: 'Nothing new.', results: [] }, 0],
  ] as const) {
    passed('list_files', 'mcp_files_list_directory', output);
    // Without records the model is not asked. A reply queued for such a case would be left over
    // and answer a later request.
    if (recordCount > 0) models.reply('{"content": "Some files.", "description": ""}');
    expect(await authoring.generateOutputPreview(of)).toEqual({ ran: true, recordCount });
  }

  // The filtered list should win over the raw search of the later step. The empty object is not a
  // record, so the count is 1; taking the search results would have given 2.
  passed('list_files', 'filter_unseen', { unseen: [{ title: 'New bid' }, {}] });
  passed('summarize', 'web_search', { results: [{ title: 'New bid' }, { title: 'Old bid' }] });
  models.reply('{"content": "One new bid.", "description": ""}');
  expect(await authoring.generateOutputPreview(of)).toEqual({ ran: true, recordCount: 1 });
  expect(JSON.stringify(models.requests.at(-1)?.body)).toMatch(/Compose the email.*New bid/);

  // Neither reply is the JSON that is expected. Two are queued so that a second attempt fails too.
  models.reply('No.');
  models.reply('No.');
  expect(await authoring.generateOutputPreview(of)).toMatchObject({ skippedReason: 'provider_error' });
  // The failure did not overwrite the stored preview, which still shows the text composed from the
  // one new record.
  expect(await authoring.getOutputPreview(of)).toMatchObject({
    payload: {
      destination: 'email',
      description: 'Live preview composed from 1 real record(s).',
      skeletonContent: 'One new bid.',
    },
  });
});

test('a step that the owner has removed stays away when another is edited', async () => {
  const { of, cards, save } = await draft();
  const { revision: expectedRevision } = await authoring.getWorkflowGraph(of);
  // A revision that does not match is refused and changes nothing: the three cards remain, and the
  // revision read before still works for the real removal.
  await expect(
    authoring.removeStep({ ...of, stepId: 'mail', expectedRevision: expectedRevision + 1 }),
  ).rejects.toThrow('revision');
  expect(await cards()).toHaveLength(3);
  await authoring.removeStep({ ...of, stepId: 'mail', expectedRevision });
  // Saving another step works the plan through again, which is where a removed step could come
  // back if the removal had touched its card alone.
  await save('summarize', { goal: 'Be brief.' });
  expect((await cards()).map(({ key }) => key)).toEqual(['list_files', 'summarize']);
});
