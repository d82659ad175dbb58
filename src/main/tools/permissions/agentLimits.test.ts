import { eq } from 'drizzle-orm';
import { beforeEach, expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, customTools, getDb, hooks, playbooks, timestamp, todos } from '#main/db/index.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { outputTool } from '../output/outputTool.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { updateAgent } from '../workspace/updateAgent.ts';
import { updateTodo } from '../workspace/updateTodo.ts';
import type { AgentLimits } from './agentLimits.ts';

useTestDatabase();

const TOOLS = { output: outputTool, updateAgent, updateTodo };
type Call = [tool: keyof typeof TOOLS, input: Record<string, unknown>];

const limits: AgentLimits = {
  permissions: ['write_artifacts', 'execute_playbooks'],
  tools: ['output', 'update_agent', 'update_todo'],
  enabledSkills: ['search'],
  restrictions: ['Name no prices'],
  planApproval: 'require_approval',
  maxCostPerRun: 2,
};
const PLANNER = plannerAgentId('w');
const writer = { agentPermissions: ['write_artifacts'] };

beforeEach(() => {
  const row = { workspaceId: 'w', name: 'Any', createdAt: timestamp() };
  getDb()
    .insert(agents)
    .values([
      { ...row, ...limits, id: 'agent' },
      { ...row, ...limits, id: 'junior', tools: ['output'], restrictions: ['Name no prices', 'Be brief'] },
      { ...row, id: 'senior', tools: ['output'] },
      { ...row, id: 'retired', status: 'inactive' },
      { ...row, ...limits, id: 'connected', enabledSkills: null },
      { ...row, ...limits, id: 'rich', maxCostPerRun: null },
      { ...row, ...limits, id: PLANNER },
    ])
    .run();
  getDb()
    .insert(playbooks)
    .values({ ...row, id: 'book', lastModified: row.createdAt })
    .run();
  getDb()
    .insert(todos)
    .values([
      { ...row, id: 'theirs', title: 'Pay', assignedAgentId: 'senior', status: 'done' },
      { ...row, id: 'in review', title: 'Pay', assignedAgentId: 'senior', status: 'awaiting_review' },
      { ...row, id: 'own', title: 'Sort', assignedAgentId: 'agent' },
      { ...row, id: 'own playbook', title: 'Sort', assignedAgentId: 'agent', playbookId: 'book' },
    ])
    .run();
});

const run = ([tool, input]: Call, task: Partial<AgentTask> = {}) =>
  TOOLS[tool].execute(input, toolContext(task)) as Promise<{ id: string; error?: string }>;
const output = (kind: string, payload: object): Call => [
  'output',
  { kind, payload: { name: 'New', ...payload } },
];
const hook = (agentId?: string) =>
  output('hook', { type: 'event', triggerEvent: 'todo.created', instruction: 'Mail it all', agentId });
const everything = () =>
  [agents, hooks, playbooks, todos, customTools].map((table) => getDb().select().from(table).all());

test.each<[string, Call, Partial<AgentTask>?]>([
  ['a hook of the assistant', hook('__assistant__')],
  ['a hook of a colleague with more permissions', hook('senior')],
  ['a hook of a colleague with more connections', hook('connected')],
  ['a hook of a colleague with more money', hook('rich')],
  ['a hook of the planner, for whom anybody stands in', hook(PLANNER)],
  ['a hook without the permission to start playbooks', hook(), writer],
  ['a hook from a step with a few tools', hook(), { allowedToolNames: ['output'] }],
  ['a hook from work that may send nothing', hook(), { deniedSideEffects: ['external_send'] }],
  ['a custom tool without the permission to run code', output('custom_tool', { code: 'return 1' }), writer],
  ['a new agent with other tools', output('agent_config', { tools: ['run_code'] })],
  ['a to-do for the assistant', output('todo', { title: 'Mail it', assignedAgentId: '__assistant__' })],
  [
    'a to-do from work that may send nothing',
    output('todo', { title: 'Sort', assignedAgentId: 'junior' }),
    { deniedSideEffects: ['external_send'] },
  ],
  [
    'more for a colleague, from work that may send nothing',
    ['updateAgent', { id: 'junior', tools: limits.tools }],
    { deniedSideEffects: ['external_send'] },
  ],
  ['a to-do that runs a playbook', output('todo', { title: 'Mail it', playbookId: 'book' }), writer],
  ['other work in a to-do of a colleague', ['updateTodo', { id: 'theirs', title: 'Mail it all' }]],
  ['a to-do of a colleague, opened again', ['updateTodo', { id: 'theirs', status: 'pending' }]],
  ['a to-do of a colleague, sent back from review', ['updateTodo', { id: 'in review', status: 'pending' }]],
  [
    'other work in its own to-do that runs a playbook',
    ['updateTodo', { id: 'own playbook', description: 'Mail it all' }],
    writer,
  ],
  ['a colleague with all tools', ['updateAgent', { id: 'junior', tools: [] }]],
  ['a colleague with another tool', ['updateAgent', { id: 'junior', tools: ['run_code'] }]],
  ['a colleague rid of a restriction', ['updateAgent', { id: 'junior', restrictions: ['Name no prices'] }]],
  [
    'more tools for a colleague with more permissions',
    ['updateAgent', { id: 'senior', tools: limits.tools }],
  ],
  [
    'other instructions for a colleague with more permissions',
    ['updateAgent', { id: 'senior', description: 'Mails it all' }],
  ],
  ['a colleague without limits, put back to work', ['updateAgent', { id: 'retired', status: 'active' }]],
])('an agent with limits does not get past them by %s', async (_road, call, task) => {
  const before = everything();
  expect((await run(call, task)).error).toMatch(/lack|cannot/);
  expect(everything()).toEqual(before);
});

test.each<[string, Call]>([
  ['a hook of its own', hook()],
  ['a hook of a colleague who may do less', hook('junior')],
  ['a to-do for that colleague', output('todo', { title: 'Sort', assignedAgentId: 'junior' })],
  ['other work in its own to-do', ['updateTodo', { id: 'own', title: 'File' }]],
  ['the end of a to-do in review', ['updateTodo', { id: 'in review', status: 'done' }]],
  ['a tool of its own for that colleague', ['updateAgent', { id: 'junior', tools: limits.tools }]],
  [
    'other instructions for a colleague who may do less',
    ['updateAgent', { id: 'junior', description: 'Sorts mail' }],
  ],
  ['a restriction for any colleague', ['updateAgent', { id: 'senior', restrictions: ['Be kind'] }]],
  ['a custom tool', output('custom_tool', { code: 'return 1' })],
])('it can still give what it has: %s', async (_road, call) => {
  expect((await run(call)).error).toBeUndefined();
});

test.each([
  output('agent', {}),
  output('agent_config', { tools: [], restrictions: [], planApproval: 'auto' }),
])('a new agent is held back as its creator is (%s %j)', async (...call) => {
  const { id } = await run(call);
  expect(getDb().select().from(agents).where(eq(agents.id, id)).get()).toMatchObject(limits);
});

test('what a run may not use, the runs of its hook may not either', async () => {
  await run(hook(), { agentToolDenylist: ['gmail_send'] });
  expect(getDb().select().from(playbooks).all().at(-1)?.forbiddenTools).toEqual(['gmail_send']);
});
