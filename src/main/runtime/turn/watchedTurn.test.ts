import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { inputGates, type ChatGate, type InputGates } from '#main/contracts/inputGates.ts';
import { playbookRuns, type PlaybookRuns } from '#main/contracts/playbookRuns.ts';
import { provide } from '#main/contracts/service.ts';
import { dependencyReceipts, getDb, stagedRecords, upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { builtInTools } from '#main/tools/index.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { useTestRuntime, useTool } from '../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

const callTool = (name: string, input: object = {}): Part => ({ calls: [{ name, input }] });
const told = (request: number) => JSON.stringify(models.requests[request]?.body);

const send = vi.fn(async () => ({ sent: true }));
beforeEach(() => {
  send.mockClear();
  useTool({
    name: 'send_letter',
    inputSchema: { type: 'object', required: ['to'] },
    sideEffects: 'external_send',
    sideEffectClass: 'write',
    execute: send,
  });
});

function useOwner(answer: string): ChatGate[] {
  const panels: ChatGate[] = [];
  const gates: Partial<InputGates> = {
    openDurableChatGate: (gate) => void panels.push(gate),
    resolveInputGate: async () => ({ resolved: true, answer }),
  };
  onTestFinished(provide(inputGates, gates as InputGates));
  return panels;
}

test('a tool that keeps failing is taken out of use, and the model hears of it', async () => {
  const execute = vi.fn(() => Promise.reject(new Error('Row 12 is locked')));
  useTool({ name: 'read_table', execute, bailGuidance: 'Ask for another table.' });
  for (let call = 0; call < 3; call++) models.reply(callTool('read_table'));
  models.reply('Ask the owner.'); // The advisor's answer.
  models.reply(callTool('read_table'));
  models.reply('The table is locked.');
  await t.ask('Read the table');
  expect(told(4)).toContain("Tool 'read_table' was disabled for this run after 3 consecutive failures");
  expect(told(4)).toContain('Row 12 is locked. Ask for another table.');
  expect(execute).toHaveBeenCalledTimes(3);
  expect(t.of('tool_result').at(-1)).toMatchObject({ outcome: 'denied' });
});

test('a long list is saved, read back by its collection, and not fetched twice unnoticed', async () => {
  useTool({ name: 'query_records', execute: async () => ({ records: [] }) });
  const results = Array.from({ length: 60 }, (_, id) => ({ id, title: `Bid ${id}`, text: 'x'.repeat(100) }));
  useTool({ name: 'search_bids', execute: async () => ({ results, nextPage: 'p2' }) });
  models.reply(callTool('search_bids', { query: 'paving' }), callTool('search_bids', { query: 'paving' }));
  models.reply('There are 60 bids.');
  await t.ask('Find bids');
  expect(getDb().select().from(stagedRecords).all()).toHaveLength(60);
  expect(told(1)).toContain('60 record(s) saved to collection \\\\\\"search_bids_paving\\\\\\"');
  expect(told(1)).toContain('\\"nextPage\\":\\"p2\\"');
  expect(told(1)).not.toContain('Bid 59');
  expect(told(1)).toContain('You already gathered this data earlier this run');
});

test('a judge looks at long work now and then', async () => {
  const summary = { totalToolCalls: 12, structuralResults: 0, rawResults: 0, unknownResults: 12 };
  const runs: Partial<PlaybookRuns> = {
    summarizeRunEvidence: () => ({ ...summary, failedResults: 0, deniedResults: 0, recentFailures: [] }),
  };
  onTestFinished(provide(playbookRuns, runs as PlaybookRuns));
  useTool({ name: 'look', execute: async () => 'nothing' });
  for (let round = 0; round < 12; round++) models.reply(callTool('look'));
  models.reply('{"verdict":"checkpoint_replan","reason":"It goes in circles"}');
  models.reply('I start anew.');
  await t.ask('Look for it', { researchMode: true });
  expect(told(12)).toContain('ITERATIONS COMPLETED: 12');
  expect(told(13)).toContain('re-plan from there before the next tool call. (judge: It goes in circles)');
});

describe('in a run', () => {
  const step = { type: 'playbook-step', runId: 'run' } as const;
  const run = async (fields: Partial<AgentTask>, ...parts: Part[]) => {
    for (const part of parts) models.reply(part);
    models.reply('Done.');
    const outcomes: unknown[] = [];
    t.runtime.on('run:run', (event) => event.type === 'tool_result' && outcomes.push(event.output));
    await t.runtime.executeStep(t.task({ ...step, ...fields }));
    return outcomes;
  };

  test('nobody but the owner is written to while he is away', async () => {
    upsertSetting('w', 'self_addresses', '["ada@example.org"]');
    const away = { unattended: true };
    expect(await run(away, callTool('send_letter', { to: 'bob@b.org' }))).toEqual([
      { heldBack: true, error: expect.stringContaining('This run is executing unattended') },
    ]);
    expect(send).not.toHaveBeenCalled();
    expect(told(1)).toContain('delivery was withheld pending approval');
    expect(await run(away, callTool('send_letter', { to: 'Ada@example.org' }))).toEqual([{ sent: true }]);
  });

  test('a workflow keeps its order, and asks before the step that needs approval', async () => {
    const panels = useOwner('{"action":"approve","editedArgs":{"to":"Grace","pin":"[REDACTED:pin]"}}');
    useTool({ name: 'find_address', execute: async () => ({ to: 'Ada' }) });
    useTool(builtInTools({}).find(({ name }) => name === 'update_plan')!);
    const compiledSteps = [
      { id: 'find', title: 'Find the address', toolName: 'find_address' },
      {
        id: 'send',
        title: 'Send',
        toolName: 'send_letter',
        humanApproval: { title: 'Letter', instructions: 'Check the name' },
      },
    ];
    const secretsAccessed = new Map([['hunter2-hunter2', '[REDACTED:pin]']]);
    const letter = callTool('send_letter', { to: 'Ada', pin: 'hunter2-hunter2' });
    const outputs = await run(
      { compiledSteps, secretsAccessed, autoApproveTools: true },
      letter,
      callTool('find_address'),
      callTool('update_plan', { index: 0, status: 'done' }),
      callTool('update_plan', { index: 1, status: 'skip' }),
      letter,
    );
    expect(told(0)).toContain('1. [pending] Find the address\\n2. [pending] Send');
    expect(outputs).toMatchObject([
      { error: 'Complete “Find the address” before performing an action outside that workflow step.' },
      { to: 'Ada' },
      { success: true },
      { error: expect.stringContaining('An explicit approval step cannot be skipped.') },
      { sent: true },
    ]);
    expect(send).toHaveBeenCalledExactlyOnceWith({ to: 'Grace', pin: 'hunter2-hunter2' }, expect.anything());
    expect(panels).toMatchObject([
      {
        props: {
          forceConfirm: true,
          workflowApprovalTitle: 'Letter',
          args: { to: 'Ada', pin: '[REDACTED:pin]' },
        },
      },
    ]);
  });

  test('an account that was not checked when the run was prepared is not acted on', async () => {
    const receipt = { receiptId: 'c', workspaceId: 'w', runId: 'run', manifestHash: '' } as const;
    getDb()
      .insert(dependencyReceipts)
      .values({
        ...receipt,
        mode: 'interactive',
        status: 'ready',
        checkedAt: '2030',
        expiresAt: '2030',
        resolutionsJson: [{ kind: 'connection', subject: 'a', status: 'ready' }],
      })
      .run();
    useTool({ name: '__mcp_dispatch', sideEffects: undefined, sideEffectClass: undefined, execute: send });
    const [output] = await run({ autoApproveTools: true }, callTool('mcp_b_pay'));
    expect(output).toMatchObject({
      error: expect.stringContaining('a connection this run was not checked against'),
    });
    expect(send).not.toHaveBeenCalled();
  });
});
