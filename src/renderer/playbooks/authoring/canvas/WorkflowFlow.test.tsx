/*
 * Drives the workflow view in a real browser and checks what it shows and what it sends. The flow
 * helper mounts it over canned answers, waits until editing is possible and returns shortcuts for
 * finding buttons and steps, pressing keys and reading the inputs sent. The longer tests then swap
 * an answer between actions to imitate a newer plan, a refusal or a failed read. Two tests call
 * the topology and patch functions directly, without drawing anything.
 */
import { useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import { afterEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { workflowDraftPatch } from '../inspector/setupDrafts.ts';
import { card, trackWith } from '../steps/steps.fixture.ts';
import { layoutOfTopology, workflowConnections, workflowTopologyKey } from './topology.ts';
import { WorkflowFlow } from './WorkflowFlow.tsx';

afterEach(() => void toast.dismiss());

/**
 * b names a twice, and c names itself and a step that does not exist; the first test shows that
 * neither entry of c becomes a connection.
 */
const STEPS = [
  card('a'),
  card('gate', { dependsOn: ['a'], detail: { approvalTarget: 'b' } }),
  card('b', {
    dependsOn: ['a', 'a', 'gate'],
    detail: { inputSources: [{ fromStepId: 'a', fromField: 'x', toField: 'body' }] },
  }),
  card('c', { dependsOn: ['c', 'gone'] }),
];
/**
 * Only gate is an approval, so it is the one step that takes no connection edits. The fingerprint
 * differs from the operation's below, which lets the assertions tell the two apart.
 */
const GRAPH = {
  revision: 4,
  fingerprint: 'plan',
  editable: true,
  bindings: {},
  operations: STEPS.map(({ key }) => ({ id: key, type: key === 'gate' ? 'ask_approval' : 'verify' })),
};
const CONFIGURATION = {
  revision: 4,
  operationId: 'a',
  fingerprint: 'op',
  editable: true,
  fields: [{ key: 'title', label: 'Step name', type: 'string', required: true }],
  toolFields: [{ key: 'label', label: 'Label', type: 'string', required: false }],
  values: { title: 'Do a' },
  toolValues: { label: 'Payments' },
};
const fail = (message: string) => () => Promise.reject(new Error(message));

/**
 * The button unmounts the view and mounts it anew, while the page and its storage stay. The fixed
 * height gives the canvas a size to measure.
 */
function Leavable({ children }: { children: ReactNode }) {
  const [isThere, setThere] = useState(true);
  return (
    <>
      <button onClick={() => setThere(!isThere)}>{isThere ? 'Leave' : 'Come back'}</button>
      {isThere && <div style={{ height: 740 }}>{children}</div>}
    </>
  );
}

/** Unsaved edits outlive a test, so each has a session of its own. */
async function flow(sessionPromoted = false) {
  await page.viewport(1100, 800);
  const drawn = await renderInWindow(
    <Leavable>
      <WorkflowFlow
        workspaceId="w"
        authoringSessionId={crypto.randomUUID()}
        revision={4}
        planSteps={STEPS}
        track={trackWith({ sessionPromoted })}
        editRequest={null}
        onAskAboutStep={() => {}}
        onOpenInPlan={() => {}}
      />
    </Leavable>,
    {
      answers: {
        'authoring.getWorkflowGraph': () => GRAPH,
        'authoring.getStepConfigurationSchema': () => CONFIGURATION,
      },
    },
  );
  const { screen, main } = drawn;
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  // Add step is disabled until the graph has arrived, so this wait keeps later actions from being
  // refused. A promoted session has no such button.
  if (!sessionPromoted) await expect.element(button('Add step')).toBeEnabled();
  return {
    ...drawn,
    button,
    node: (key: string) => screen.getByLabelText(new RegExp(`^Step \\d: Do ${key}`)),
    sent: (name: string) =>
      main.calls.filter(({ path }) => path === `authoring.${name}`).map(({ input }) => input),
    async press(id: string, keys: string) {
      // Steps and connections both carry data-id, so one lookup serves for a and for data-a->b. It
      // runs again after the wait to get the element now on the page.
      const find = () => document.querySelector<HTMLElement>(`[data-id="${id}"]`);
      await expect.poll(find).not.toBeNull();
      find()?.focus();
      await userEvent.keyboard(keys);
    },
  };
}

it('draws each dependency once, chains a step that has none, and lays out by structure alone', () => {
  // The double a gives one connection, of kind data because b has an input from it. With no usable
  // dependency, c is chained to b, the step before it.
  expect(workflowConnections(STEPS).map(({ id }) => id)).toEqual([
    'order-a->gate',
    'data-a->b',
    'approval-gate->b',
    'order-b->c',
  ]);
  expect(workflowTopologyKey(STEPS.map((step) => ({ ...step, label: '', status: 'ready' })))).toBe(
    workflowTopologyKey(STEPS),
  );
  // Two steps that wait for each other, named like members that a plain object inherits. Both must
  // still get a place, here 196 apart.
  const odd = [
    card('constructor', { dependsOn: ['__proto__'] }),
    card('__proto__', { dependsOn: ['constructor'] }),
  ];
  const corners = [...layoutOfTopology(workflowTopologyKey(odd)).automatic.values()];
  expect(corners.map(({ y }) => y).toSorted((one, other) => one - other)).toEqual([16, 212]);
});

it('saves a connection dropped on a step against the plan that the editor opened with', async () => {
  const { screen, main, queryClient, button, node, sent } = await flow();
  const port = screen.getByLabelText('Connect from Do a');
  await userEvent.dragAndDrop(port, node('gate'), { steps: 4 });
  expect(screen.getByRole('dialog').query()).toBeNull();
  await userEvent.dragAndDrop(port, node('c'), { steps: 4 });

  // A newer plan arrives while the editor is open. The save must still send revision 4, or the
  // change would be checked against a plan that the owner did not start from.
  main.answer('authoring.getWorkflowGraph', () => ({ ...GRAPH, revision: 5, fingerprint: 'newer' }));
  await queryClient.invalidateQueries({ queryKey: [['authoring']] });
  main.answer('authoring.editWorkflowGraph', fail('The plan has changed.'));
  await button('Save connection').click();
  await expect.element(screen.getByRole('dialog').getByText('The plan has changed.')).toBeVisible();
  expect(sent('editWorkflowGraph')).toMatchObject([
    {
      expectedRevision: 4,
      expectedPlanFingerprint: 'plan',
      command: { kind: 'connect', sourceId: 'a', targetId: 'c' },
    },
  ]);
});

it('moves, selects and connects by keyboard, and moves by the grip', async () => {
  const { screen, main, button, node, press, sent } = await flow();
  // From y 16 the moves of 10 and 40 lead to 66. Backspace must not delete the step.
  await press('a', '{ArrowDown}{Shift>}{ArrowDown}{/Shift}{Backspace}');
  await expect.element(screen.getByText(/^Step 1 moved. Position \d+, 66\.$/)).toBeInTheDocument();

  const left = () => node('c').element().getBoundingClientRect().left;
  const before = left();
  await userEvent.dragAndDrop(screen.getByLabelText('Drag to move Do c'), button('Zoom in'), { steps: 4 });
  await expect.poll(left).toBeLessThan(before);
  await button('Reset node layout').click();

  await press('approval-gate->b', '{Enter}');
  await expect.element(screen.getByRole('heading', { name: 'Do gate' })).toBeVisible();
  await press('gate', '{Escape}');
  await expect.element(button('Close step inspector')).not.toBeInTheDocument();

  main.answer('authoring.editWorkflowGraph', () => ({ message: 'Connection saved.' }));
  // toField is body because the connection is opened with the input that it already feeds.
  await press('data-a->b', ' ');
  await button('Save connection').click();
  await expect.element(screen.getByText('Connection saved.')).toBeVisible();
  expect(sent('editWorkflowGraph')).toMatchObject([{ command: { connection: 'data', toField: 'body' } }]);
});

it('keeps unsaved edits until the owner settles them', async () => {
  const { screen, main, button, node, press, sent } = await flow();
  await node('a').click();
  const name = screen.getByLabelText('Step name *');
  await name.clear();
  // The required name is empty, so focus goes to it and nothing is sent: the check further down
  // finds a single save.
  await button('Save changes').click();
  await expect.element(name).toHaveFocus();
  await name.fill('Find');
  await button('Leave').click();
  await button('Come back').click();
  await expect.element(name).toHaveValue('Find');
  const outlastsWindow = () => Object.values(localStorage).some((text) => text.includes('"Find"'));
  expect(outlastsWindow()).toBe(true);

  await press('data-a->b', '{Enter}');
  await expect.element(screen.getByText(/Save or discard configuration changes/)).toBeVisible();

  // The form has a button of the same name, so the search stays within the dialog.
  const saveFirst = screen.getByRole('dialog').getByRole('button', { name: 'Save changes' });
  main.answer('authoring.saveStepConfiguration', () => ({ saved: false, error: 'The step has changed.' }));
  await node('b').click();
  await saveFirst.click();
  await expect.element(screen.getByText('The step has changed.')).toBeVisible();
  await expect.element(name).toHaveValue('Find');
  expect(sent('saveStepConfiguration')).toMatchObject([
    { expectedRevision: 4, expectedOperationFingerprint: 'op', patch: { title: 'Find' } },
  ]);

  await node('b').click();
  await button('Discard changes').click();
  await expect.element(screen.getByRole('heading', { name: 'Do b' })).toBeVisible();
  expect(outlastsWindow()).toBe(false);
  await expect.element(button('Close step inspector')).toHaveFocus();
});

it('reports a stored save as saved, with its revision, even when the form cannot be read again', async () => {
  const { screen, main, button, node, sent } = await flow();
  await node('a').click();
  await screen.getByLabelText('Label', { exact: true }).clear();
  // Reading the form again will fail, yet the save has gone through; the next save must expect the
  // revision 5 that came back with it.
  main.answer('authoring.getStepConfigurationSchema', fail('Not now.'));
  main.answer('authoring.saveStepConfiguration', () => ({
    saved: true,
    ok: true,
    compileStatus: 'compiled',
    revision: 5,
  }));
  await button('Save changes').click();
  await expect.element(screen.getByText(/^Saved\. Changed steps/)).toBeVisible();
  await screen.getByLabelText('Step name *').fill('Find');
  await button('Save changes').click();
  await expect
    .poll(() => sent('saveStepConfiguration'))
    .toMatchObject([{ patch: { unsetToolArgs: ['label'] } }, { expectedRevision: 5 }]);
});

it('patches only what changed, and no path that leads out of the record', () => {
  // goal is unchanged and drops out, an emptied query stays as a change, blank guidance lines go,
  // and the dotted key becomes nested records.
  const values = { goal: 'same', query: '', completionGuidance: [' a ', ''], 'toolArgs.a.b': 5 };
  expect(workflowDraftPatch({ values, original: { goal: 'same', query: 'q' } })).toEqual({
    query: '',
    completionGuidance: ['a'],
    toolArgs: { a: { b: 5 } },
  });
  expect(() => workflowDraftPatch({ values: { 'toolArgs.__proto__.x': 1 }, original: {} })).toThrow(
    'Invalid field path',
  );
});

it('shows a saved workflow as a diagram whose steps can be read', async () => {
  // With a promoted session the diagram takes the canvas's place, and Enter on b opens a dialog
  // that names the field x it takes from a.
  const { screen, press } = await flow(true);
  await press('b', '{Enter}');
  await expect.element(screen.getByRole('dialog').getByText('x from “Do a”')).toBeVisible();
});
