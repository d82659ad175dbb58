/*
 * Exercises listing, updating, chatting with and deleting agents, then checks both what the
 * functions return and what they leave in the tables reached through getDb. Rows that need a fixed
 * id or a chosen time are inserted directly, since createAgent replaces any id with a generated
 * one. The steps within a test build on each other, so their order matters.
 */
import { expect, it } from 'vitest';
import { agents, chatSessions, getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { deleteAgent } from './agentActions.ts';
import { createAgent, getAgent, listAgents, updateAgent } from './agents.ts';
import { startBuilderSession } from './startBuilderSession.ts';

// Some tests read whole tables and expect exactly the rows they made, so nothing may carry over
// from one test to the next.
useTestDatabase();

const agent = (name: string) => ({
  workspaceId: 'w',
  name,
  role: '',
  description: '',
  status: 'active' as const,
  avatar: '',
});
const at = (minute: number) => new Date(minute * 60_000).toISOString();

function run(agentId: string, minute: number, mode: 'normal' | 'rehearsal' | null = null): void {
  getDb()
    .insert(workflowRuns)
    .values({ id: `${agentId}-${minute}`, workspaceId: 'w', agentId, startTime: at(minute), mode })
    .run();
}

it('lists the owner’s agents, each with its latest real run as far as the newest runs tell', () => {
  const [busy, idle, rehearsed] = ['busy', 'idle', 'rehearsed'].map((name) => createAgent(agent(name)).id);
  // The first three ids count as system agents and must vanish from the list. The fourth merely
  // contains "agent-builder" and must stay, so a match anywhere in the id would be too wide.
  getDb()
    .insert(agents)
    .values(
      ['playbook-planner-w', 'agent-builder-w', 'room-coordinator-r', 'my-agent-builder-x'].map((id) => ({
        ...agent(id),
        id,
        createdAt: at(0),
      })),
    )
    .run();
  run(idle!, 1);
  run(rehearsed!, 100, 'rehearsal');
  // Minutes 10 to 48 give 39 runs, which with the one of idle make 40 real runs, and idle still
  // shows its own. The 41st, at minute 50, pushes it out.
  for (let minute = 10; minute < 49; minute++) run(busy!, minute, 'normal');
  const lastRuns = () => Object.fromEntries(listAgents('w').map(({ name, lastRun }) => [name, lastRun?.id]));
  expect(lastRuns()).toEqual({
    busy: `${busy}-48`,
    idle: `${idle}-1`,
    rehearsed: undefined,
    'my-agent-builder-x': undefined,
  });
  run(busy!, 50);
  expect(lastRuns()).toMatchObject({ busy: `${busy}-50`, idle: undefined });
  expect(listAgents('other')).toEqual([]);
});

it('changes only what an update names', () => {
  const { id } = createAgent({ ...agent('A'), tools: ['web_search'], preferredModel: 'claude-haiku-4-5' });
  // Null is a value to store and clears the model, while tools, left out here, keep what they had.
  expect(updateAgent({ id, name: 'B', preferredModel: null })).toMatchObject({
    name: 'B',
    tools: ['web_search'],
    preferredModel: null,
    riskTolerance: 'medium',
  });
  expect([getAgent(id, 'w')?.name, getAgent(id, 'other')]).toEqual(['B', null]);
  expect(() => updateAgent({ id: 'gone', name: 'C' })).toThrow('Agent not found');
});

it('opens a chat with the one agent builder of the workspace', () => {
  // Fifty spaces and "Answers ma" fill the 60 characters that are kept. The trim comes after the
  // cut, so only those ten letters and spaces remain.
  const first = startBuilderSession('w', `${' '.repeat(50)}Answers mails and sorts them`);
  const second = startBuilderSession('w', 'Writes offers');
  expect([first.agentId, second.agentId]).toEqual(['agent-builder-w', 'agent-builder-w']);
  expect(getAgent('agent-builder-w')).toMatchObject({ role: 'Agent Architect', riskTolerance: 'low' });
  expect(
    getDb()
      .select()
      .from(chatSessions)
      .all()
      .map(({ title }) => title),
  ).toEqual(['[AgentBuilder] Answers ma', '[AgentBuilder] Writes offers']);
});

it('deletes an agent only when no work depends on it, and keeps its chats', () => {
  const { id } = createAgent(agent('Suri'));
  const sessionId = 'chat';
  getDb()
    .insert(chatSessions)
    .values({ id: sessionId, workspaceId: 'w', agentId: id, createdAt: at(0), updatedAt: at(0) })
    .run();
  const times = { createdAt: at(0), lastModified: at(0) };
  getDb()
    .insert(playbooks)
    .values({ id: 'p', workspaceId: 'w', name: 'Bills', defaultAgentId: id, ...times })
    .run();
  expect(() => deleteAgent(id)).toThrow('Suri runs "Bills"');
  // Another default agent lifts the first obstacle. Being a mere collaborator does not block
  // deletion; the id is taken out of the list instead.
  getDb()
    .update(playbooks)
    .set({ defaultAgentId: 'b', collaboratorAgentIds: [id, 'c'] })
    .run();
  // No status is given, and the default one counts as in progress.
  run(id, 1);
  expect(() => deleteAgent(id)).toThrow('a run in progress');
  getDb().update(workflowRuns).set({ status: 'completed' }).run();
  deleteAgent(id);
  expect(getAgent(id)).toBeNull();
  expect(getDb().select().from(playbooks).get()?.collaboratorAgentIds).toEqual(['c']);
  expect(getDb().select().from(chatSessions).all()).toMatchObject([{ id: sessionId, agentId: null }]);
});
