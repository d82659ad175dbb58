import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge, type FullCatalogEntry } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { programRooms, type ProgramRooms } from '#main/contracts/rooms.ts';
import { provide } from '#main/contracts/service.ts';
import {
  agents,
  artifacts,
  connections,
  getDb,
  guidelines,
  knowledgeClaims,
  knowledgeDocs,
  playbooks,
  skills,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import { knowledgeCore, saveOrganizationFact } from '#main/knowledge/index.ts';
import { normalizeKnowledgeContent } from '#main/lib/index.ts';
import { createCustomTool } from '#main/tools/index.ts';
import type { PlaybookStep } from '#shared/schemas/playbookStep.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createContextBuilder } from './contextBuilder.ts';
import { privateEmails } from '#main/contracts/privateEmails.ts';

useTestDatabase();
afterEach(() => void vi.restoreAllMocks());

const now = timestamp();
const builder = createContextBuilder({ now: () => new Date('2026-03-04T12:00:00') });
const times = { createdAt: now, updatedAt: now };

beforeEach(() => {
  getDb()
    .insert(agents)
    .values({
      id: 'ann',
      workspaceId: 'w',
      name: 'Ann',
      role: 'Bookkeeper',
      restrictions: ['Pay invoices'],
      linkedContextFiles: ['linked', 'off'],
      linkedKnowledgeIds: ['claim:c1', 'claim:', 'topic:x', 'nothing'],
      createdAt: now,
    })
    .run();
});

const build = async (task: Partial<AgentTask> = {}, message = 'Who owes us money?') => {
  const full: AgentTask = { type: 'chat', workspaceId: 'w', agentId: 'ann', ...task };
  const agent = getDb().select().from(agents).get() ?? null;
  return builder.build(full, agent, message);
};

const addFile = (id: string, content: string, fields: Partial<typeof knowledgeDocs.$inferInsert> = {}) =>
  getDb()
    .insert(knowledgeDocs)
    .values({ id, workspaceId: 'w', title: `File ${id}`, content, ...times, ...fields })
    .run();

const addDocument = (id: string, content: string) =>
  getDb()
    .insert(artifacts)
    .values({
      id,
      workspaceId: 'w',
      name: `Doc ${id}`,
      type: 'note',
      content,
      createdAt: now,
      lastModified: now,
    })
    .run();

test('an agent knows itself, its files and its knowledge, but nothing that is switched off or left out', async () => {
  addFile('always', normalizeKnowledgeContent('We close at **five**.'), { activationMode: 'always' });
  addFile('linked', 'Linked text');
  addFile('off', 'Never shown', { activationMode: 'never', active: false });
  addFile('excluded', 'Left out', { activationMode: 'always' });
  addFile('foreign', 'Of another workspace', { activationMode: 'always', workspaceId: 'other' });
  addFile('rules', 'Be kind', { activationMode: 'always', folder: 'Guidelines' });
  getDb()
    .insert(guidelines)
    .values([
      {
        id: 'g1',
        workspaceId: 'w',
        name: 'late-payment',
        rule: 'Remind once',
        createdAt: now,
        activationMode: 'when_relevant',
      },
      {
        id: 'g2',
        workspaceId: 'w',
        name: 'for-bob',
        rule: 'Not for Ann',
        appliesTo: ['bob'],
        createdAt: now,
      },
    ])
    .run();
  const claim = {
    workspaceId: 'w',
    predicate: 'owes',
    createdAt: now,
    updatedAt: now,
    lastReinforcedAt: now,
  };
  getDb()
    .insert(knowledgeClaims)
    .values({ ...claim, id: 'c1', statement: 'Harbor owes 90 dollars.' })
    .run();

  const { systemPrompt, contextItems } = await build(
    { excludeContextIds: ['excluded'] },
    'Any late payment?',
  );
  expect(systemPrompt).toContain('You are Ann, Bookkeeper.');
  expect(systemPrompt).toContain('- Pay invoices');
  expect(systemPrompt).toContain(
    '# Workspace Context\n## File always\nWe close at five.\n\n## File linked\nLinked text',
  );
  expect(systemPrompt).toContain('## late-payment\nRemind once\n\n## File rules\nBe kind');
  expect(systemPrompt).toContain('Harbor owes 90 dollars.');
  expect(systemPrompt).toContain('Wednesday, March 4, 2026');
  for (const text of ['Never shown', 'Left out', 'Of another workspace', 'Not for Ann']) {
    expect(systemPrompt).not.toContain(text);
  }
  expect(contextItems.map(({ kind, name }) => `${kind}: ${name}`)).toEqual([
    'guideline: late-payment',
    'guideline: File rules',
    'context_file: File always',
    'context_file: File linked',
    'memory: Owes: Harbor owes 90 dollars.',
  ]);

  await new Promise(setImmediate);
  const used = getDb()
    .select()
    .from(knowledgeDocs)
    .all()
    .filter(({ usageCount }) => usageCount === 1);
  expect(used.map(({ id }) => id)).toEqual(['always', 'linked']);
});

test('what matches is named for agents that can read, and written out for those that cannot', async () => {
  addFile('short', 'Prices of 2026', { sourceUrl: 'https://x.example' });
  addFile('long', ['Refunds', 'Returns'].map((title) => `# ${title}\n${'x'.repeat(7000)}`).join('\n'), {
    folder: 'Guidelines',
  });
  addDocument('d', 'y'.repeat(3001));
  addFile('unrelated', 'We close at five.');
  const question = 'Is the Doc right about 2026 and our Refunds?';

  const lazy = await build({}, question);
  expect(lazy.systemPrompt).toContain(`# Relevance Hints
These items matched your query. Use get_entity(entityType, id) to load full content before answering.
- [context_file] "File short" [id:short] (14 chars) [linked-url — use fetch_linked_content to read] — Prices of 2026
- [guideline] "File long" [id:long] (14021 chars, 4 sections — get_entity returns an outline; then read a section or query it) — Covers: Refunds; Returns
- [artifact] "Doc d" [id:d] (note, 3001 chars)`);
  expect(lazy.systemPrompt).not.toContain('xxxx');
  expect(lazy.systemPrompt).not.toContain('The owner gave you');
  const attached = await build({ contextRefs: [{ type: 'artifact', id: 'd' }] }, 'Log this');
  expect(attached.systemPrompt).toContain('The owner gave you "Doc d" for this: read them first.');
  expect(lazy.contextItems[0]).toEqual({
    kind: 'context_file',
    name: 'File short',
    activation: 'smart',
    score: expect.any(Number),
  });

  // A chat without tools, and an agent whose tools do not hold the one that reads.
  const unread: Partial<AgentTask>[] = [{ mode: 'chat' }, { agentToolWhitelist: ['web_search'] }];
  for (const task of unread) {
    const { systemPrompt, contextItems } = await build(task, question);
    expect(systemPrompt).not.toContain('We close at five.');
    expect(systemPrompt).not.toContain('# Relevance Hints');
    expect(systemPrompt).toContain('## File short\nPrices of 2026');
    expect(systemPrompt).toContain(
      `## Doc d (note)\n${'y'.repeat(3000)}\n… (truncated — use get_entity with entityType="artifact" and id="d" to read the full content)`,
    );
    expect(contextItems).toHaveLength(lazy.contextItems.length);
  }
});

test('a fact from the graph reaches the turn that asks about it, unless the owner has left it out', async () => {
  const statement = 'Norvik delivers on Tuesdays.';
  const id = knowledgeCore.writeClaim({ workspaceId: 'w', predicate: 'delivers_on', statement });
  const question = 'When is the next delivery from Norvik?';
  expect((await build({}, question)).systemPrompt).toContain(statement);
  expect((await build()).systemPrompt).not.toContain(statement);
  expect((await build({ excludeContextIds: [`claim:${id}`] }, question)).systemPrompt).not.toContain(
    statement,
  );
});

test('a long file that the owner names is read on demand, a short one stands in the prompt', async () => {
  addFile('short', 'Small');
  addFile('long', 'x'.repeat(2001));
  const contextRefs = ['short', 'long'].map((id) => ({ type: 'context_file', id }));
  const { systemPrompt } = await build({ contextRefs });
  expect(systemPrompt).toContain(
    '# Workspace Context\n- "File long" (2001 chars) — use get_entity to read full content\n\n## File short\nSmall',
  );
});

test('the beginning of the prompt stays the same while the conversation goes on', async () => {
  getDb()
    .insert(skills)
    .values({
      id: 's',
      workspaceId: 'w',
      name: 'payment-reminders',
      description: 'How we remind',
      instructions: 'Be brief',
      createdAt: now,
      lastModified: now,
    })
    .run();
  const first = await build({}, 'Hello');
  const second = await build({}, 'Write payment reminders');
  expect(second.systemPrompt).toContain('- [skill] "payment-reminders" [id:s] — How we remind');
  expect(first.stableChars).toBeGreaterThan(500);
  expect(second.systemPrompt.slice(0, second.stableChars)).toBe(
    first.systemPrompt.slice(0, first.stableChars),
  );
});

const step = (fields: Partial<PlaybookStep> & { inferredTools?: string[] }) => fields as PlaybookStep;

test('every agent is told the confirmed facts of its own business', async () => {
  saveOrganizationFact('w', 'Payment terms', 'Net 30');
  saveOrganizationFact('other', 'Payment terms', 'Cash only');
  const { systemPrompt, stableChars } = await build({ mode: 'chat' });
  expect(systemPrompt.slice(0, stableChars)).toContain('\n- Payment terms: Net 30\n');
  expect(systemPrompt).not.toContain('Cash only');
});

test('the steps of a playbook show where the work stands', async () => {
  const steps = [
    step({
      id: '1',
      name: 'Collect',
      description: 'All of them',
      inferredTools: ['gmail_search'],
      autoApprove: false,
    }),
    step({
      id: '2',
      name: 'Sort',
      inferredTools: ['run_code'],
      dataSources: [{ type: 'web', label: 'Ledger' }, { type: 'gmail' }],
      outputFormat: 'table',
      deliveryDestination: 'email',
      goal: ' Sorted ',
      acceptanceCriteria: ['By date'],
    }),
    step({ id: '3', name: 'Send', outputFormat: 'prose', deliveryDestination: 'next_step' }),
  ];
  getDb()
    .insert(playbooks)
    .values({ id: 'p', workspaceId: 'w', name: 'Books', steps, createdAt: now, lastModified: now })
    .run();
  const run = { type: 'playbook-step', playbookId: 'p', currentStepIndex: 1 } as const;

  const guided = (await build(run)).systemPrompt;
  expect(guided).toContain(`1. Collect — All of them [MET]
2. Sort [CURRENT] (suggested tools: run_code)
   [Data: Ledger, gmail | Format: table | Delivers to: email]
   GROUNDING: This step's data MUST come from: Ledger, gmail. If any source is unreachable, report the failure — do not generate synthetic data.
   Goal: Sorted
   Acceptance criteria (verifier will check these):
     - By date
3. Send [PENDING]`);

  const stepGoalStatuses = [{ status: 'retrying' }, { status: 'open' }, { status: 'met' }];
  const judged = (await build({ ...run, stepGoalStatuses })).systemPrompt;
  expect(judged).toContain('Collect — All of them [RETRYING]');
  expect(judged).toContain('2. Sort [CURRENT]');
  expect(judged).toContain('3. Send [MET]');

  const whole = (await build({ ...run, auditAsTerminal: true })).systemPrompt;
  expect(whole).toContain(
    '1. Collect — All of them [requires approval — call `ask_user` after completing this phase] (suggested tools: gmail_search)\n2. Sort (suggested tools: run_code)\n   Goal: Sorted',
  );
});

test('connections are told with their tools, and a room sees only its own', async () => {
  const ids = ['mail', 'books'];
  for (const id of ids) {
    getDb()
      .insert(connections)
      .values({
        id,
        workspaceId: 'other',
        name: id,
        type: 'x',
        status: 'connected',
        config: { transport: 'stdio', command: 'x', args: [], env: {} },
        createdAt: now,
      })
      .run();
  }
  const catalog: FullCatalogEntry[] = [
    {
      connectionId: 'books',
      connectionName: 'Books',
      activationMode: 'when_relevant',
      curationTier: 'curated',
      domain: 'money',
      tools: [
        { name: 'find', description: 'd'.repeat(201) },
        { name: 'add', description: 'd'.repeat(200) },
      ],
    },
    {
      connectionId: 'mail',
      connectionName: 'Mail',
      activationMode: 'manual',
      tools: [{ name: 'send', description: '' }],
    },
  ];
  vi.spyOn(mcpBridge, 'getConnectionIdsByActivationMode').mockReturnValue({
    alwaysIds: [],
    whenRelevantIds: ['books'],
    manualIds: ['mail'],
  });
  vi.spyOn(mcpBridge, 'getFullCatalog').mockImplementation((wanted) =>
    catalog.filter(({ connectionId }) => wanted.includes(connectionId)),
  );

  const { systemPrompt, mcpPartition } = await build();
  expect(mcpPartition).toEqual({ alwaysIds: [], whenRelevantIds: ['books'], manualIds: ['mail'] });
  expect(systemPrompt).toContain(`## Books  [curated · domain: money]
- \`find\`: ${'d'.repeat(197)}…
- \`add\`: ${'d'.repeat(200)}

## Mail (on-demand — activate before use)
- \`send\``);

  const access = { connectionIds: new Set(['mail']), entityIds: {} };
  onTestFinished(
    provide(programRooms, {
      getProgramRoomAccessSet: () => access,
      programRoomCanReadEntity: () => true,
    } as unknown as ProgramRooms),
  );
  const inRoom = await build({ roomScope: { roomId: 'r', programId: 'p' } });
  expect(inRoom.mcpPartition).toEqual({ alwaysIds: [], whenRelevantIds: [], manualIds: ['mail'] });
  expect(inRoom.systemPrompt).not.toContain('## Books');
});

test('a knowledge file that is open is edited by its blocks', async () => {
  addFile('f', normalizeKnowledgeContent('# Prices\n\nAll in dollars.'));
  const pageContext = { entityType: 'context_file', entityId: 'f' };
  const { systemPrompt, contextItems } = await build({ pageContext });
  expect(systemPrompt).toContain('# Knowledge Context File — MANDATORY TOOL USE');
  expect(systemPrompt).toMatch(/\[[\w-]+\] heading level=1: Prices\n\[[\w-]+\] paragraph: All in dollars\./);
  expect(contextItems).toContainEqual({
    kind: 'context_file_editing',
    name: 'Editing: File f',
    activation: 'always',
  });
  expect((await build({ pageContext: { ...pageContext, entityId: 'gone' } })).systemPrompt).not.toContain(
    'MANDATORY TOOL USE',
  );
});

test('agents get the tools that were written for their workspace, planners do not', async () => {
  const tool = { name: 'Add tax', description: 'Adds the tax', inputSchema: {}, code: 'return 1' };
  const { id } = createCustomTool('w', tool);
  createCustomTool('other', tool);
  const customTools = async (task?: Partial<AgentTask>) =>
    (await build(task)).tools.flatMap(({ name }) => (name.startsWith('custom_') ? name : []));
  expect(await customTools()).toEqual([`custom_${id}`]);
  expect(await customTools({ agentId: 'playbook-planner-w' })).toEqual([]);
});

test.each<[string, Partial<AgentTask>]>([
  ['# Research Mode — Comprehensive Discovery', { researchMode: true }],
  [
    'question and wait for the answer before you act on it: "Send?"',
    { requiredReview: { question: 'Send?' } },
  ],
  ['The owner names the agent "Ann" [id:ann]', { contextRefs: [{ type: 'agent', id: 'ann' }] }],
  ['Nobody is present while you work.', { unattended: true }],
])('the prompt says "%s" when the task asks for it', async (text, task) => {
  expect((await build(task)).systemPrompt).toContain(text);
  expect((await build()).systemPrompt).not.toContain(text);
});

test('tasks that bring their own prompt see nothing of the workspace', async () => {
  addFile('always', 'Private', { activationMode: 'always' });
  upsertSetting('default', 'user_name', 'Olivia');
  onTestFinished(
    provide(privateEmails, {
      buildEmailPrompt: ({ taskId }) => `Draft for ${taskId}`,
      restrictEmailTask: (task) => task,
    }),
  );
  const profileVersion = '1';
  const pilot = { pilotId: 'p', conversationId: 'c', connectionId: 'g', principalId: 'r' };
  const emailScope = { ...pilot, workspaceId: 'w', agentId: 'ann', taskId: 't' };
  const prompts = [
    build({ proposalStage: { role: 'r', profileVersion, systemPrompt: 'Stage' } }),
    build({ channelContext: { profileVersion, systemPrompt: 'Channel', knowledge: 'Facts' } }),
    build({ emailScope }),
  ];
  const texts = (await Promise.all(prompts)).map(({ systemPrompt }) => systemPrompt);
  expect(texts).toEqual(['Stage', 'Channel\n\nFacts', 'Draft for t']);
});
