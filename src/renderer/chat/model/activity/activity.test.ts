/*
 * Checks the functions that derive what the chat shows from the record of a reply: created
 * entities, a panel to restore, the list of steps and the rows of browser work. Each state is
 * built from `initialTraceState` plus the few fields that a case is about, and nothing is drawn.
 * The browser cases fold a series of events through `applyBrowserTrace`, so the order in which
 * events are listed is part of what they test.
 */
import { describe, expect, it } from 'vitest';
import type { ActivityState, ToolCallEntry } from './activityState.ts';
import { initialTraceState } from './activityState.ts';
import { buildStreamingStepsFromTrace } from './buildStreamingStepsFromTrace.ts';
import { applyBrowserTrace, type BrowserEvent } from './browserRuns.ts';
import { actionTag, formatBytes, summarizeRow } from './browserRow.ts';
import { extractCreatedEntities } from './createdEntities.ts';
import { selectRecoverablePanel } from './selectRecoverablePanel.ts';

/**
 * A finished call that created an artifact, unless `more` says otherwise. `more` replaces whole
 * fields: a `result` given there must bring its own `id` and type, as nothing is merged into it.
 */
const call = (tool: string, id: string, more: Partial<ToolCallEntry> = {}): ToolCallEntry => ({
  tool,
  status: 'done',
  result: { id, entityType: 'artifact', name: `Document ${id}` },
  ...more,
});

it('offers what a reply created once, and only what can be opened', () => {
  const snapshot = { ...initialTraceState, stepId: 's', stepName: 'S', stepIndex: 0 };
  // Entity 1 comes twice and is offered once. Call 3 is still running, `get_entity` creates
  // nothing, and a `custom_tool` is not among what can be opened, so 3, 4 and 5 are missing from
  // the result.
  const state: ActivityState = {
    ...initialTraceState,
    toolCalls: [
      call('output_artifact', '1', { entityName: 'Price list' }),
      call('output_artifact', '1'),
      call('output', '2'),
      call('output_artifact', '3', { status: 'running' }),
      call('get_entity', '4'),
      call('output', '5', { result: { id: '5', entityType: 'custom_tool' } }),
      call('output', '7', { result: { id: '7', entityType: 'hook', name: 'Mondays', playbookId: '8' } }),
    ],
    completedStepSnapshots: [
      {
        ...snapshot,
        toolCalls: [call('output_artifact', '6', { result: { id: '6', entityType: 'agent' } })],
      },
    ],
  };
  // The name given with the call wins over the one in the result, and without either the type
  // stands in, as for 6. A hook is offered under its `playbookId`, hence 8 and not 7. Calls of the
  // current step precede those of completed ones.
  expect(extractCreatedEntities(state)).toEqual([
    { id: '1', entityType: 'artifact', name: 'Price list' },
    { id: '2', entityType: 'artifact', name: 'Document 2' },
    { id: '8', entityType: 'hook', name: 'Mondays' },
    { id: '6', entityType: 'agent', name: 'agent' },
  ]);
  expect(extractCreatedEntities()).toEqual([]);
});

describe('the panel to show again after a reload', () => {
  const panel = (inputId: string) => ({ type: 'ui_panel', panelType: 'ask_user', inputId });
  const resolved = (inputId: string) => ({ type: 'ui_panel_resolved', inputId });

  // Only the last unresolved panel is a candidate: once `b` is answered, `a` does not come back. A
  // panel on screen blocks recovery until its own id is among the answered ones.
  it.each([
    ['the last one', [panel('a'), panel('b')], {}, 'b'],
    ['none that was resolved', [panel('a'), resolved('a')], {}, undefined],
    ['no older one when the last was answered', [panel('a'), panel('b')], { answered: ['b'] }, undefined],
    ['none while another waits on screen', [panel('a')], { pending: 'x' }, undefined],
    [
      'the next one when the one on screen is answered',
      [panel('a'), panel('b')],
      { pending: 'a', answered: ['a'] },
      'b',
    ],
    ['none without events', [], {}, undefined],
  ])('%s', (_, events, { pending, answered = [] }: { pending?: string; answered?: string[] }, expected) => {
    const pendingPanel = pending === undefined ? null : { inputId: pending };
    const found = selectRecoverablePanel({ events, pendingPanel, providedInputIds: new Set(answered) });
    // When nothing is expected, `expected &&` yields undefined, so one assertion serves both
    // outcomes. The events carry no props, and the result has an empty object for them.
    expect(found).toEqual(expected && { panelType: 'ask_user', inputId: expected, props: {} });
  });
});

it('lists the steps of a reply that is still coming', () => {
  // The text is an argument of its own and not part of the state; when empty it adds no step.
  const types = (state: ActivityState, text: string) =>
    buildStreamingStepsFromTrace(state, text).map(({ type }) => type);
  expect(types(initialTraceState, '')).toEqual([]);
  const state: ActivityState = {
    ...initialTraceState,
    contextItems: [{ kind: 'memory', name: 'A', activation: 'smart' }],
    toolCalls: [call('a', '1')],
    statusMessages: ['Working'],
  };
  expect(types(state, 'Hello')).toEqual(['context', 'tool', 'status', 'text']);
});

describe('browser work', () => {
  // The sequence number identifies an action: a second event with the same `seq` updates it.
  // Connection and holder are the same throughout, so they never cause a new row here.
  const action = (seq: number, more = {}): BrowserEvent => ({
    type: 'browser_action',
    connectionId: 'c',
    holder: 'h',
    seq,
    tool: 'browser_click',
    runningLabel: 'Clicking',
    doneLabel: 'Clicked',
    status: 'running',
    decision: 'auto',
    basis: 'allowed_site',
    at: '2026-03-01T09:00:00Z',
    ...more,
  });
  // The path is made from the number, so that a screenshot can be traced to its action: 1 gives
  // `1.png`.
  const view = (seq: number): BrowserEvent => ({
    type: 'browser_view',
    connectionId: 'c',
    holder: 'h',
    seq,
    path: `${seq}.png`,
    at: '',
  });
  const file: BrowserEvent = {
    type: 'browser_download',
    connectionId: 'c',
    holder: 'h',
    seq: 9,
    name: 'a.pdf',
    path: '/a.pdf',
    bytes: 1,
    read: true,
  };
  const fold = (...events: BrowserEvent[]) => events.reduce(applyBrowserTrace, initialTraceState);

  it('ignores a screenshot without its action, and a start that comes after the end', () => {
    // The first screenshot has no action yet and is dropped, and the second one is attached. The
    // last event says `running` again after the error, and must not bring the action back to life.
    const { browser } = fold(
      view(1),
      action(1),
      view(1),
      action(1, { status: 'error', error: 'Gone' }),
      action(1),
    );
    expect(browser.runs).toMatchObject([
      { actions: [{ status: 'error', error: 'Gone', screenshot: { path: '1.png' } }], downloads: [] },
    ]);
    // `toBe` asks for the very same object: an event that is ignored may not even copy the state.
    expect(fold(view(1))).toBe(initialTraceState);
  });

  it('keeps one row until something else is told, and finds an action again in an earlier one', () => {
    // The repeated download is kept once, and neither it nor the action after it opens a new row.
    const first = fold(action(1), file, file, action(2));
    expect(first.browser.runs).toMatchObject([
      { actions: [{ seq: 1 }, { seq: 2 }], downloads: [{ name: 'a.pdf' }] },
    ]);
    // Prose in the narration closes the row, so the next new action has to start another.
    const talked = { ...first, narration: [...first.narration, { kind: 'prose' as const, content: 'So' }] };
    // Action 3 is new and opens the second row. Action 1 is known, so its end is written into the
    // first row although that one is closed.
    const second = [action(3), action(1, { status: 'done' })].reduce(applyBrowserTrace, talked);
    expect(second.browser.runs).toMatchObject([
      { actions: [{ status: 'done' }, {}] },
      { actions: [{ seq: 3 }] },
    ]);
    // The entry refers to its row by position, so 1 is the second row. That it is still the last
    // entry shows that the late update of action 1 added none.
    expect(second.narration.at(-1)).toEqual({ kind: 'browser', run: 1 });
  });

  it('counts a refused action as refused and not as failed', () => {
    const { actions } = fold(action(1, { status: 'error', basis: 'refused' }), action(2)).browser.runs[0]!;
    // Action 2 never ended, yet nothing counts as running once the turn is over. The refused
    // action has the status `error` but is left out of `failed`.
    expect(summarizeRow(actions, { turnActive: false, downloads: 2 })).toEqual({
      total: 2,
      running: 0,
      failed: 0,
      refused: 1,
      downloads: 2,
      live: false,
      label: 'Worked in the browser · 2 actions',
    });
    // The same actions during the turn: action 2 now counts as running, and downloads default to
    // 0.
    expect(summarizeRow(actions, { turnActive: true })).toMatchObject({
      running: 1,
      downloads: 0,
      live: true,
    });
    expect(actionTag('refused')).toEqual({ label: 'Refused', tone: 'destructive' });
    expect(actionTag('read_only')).toBeUndefined();
  });

  // Sizes that make no sense give an empty text. Units step by 1024, and a decimal appears only
  // when needed: 1536 / 1024 is 1.5, while 1024 gives `1 KB`.
  it.each([
    [-1, ''],
    [Number.NaN, ''],
    [1023, '1023 B'],
    [1024, '1 KB'],
    [1536, '1.5 KB'],
    [1048576, '1 MB'],
    [3 * 1024 ** 3, '3 GB'],
  ])('writes %s bytes as "%s"', (bytes, text) => expect(formatBytes(bytes)).toBe(text));
});
