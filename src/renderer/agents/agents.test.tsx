/*
 * Tests the agent pages on two levels. The pure helpers for labels, skills, drafts and trends are
 * checked on small tables of input. Whole screens are rendered through renderInWindow, where the
 * answers stand in for the backend's procedures, and are then used by role, label and text as an
 * owner would.
 */
import { toast } from 'sonner';
import { afterEach, expect, it } from 'vitest';
import { Link, Route, Routes } from 'react-router';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { AgentRouteInWorkspace } from './AgentRoute.tsx';
import { memoryItemLabel, NEW_AGENT, switchSkill } from './editor/agentForm.ts';
import { AgentsScreen } from './list/AgentsScreen.tsx';
import { applyAgentPrefill, deriveAgentDraft, readStoredAgentPlanning } from './planning/agentDraft.ts';
import { AgentProfileChannels } from './profile/AgentProfileChannels.tsx';
import { RoomArmSummaryLine } from './usage/summaryLines.tsx';
import { formatChange, sparklinePoints } from './usage/usageRules.ts';

// Toasts live outside the rendered tree, so one left over could meet the next test's search for a
// text.
afterEach(() => void toast.dismiss());

/**
 * A stored agent built on the defaults of the form. Its id is the one in the address /agents/a,
 * and tests spread it to vary single fields.
 */
const suri = {
  ...NEW_AGENT,
  id: 'a',
  workspaceId: 'w',
  name: 'Suri',
  maxCostPerRun: null,
  enabledSkills: null,
  linkedKnowledgeDocIds: [],
  lastRun: null,
};

// No cost gives a dash, and a cost without an earlier one to compare gives New. The border of
// Steady lies at 3: -2.9 is still steady, while 3 and -3 are worded.
it.each([
  [null, false, '–'],
  [null, true, 'New'],
  [-2.9, true, 'Steady'],
  [3, true, 'Up 3%'],
  [-3, true, 'Down 3%'],
])('words a change of %s', (change, hasCost, text) => expect(formatChange(change, hasCost).text).toBe(text));

// The largest value is drawn at y 2 and the smallest at y 22, as SVG counts downwards, so 5
// between 0 and 10 lands at 12. A lone value sits at half height. Three values stand 42 apart,
// from x 2 to x 86.
it.each([
  [[], ''],
  [[7], '2.0,12.0'],
  [[0, 5, 10], '2.0,22.0 44.0,12.0 86.0,2.0'],
])('draws the trend %j', (values, points) => expect(sparklinePoints(values)).toBe(points));

// A heading is passed over only if another line follows. A list mark goes at the start of a line
// but stays when indented. 61 characters are cut to 60 and an ellipsis.
it.each([
  ['# Notes\n- Pays late', 'Pays late'],
  ['  - Pays late', '- Pays late'],
  ['# Only a heading', '# Only a heading'],
  ['x'.repeat(61), `${'x'.repeat(60)}…`],
  ['', 'Untitled memory'],
])('labels the memory %j', (content, label) =>
  expect(memoryItemLabel({ type: 'episodic', content })).toBe(label),
);

it('stores every skill group as none, and reads an empty list as every group', () => {
  // The empty list means every group, so switching one off has to write out the other five.
  // Switching it on again completes the list, which is then stored as null.
  const withoutCode = switchSkill([], 'code', false);
  expect(withoutCode).toEqual(['browser', 'search', 'data', 'memory', 'custom']);
  expect(switchSkill(withoutCode, 'code', true)).toBeNull();
});

it('merges the calls of a conversation into a draft, and keeps made-up values out of the form', () => {
  // A step with a blank name falls back to its description, trimmed to Ask, and a blank step is
  // dropped. The second plan yields no usable step and must not wipe the outline of the first.
  const calls = [
    { tool: 'create_plan', input: { steps: [{ name: ' ', description: ' Ask ' }, ' ', 'Draft'] } },
    { tool: 'draft_agent_config', input: { name: 'Suri', tools: ['web_search'], riskTolerance: 'wild' } },
    { tool: 'create_plan', input: { steps: [{}] } },
  ];
  expect(deriveAgentDraft(calls).isComplete).toBe(false);
  // A name that is no text leaves the earlier Suri in place. A list does replace the earlier one,
  // but only with its texts, so [1] empties the tools.
  const last = { tool: 'output', input: { kind: 'agent_config', payload: { name: 7, tools: [1] } } };
  const { draft, isComplete } = deriveAgentDraft([...calls, last]);
  expect(isComplete).toBe(true);
  expect(draft).toEqual({ name: 'Suri', tools: [], riskTolerance: 'wild', planOutline: ['Ask', 'Draft'] });
  // The unknown risk tolerance is still in the draft, yet the form falls back to its default for
  // it. The outline is not part of the form.
  expect(applyAgentPrefill(draft)).toEqual({ ...NEW_AGENT, name: 'Suri' });
});

it.each(['{', '{"intent":"x","ts":"1"}', '{"intent":"x","ts":1}'])(
  'brings no planning back from %s',
  (entry) => {
    // Broken JSON, a ts given as text and a numeric ts of 1 must each read as nothing, without
    // throwing.
    sessionStorage.setItem('tavrin-agent-planning:w', entry);
    expect(readStoredAgentPlanning('w')).toBeUndefined();
  },
);

it('saves only what the owner has changed, and keeps what is typed meanwhile as unsaved, also across tabs', async () => {
  // Holds the update open, so that the test can type while the save is still under way.
  const saving = Promise.withResolvers<void>();
  // No document in knowledgeDocs.list has this id, which is why the page calls it a deleted
  // guideline.
  let stored = { ...suri, linkedGuidelines: ['gone'] };
  const { screen } = await renderInWindow(
    <Routes>
      <Route path="/agents/:id" element={<AgentRouteInWorkspace />} />
      <Route path="/agents" element={<Link to="/agents/a?tab=settings">Back to Suri</Link>} />
    </Routes>,
    {
      address: '/agents/a?tab=settings',
      answers: {
        'settings.getAgentProfilesEnabled': () => true,
        'knowledgeDocs.list': () => [],
        'agents.getById': () => stored,
        'agents.update': async (input) => {
          await saving.promise;
          // Whatever is sent overwrites the stored agent. If the form sent fields the owner had
          // not touched, the older outputLength would replace concise and the last check on stored
          // would fail.
          return (stored = { ...stored, ...(input as object) });
        },
      },
    },
  );
  await expect.element(screen.getByText('Deleted guideline', { exact: true })).toBeVisible();
  const role = screen.getByLabelText('Role', { exact: true });
  await role.fill('Bills');
  // An agent has changed it meanwhile, as a chat asked for.
  stored = { ...stored, outputLength: 'concise' };
  await screen.getByRole('button', { name: 'Save agent' }).click();
  // Typed after the click, so it is not part of what was sent and has to stay as an unsaved edit.
  await role.fill('Bills and taxes');
  saving.resolve();
  await expect.element(screen.getByText('Agent saved')).toBeVisible();
  await screen.getByRole('tab', { name: 'Access' }).click();
  await screen.getByRole('button', { name: 'Edit in Settings' }).click();
  await expect.element(role).toHaveValue('Bills and taxes');
  await expect.element(screen.getByText('Unsaved changes')).toBeVisible();
  expect(stored).toMatchObject({ role: 'Bills', outputLength: 'concise' });

  // Now the whole agent page is left for another route, so the edit must outlive the editor
  // itself.
  await screen.getByRole('link', { name: 'Agents', exact: true }).click();
  await screen.getByRole('link', { name: 'Back to Suri' }).click();
  await expect.element(role).toHaveValue('Bills and taxes');
});

it('sorts agents by name without regard to case, and those that never ran first', async () => {
  const lastRun = { status: 'completed', playbookName: 'Bills', startTime: '2026-01-01T00:00:00Z' };
  // Only the lower-case alpha has ever run. The two spellings of alpha count as equal by name, so
  // their order shows whether the sort keeps ties as listed.
  const agents = ['beta', 'alpha', 'Alpha'].map((name, at) => ({
    ...suri,
    id: name,
    name,
    lastRun: at === 1 ? lastRun : null,
  }));
  const { screen } = await renderInWindow(<AgentsScreen />, { answers: { 'agents.list': () => agents } });
  const orderAfter = async (name: string) => {
    await screen.getByRole('button', { name, exact: true }).click();
    return screen
      .getByRole('table')
      .getByRole('link')
      .elements()
      .map((link) => link.textContent);
  };
  expect(await orderAfter('Agent')).toEqual(['alpha', 'Alpha', 'beta']);
  // The direction turns, but equal names keep their order: this is not the first result read
  // backwards.
  expect(await orderAfter('Agent')).toEqual(['beta', 'alpha', 'Alpha']);
  // Beta and Alpha never ran, so they come first in the order of the list.
  expect(await orderAfter('Last Run')).toEqual(['beta', 'Alpha', 'alpha']);
});

it("tells a room's month, and whom its mail is bound to", async () => {
  const rooms = [{ programId: 'p', name: 'Books', route: '/programs/p', roomHandle: '#books' }];
  const { screen } = await renderInWindow(
    <>
      <RoomArmSummaryLine workspaceId="w" programId="p" />
      <AgentProfileChannels
        agent={suri}
        membership={{ rooms, isError: false, retry() {} }}
        onTalk={() => {}}
      />
    </>,
    {
      answers: {
        'settings.getAgentResourceManagerEnabled': () => true,
        'arm.roomLine': () => ({ label: 'May', costUsd: 2, budgetUsd: 10, jobsStarted: 0, outcome: null }),
        'rfp.emailPilotStatus': () => ({ pilot: null, agents: [], schemaError: null }),
        'programs.emailIntakeStatus': () => ({
          supported: true,
          channel: { account: 'ada@a.example', agentId: 'b' },
        }),
        'agents.getById': () => ({ name: 'Odile' }),
      },
    },
  );
  // 2 of 10 dollars read as 20 of 100 credits, at ten credits to the dollar. The mail is bound to
  // agent b and not to Suri, whose id is a, so the text names the agent that agents.getById
  // returns.
  for (const text of [
    '20 of the room’s 100 credits · no jobs yet',
    'ada@a.example',
    'Bound to Odile. This agent is a crew member.',
  ]) {
    await expect.element(screen.getByText(text, { exact: false })).toBeVisible();
  }
});

it('shows the new agent even when it could not join the room that it was made for', async () => {
  // Creating succeeds and joining the room is refused, so the two outcomes have to be told apart.
  // The agent exists by then and its page must open all the same.
  const { screen } = await renderInWindow(
    <Routes>
      <Route path="/agents/:id" element={<AgentRouteInWorkspace />} />
    </Routes>,
    {
      address: '/agents/new?addToProgram=p',
      answers: {
        'settings.getAgentProfilesEnabled': () => true,
        'agents.create': () => suri,
        'agents.getById': () => suri,
        'programs.addCrewMember': () => Promise.reject(new Error('This program is not available.')),
      },
    },
  );
  await screen.getByRole('button', { name: 'Fill in the form' }).click();
  await screen.getByLabelText('Name', { exact: true }).fill('Suri');
  await screen.getByRole('button', { name: 'Create agent' }).click();
  await expect
    .element(screen.getByText("Agent created, but it couldn't join the room: This program is not available."))
    .toBeVisible();
  await expect.element(screen.getByRole('tab', { name: 'Access' })).toBeVisible();
});
