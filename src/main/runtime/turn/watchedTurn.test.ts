import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { inputGates, type ChatGate, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { dependencyReceipts, getDb, stagedRecords, upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { builtInTools, createCustomTool } from '#main/tools/index.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { useTestRuntime, useTool } from '../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

const callTool = (name: string, input: object = {}): Part => ({ calls: [{ name, input }] });
/**
 * Counts requests from 0. The body is turned into JSON once more, so a line end in a message shows
 * up as a backslash and an n, and a quote inside a tool's JSON output is escaped twice.
 */
const told = (request: number) => JSON.stringify(models.requests[request]?.body);

const send = vi.fn(async () => ({ sent: true }));
beforeEach(() => {
  send.mockClear();
  // The schema lists no properties, so further arguments such as pin are not refused as unknown.
  useTool({
    name: 'send_letter',
    inputSchema: { type: 'object', required: ['to'] },
    sideEffects: 'external_send',
    sideEffectClass: 'write',
    execute: send,
  });
});

/**
 * Plays an owner who gives the same answer to whatever is asked, and returns the panels that were
 * opened for him. The list fills while the turn runs, so read it afterwards.
 */
function useOwner(answer: string): ChatGate[] {
  const panels: ChatGate[] = [];
  const gates: Partial<InputGates> = {
    openDurableChatGate: (gate) => void panels.push(gate),
    resolveInputGate: async () => ({ resolved: true, answer }),
  };
  onTestFinished(provide(inputGates, gates as InputGates));
  return panels;
}

test('dead pages among others are passed over, and only the very same call is given up', async () => {
  const execute = vi.fn(async ({ url }: Record<string, unknown>) =>
    String(url).startsWith('dead')
      ? { error: 'HTTP 403: Forbidden' }
      : { content: `Prices of ${String(url)}` },
  );
  useTool({ name: 'read_page', sideEffects: 'external_read', execute, bailGuidance: 'Take another page.' });
  const open = (url: string) => callTool('read_page', { url });
  for (const url of ['dead/1', 'dead/2', 'dead/3', 'dead/4', 'good']) models.reply(open(url));
  // The same arguments three times in a row are what gives up a call; the four dead pages before
  // differ in their url and do not add up.
  for (let again = 0; again < 3; again++) models.reply(open('dead/5'));
  // Goes to the advisor, which is asked after the third failure, as request 8.
  models.reply('{"recommendation":"Search for it.","suggestedTool":"read_page"}');
  // One reply with two calls: the repeated one is held back while the other still runs.
  models.reply(open('dead/5'), open('fine'));
  models.reply('Two pages are there.');
  await t.ask('Compare the pages');

  expect(told(5)).toContain('Prices of good');
  // Six calls have failed by now, but the last one only twice with the same arguments.
  expect(told(7)).not.toContain('[System notice');
  expect(told(9)).toContain('has failed 3 times in a row and is not made again with the same arguments');
  expect(told(9)).toContain('Last error: HTTP 403: Forbidden. Take another page.');
  expect(told(9)).toContain('[System notice — Failure advisor]\\nSearch for it.');
  expect(told(10)).toContain('Prices of fine');
  // Four dead pages, the good one, dead/5 three times and the fine one make 9; the fourth dead/5
  // did not reach the tool.
  expect(execute).toHaveBeenCalledTimes(9);
});

test('a call that kept failing is made again after the owner was asked', async () => {
  let isUnlocked = false;
  useTool({
    name: 'read_table',
    sideEffects: 'internal_read',
    execute: async () => (isUnlocked ? 'Rows' : { error: 'The table is locked' }),
  });
  useTool({
    name: 'ask_user',
    sideEffects: 'none',
    sideEffectClass: 'event',
    // Asking is what unlocks the table here, so the next read can succeed only if it is really
    // made again.
    execute: async () => ((isUnlocked = true), { answer: 'I unlocked it' }),
  });
  for (let again = 0; again < 3; again++) models.reply(callTool('read_table'));
  models.reply('Ask the owner.'); // The advisor's answer.
  models.reply(callTool('ask_user', { question: 'Can you unlock it?' }));
  models.reply(callTool('read_table'));
  models.reply('Here are the rows.');
  await t.ask('Read the table');
  // A call still given up would leave an error as the last result instead of the rows.
  expect(t.of('tool_result').at(-1)).toMatchObject({ outcome: 'ok', output: 'Rows' });
});

test('wrong arguments are told to the model, and leave a custom tool as it is', async () => {
  // A custom tool is called as custom_ and its id, and this built-in tool is what runs it.
  useTool(builtInTools({}).find(({ name }) => name === '__custom_dispatch')!);
  const properties = { net: { type: 'number' } };
  const { id } = createCustomTool('w', {
    name: 'Add Tax',
    description: 'Adds tax',
    inputSchema: { type: 'object', properties, required: ['net'] },
    code: 'return args.net.toFixed(2)',
  });
  const add = (net: unknown) => callTool(`custom_${id}`, { net });
  // The first three are refused before the code runs, and three refusals do not shut the tool. The
  // text 5 is turned into a number first; toFixed does not exist on a text.
  for (const net of ['about 5', 'five', [5], '5']) models.reply(add(net));
  models.reply('5.00');
  await t.ask('Add the tax to 5 dollars');
  expect(t.of('tool_result').map(({ output }) => output)).toEqual([
    ...Array(3).fill({ error: '"net" must be a number.' }),
    '5.00',
  ]);
});

test('a long list is saved, read back by its collection, and not fetched twice unnoticed', async () => {
  useTool({ name: 'query_records', execute: async () => ({ records: [] }) });
  const results = Array.from({ length: 60 }, (_, id) => ({ id, title: `Bid ${id}`, text: 'x'.repeat(300) }));
  useTool({ name: 'search_bids', execute: async () => ({ results, nextPage: 'p2' }) });
  // Both calls stand in one reply, so their results reach the model together in request 1.
  models.reply(callTool('search_bids', { query: 'paving' }), callTool('search_bids', { query: 'paving' }));
  models.reply('There are 60 bids.');
  await t.ask('Find bids');
  // 60 and not 120: the repeated search adds no second copy.
  expect(getDb().select().from(stagedRecords).all()).toHaveLength(60);
  expect(told(1)).toContain('60 record(s) saved to collection \\\\\\"search_bids_paving\\\\\\"');
  expect(told(1)).toContain('\\"nextPage\\":\\"p2\\"');
  // The model gets the name of the collection in place of the full list, while nextPage beside it
  // is kept.
  expect(told(1)).not.toContain('Bid 59');
  expect(told(1)).toContain('You already gathered this data earlier this run');
});

test('a judge looks at long work now and then', async () => {
  useTool({ name: 'look', execute: async () => 'nothing' });
  // Twelve rounds use requests 0 to 11, so the verdict queued next answers the judge in request
  // 12, and request 13 is the agent's again.
  for (let round = 0; round < 12; round++) models.reply(callTool('look'));
  models.reply('{"verdict":"checkpoint_replan","reason":"It goes in circles"}');
  models.reply('I start anew.');
  await t.ask('Look for it', { researchMode: true });
  expect(told(12)).toContain('ITERATIONS COMPLETED: 12');
  expect(told(13)).toContain('re-plan from there before the next tool call. (judge: It goes in circles)');
});

describe('in a run', () => {
  const step = { type: 'playbook-step', runId: 'run' } as const;
  // Queues each part as a reply of its own, with a closing answer behind them, and returns the
  // outputs of the tool calls in order, refused ones included.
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
    // Bob is not among the owner's own addresses, so the letter is held back. Ada below is,
    // although her address is written there with a capital.
    expect(await run(away, callTool('send_letter', { to: 'bob@b.org' }))).toEqual([
      { heldBack: true, error: expect.stringContaining('This run is executing unattended') },
    ]);
    expect(send).not.toHaveBeenCalled();
    expect(told(1)).toContain('delivery was withheld pending approval');
    expect(await run(away, callTool('send_letter', { to: 'Ada@example.org' }))).toEqual([{ sent: true }]);
  });

  test('a workflow keeps its order, and asks before the step that needs approval', async () => {
    // The owner changes the name but sends the pin back as the marker he was shown.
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
    // Maps the secret to its marker, so that the panel can show the one and the tool receive the
    // other.
    const secretsAccessed = new Map([['hunter2-hunter2', '[REDACTED:pin]']]);
    const letter = callTool('send_letter', { to: 'Ada', pin: 'hunter2-hunter2' });
    // autoApproveTools is on, yet the panel must open, since the step itself demands approval. The
    // letter is tried first to show that the order holds, and again once the address is found.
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
    // The edited name is used, and the marker has become the real pin again just for the call.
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
    // The ids have to match the step's run and the workspace, or the receipt would not be found
    // for this run.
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
    // Dispatches to send, so a call that slipped through would be counted below.
    useTool({ name: '__mcp_dispatch', sideEffects: undefined, sideEffectClass: undefined, execute: send });
    // The receipt covers connection a alone, and this tool belongs to b; automatic approval does
    // not make up for that.
    const [output] = await run({ autoApproveTools: true }, callTool('mcp_b_pay'));
    expect(output).toMatchObject({
      error: expect.stringContaining('a connection this run was not checked against'),
    });
    expect(send).not.toHaveBeenCalled();
  });
});
