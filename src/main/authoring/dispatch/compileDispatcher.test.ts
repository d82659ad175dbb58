/*
 * Exercises compiling from the request to the stored steps, diagnostics and events, against a test
 * database. The coalescer is tested alone with fake timers, while most other cases build a session
 * in legacy mode, schedule a compile and flush it at once, so they need not wait for the delay.
 * After that they read the session again and compare its rows, error codes and published events.
 * The last cases cover the planner's own compile tool and the value suggestions.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { getDb, runWorkbenchEvidence, stagedRecords, timestamp, upsertSetting } from '#main/db/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { SessionRequirementsSchema } from '#shared/schemas/sessionRequirements.ts';
import { folderSummaryProposal } from '#tests/support/standIns/offline/planner.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith, step } from '../authoring.fixture.ts';
import { callAsPlanner, usePlanner } from '../planner/planner.fixture.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { createCompileCoalescer } from './compileCoalescer.ts';
import { flushPendingCompile, scheduleCompile } from './compileDispatcher.ts';
import { shortRelativeDate, suggestWorkspaceValues } from './valueSuggestions.ts';

useTestDatabase();
usePlanner();

test('a burst of requests is one compile, and a cancelled one none', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // A handler that throws shows both paths at once: the timer swallows the error, and the flush
  // further down passes it on.
  const handler = vi.fn<() => void>(() => {
    throw new Error('broken');
  });
  const coalescer = createCompileCoalescer(handler, { debounceMs: 100 });
  const ask = (sessionId: string, revision: number, ...affectedStepIds: string[]) =>
    coalescer.trigger({ sessionId, affectedStepIds, revision });
  ask('s', 7, 'b');
  // The second request at 60 ms moves the deadline from 100 to 160. After another 60 ms the clock
  // stands at 120, so nothing may have run yet.
  vi.advanceTimersByTime(60);
  ask('s', 5, 'a');
  ask('dropped', 1);
  coalescer.cancel('dropped');
  vi.advanceTimersByTime(60);
  expect(handler).not.toHaveBeenCalled();
  vi.runAllTimers();
  // The timer has already taken the request, so this flush finds nothing and must not call the
  // handler again.
  await coalescer.flush('s');
  // No step ids means the whole plan, and the request for `c` that follows must not narrow it.
  ask('s', 8);
  ask('s', 8, 'c');
  await expect(coalescer.flush('s')).rejects.toThrow('broken');
  // The flush removed the entry and its timer, so running the timers adds no third call.
  vi.runAllTimers();
  expect(handler.mock.calls).toEqual([
    [{ sessionId: 's', affectedStepIds: ['a', 'b'], fullPlan: false, revision: 7 }],
    [{ sessionId: 's', affectedStepIds: ['c'], fullPlan: true, revision: 8 }],
  ]);
});

/**
 * Makes a session whose steps are compiled as rows, with requirements that are valid but ask for
 * little. A test overrides just the requirement it is about.
 */
function legacy(steps: PhysicalStep[], requirements: object = {}) {
  const session = sessionWith(steps, { authoringMode: 'legacy' });
  const requirementsJson = SessionRequirementsSchema.parse({
    cadence: { kind: 'manual' },
    outputShape: 'none',
    outputDestination: { kind: 'none' },
    ...requirements,
  });
  updateSessionRow(getDb(), session.id, { requirementsJson });
  return {
    ...session,
    // Read from the store at each call, so that a test sees the steps as the last compile left
    // them.
    steps: () => stepStateService.listPhysicalSteps(session.id),
    codes: () => session.read().compileDiagnostics?.compilationErrors.map(({ code }) => code),
    // One entry for each repair event, which lets a test count how often repairs were applied.
    summaries: () =>
      session.events.flatMap((e) => (e.type === 'auto_repair_applied' ? e.payload.summary : [])),
    async compile(revision = session.read().revision) {
      // A null step id asks for the whole plan. The flush then runs the compile at once and lets
      // its failure fail the test.
      scheduleCompile({ sessionId: session.id, changedStepId: null, revision });
      await flushPendingCompile(session.id);
    },
  };
}

/**
 * The last argument overrides the defaults, including the action type.
 */
const call = (id: string, toolName: string, staticInputs = {}, rest: Partial<PhysicalStep> = {}) =>
  step(id, { toolName, staticInputs, actionType: 'create', ...rest });
const report = call('report<find', 'output', { kind: 'artifact', payload: {} });
const stage = call('stage<find', 'stage_record', {
  collection: 'bids',
  key: '{{record.url}}',
  fields: { url: '{{record.url}}' },
});

describe('automatic repair', () => {
  test('stages what a fetch brings before a document is written, once', async () => {
    // The plan starts with a fetch and a document alone; the staging and the query step in between
    // have to come from the repair.
    const session = legacy([step('find', { goal: 'Find the new paving bids.' }), report]);
    await session.compile();
    // The second compile meets the repaired plan and must find nothing more to do, so the single
    // summary below proves that steps are not staged twice.
    await session.compile();
    expect(session.steps()).toMatchObject([
      { id: 'find' },
      { id: 'stage_find', staticInputs: { collection: 'paving_bids' } },
      { id: 'query_find', staticInputs: { collection: 'paving_bids' } },
      { id: 'report', inputSources: [{ fromStepId: 'query_find', fromField: 'records' }] },
    ]);
    expect(session.codes()).toEqual([]);
    expect(session.summaries()).toEqual(['Auto-repaired 1 wire · 1 staging step added · 1 consumer rewired']);
    // The repair raises the session's revision. Had the compile gone on with the earlier one, its
    // result would count as outdated.
    expect(session.events.at(-1)).toMatchObject({ type: 'compile_complete', payload: { outdated: false } });
  });

  // In both cases the repair has to be dropped as a whole, and the missing staging is still
  // reported as an error.
  test.each([
    ['the owner edited the step', true, 0],
    ['the request is of an older revision', false, -1],
  ])('changes nothing when %s', async (_why, userEdited, revision) => {
    const session = legacy([step('find'), report]);
    // The mark is on the document step, the one whose input the repair would have rewired.
    session.set('report', { userEdited });
    await session.compile(revision);
    expect(session.steps().map(({ id }) => id)).toEqual(['find', 'report']);
    expect(session.codes()).toContain('missing_staging');
  });

  test('aligns a collection, and finalizes before the document', async () => {
    // Two things are wrong at the start: the stage step writes to `bids` while the finalize step
    // reads `tenders`, and the document comes before the finalizing.
    const session = legacy([
      step('find'),
      stage,
      call('report', 'output', { kind: 'artifact', payload: {} }),
      call('finalize', 'finalize_records', { collection: 'tenders', keys: [] }),
    ]);
    await session.compile();
    // The first step is left out, since the repair concerns just the three after it.
    expect(session.steps().slice(1)).toMatchObject([
      { staticInputs: { collection: 'tenders' } },
      { id: 'finalize' },
      { id: 'report' },
    ]);
  });

  // A manual run has an owner present who can be asked for the code. The daily case expects
  // neither an input in the draft nor a template in the step.
  test.each([
    ['manual', { kind: 'manual' }, ['code']],
    ['daily', { kind: 'daily' }, undefined],
  ])('asks at launch for what only the owner knows: %s', async (_kind, cadence, inputs) => {
    useTool({ name: 'unlock', execute: async () => ({}), userOnlyInputs: ['code'] });
    // Two steps need the same code, yet the draft must gain one input, which both share.
    const session = legacy([call('a', 'unlock'), call('b', 'unlock')], { cadence });
    await session.compile();
    expect(session.read().playbookDraft?.inputs?.map(({ id }) => id)).toEqual(inputs);
    // `inputs &&` gives undefined for the daily case, so one line checks both outcomes.
    expect(session.steps()[1]?.staticInputs?.code).toBe(inputs && '{{ inputs.code }}');
  });
});

describe('an unwired input', () => {
  // Subject and body are given, which leaves the recipient as the one input to fill.
  const mail = call('mail', 'gmail_send', { subject: 'Bids', body: 'Here.' }, { approvalRequired: true });
  const inputs = (...names: string[]) => ({
    inputs: names.map((name) => ({ name, type: 'string', sampleValue: 'sample@example.com' })),
  });

  test('is bound to its run input by name, never to the sample', async () => {
    // `date_to` contains the word `to` but must not count as a recipient, so `recipient_email`
    // remains the single candidate.
    const session = legacy([mail], inputs('date_to', 'recipient_email'));
    await session.compile();
    expect(session.steps()[0]?.staticInputs?.to).toBe('{{ inputs.recipient_email }}');
  });

  test("becomes a question with this workspace's recipients, unless that is switched off", async () => {
    const to = (address: string) => ({ ...mail, id: address, staticInputs: { to: address } });
    // The same address in two spellings must give one suggestion, and a list of two addresses
    // none. The recipient in the other workspace must not show up either.
    sessionWith([to('ann@example.com'), to('ANN@example.com'), to('a@example.com, b@example.com')]);
    sessionWith([to('other@example.com')], { workspaceId: 'other' });
    // The dependency on a step that does not exist raises an error of its own, which no answer can
    // settle and which must outlast the promotion.
    const session = legacy([{ ...mail, dependsOn: ['gone'] }]);
    await session.compile();
    expect(session.read().compileDiagnostics?.clarifications).toMatchObject([
      {
        question: 'Who should receive this email (gmail_send)?',
        hint: 'mail · gmail_send · to',
        suggestedValues: [
          { value: expect.stringMatching(/^ann@/i), description: 'from prior draft · today' },
        ],
      },
    ]);
    expect(session.codes()).not.toContain('required_input_unwired');
    expect(session.codes()).toContain('dependency_unresolved');

    // With the setting off, the next compile keeps the plain error instead of asking.
    upsertSetting('default', 'compile.promote_unwired', 'false');
    await session.compile();
    expect(session.codes()).toContain('required_input_unwired');
  });

  test('that two steps could supply offers both', async () => {
    // This tool requires a list called `items`, which either of the two steps before it could
    // supply.
    useTool({
      name: 'tally',
      execute: async () => ({}),
      inputSchema: { type: 'object', properties: { items: { type: 'array' } }, required: ['items'] },
    });
    const session = legacy([step('a'), step('b'), call('sum', 'tally')]);
    await session.compile();
    // Each value names the step and its output, so that a pick says exactly what to wire.
    expect(session.read().compileDiagnostics?.clarifications).toMatchObject([
      { suggestedValues: [{ value: 'a|hits' }, { value: 'b|hits' }] },
    ]);
  });
});

test('a session that is being saved is left alone', async () => {
  const session = legacy([step('find'), report]);
  // The state is changed behind the session's back, as if the saving had begun after the steps
  // were made. The handler must return before it records any event.
  updateSessionRow(getDb(), session.id, { state: 'promoting' });
  await session.compile();
  expect(session.events).toEqual([]);
});

test('compile_plan compiles a semantic plan anew, and keeps the tests of its steps', async () => {
  const session = sessionWith();
  // Without a plan the tool answers with a status and does not fail.
  expect(await callAsPlanner(session.id, 'compile_plan')).toMatchObject({ ok: true, status: 'no_steps' });
  await callAsPlanner(session.id, 'propose_semantic_plan', folderSummaryProposal('.'));
  // Marks one step as tested, to see whether the new compile preserves that.
  session.set('list_files', { state: 'validated' });
  // The stored result is made to say `blocked`, so the answer `compiled` can come just from
  // compiling again and not from what was stored.
  const semanticCompileResultJson = { ...session.read().semanticCompileResult, status: 'blocked' };
  updateSessionRow(getDb(), session.id, { semanticCompileResultJson });
  expect(await callAsPlanner(session.id, 'compile_plan')).toMatchObject({ ok: true, status: 'compiled' });
  expect(session.states()).toEqual({ list_files: 'validated', summarize: 'proposed', mail: 'proposed' });
  // That event belongs to the compile of rows, so its absence shows that the semantic path was
  // taken.
  expect(session.events.map(({ type }) => type)).not.toContain('compile_progress');
});

test('suggests dates, and the latest collections and pages of the workspace', () => {
  const ago = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  // `bids` occurs twice, and its latest use has to win without a second entry. The row of the
  // other workspace must stay out, recent as it is.
  const rows = [
    ['default', 'bids', 9],
    ['default', 'leads', 3],
    ['default', 'bids', 0],
    ['other', 'secret', 0],
  ] as const;
  for (const [id, [workspaceId, name, days]] of rows.entries()) {
    const row = { id: `${id}`, workspaceId, scopeId: 'r', scopeKind: 'run' as const };
    const record = { collection: name, keyHash: row.id, keyOriginal: '', fields: {}, createdAt: timestamp() };
    getDb()
      .insert(stagedRecords)
      .values({ ...row, ...record, updatedAt: ago(days) })
      .run();
    // The blank title and the padded address check that the label falls back to the address,
    // trimmed.
    const page = {
      sourceTool: '',
      url: ` https://${name}.test `,
      title: ' ',
      content: '',
      contentHash: row.id,
      bytes: 0,
    };
    getDb()
      .insert(runWorkbenchEvidence)
      .values({ ...row, ...page, fetchedAt: ago(days) })
      .run();
  }
  // The fixed time is late in the evening and on the first of a month, so yesterday has to cross a
  // month's end without slipping by a day.
  const picks = (fieldName: string) =>
    suggestWorkspaceValues({ workspaceId: 'default', fieldName, nowIso: '2026-03-01T23:00:00' }).map(
      ({ label, description }) => `${label}: ${description}`,
    );
  expect(picks('collection')).toEqual(['bids: last used today', 'leads: last used 3 days ago']);
  expect(picks('pageUrl')).toEqual([
    'https://bids.test: fetched today',
    'https://leads.test: fetched 3 days ago',
  ]);
  expect(picks('startDate')).toContain('Yesterday: 2026-02-28');
  // `update` ends in the letters of `date` but is no date field, so it gets no suggestions.
  expect(picks('update')).toEqual([]);
  // The values lie near the borders: 29.6 days already count as a month and 360 as a year.
  expect([1.5, 29.6, 360].map((days) => shortRelativeDate(ago(days)))).toEqual([
    'yesterday',
    '1 mo ago',
    '1 yr ago',
  ]);
});
