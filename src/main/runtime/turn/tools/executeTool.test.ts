/*
 * Checks which tool calls of a model really run, who is asked beforehand, and where secrets end
 * up. Most tests register a fake tool, choose how the owner answers, let a scripted model name the
 * tool, and then look at the last `tool_result` event and at what the fake received. The owner and
 * the tools must be in place before `call`, because that is what runs the turn. A few tests go
 * through `executeRehearsalStep` or `permissionsFor` directly, with no model involved.
 */
import { inspect } from 'node:util';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  approveCredentialHost,
  getApprovedHosts,
  mcpBridge,
  storeNamedCredential,
  type CachedTool,
} from '#main/connections/index.ts';
import { inputGates, type ChatGate, type InputGates } from '#main/contracts/inputGates.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb, upsertSetting, workspaceSettings } from '#main/db/index.ts';
import { createArtifact, documentTools, requireArtifact } from '#main/documents/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { savedAnswers, useTestRuntime, useTool } from '../../runtime.fixture.ts';
import { executeRehearsalStep } from './executeRehearsalStep.ts';
import { permissionsFor } from './permissionsFor.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

const callTool = (name: string, input: object = {}): Part => ({ calls: [{ name, input }] });

/** Lets the model call one tool, and gives the call's result. */
async function call(name: string, input: object = {}, task: Partial<AgentTask> = {}) {
  // Replies are used in the order they are queued: the first makes the call, and the second ends
  // the turn once the result is back.
  models.reply(callTool(name, input));
  models.reply('Done.');
  await t.ask('Do it', task);
  // Events of earlier calls in the same test are still there, so the latest result is the one that
  // belongs to this call.
  return t.of('tool_result').at(-1)!;
}

/** An owner who gives every panel the same answer. */
function useOwner(answer: string | null): ChatGate[] {
  // The caller keeps this array and reads it after the turn: an empty one proves that nobody was
  // asked.
  const panels: ChatGate[] = [];
  const gates: InputGates = {
    openDurableChatGate: (gate) => void panels.push(gate),
    // A null answer stands for an owner who lets the panel run out, which is not the same as one
    // who says no.
    resolveInputGate: async () =>
      answer === null ? { resolved: false, reason: 'timed_out' } : { resolved: true, answer },
    recordChatAnswer: () => true,
    provide: () => true,
    hasPending: () => true,
  };
  // What `provide` returns is run when the test ends, so that this owner does not answer in the
  // next one.
  onTestFinished(provide(inputGates, gates));
  return panels;
}

describe('what a turn may use', () => {
  // Each row holds the end of the title, the task's restriction and a piece of the reason the
  // model must be told. The first row has an empty task because its restriction is a setting.
  test.each<[string, Partial<AgentTask>, string]>([
    ['switched off by the owner', {}, 'switched the tool "draw" off'],
    ['not among the tools of the step', { allowedToolNames: ['search'] }, 'may only use: search'],
    ['not chosen for the agent', { agentToolWhitelist: ['search'] }, 'not set up to use'],
    ['denied to the step', { agentToolDenylist: ['draw'] }, 'not available'],
    ['of a kind that is denied', { deniedSideEffects: ['internal_write'] }, 'may not change anything'],
    ['no reading, in work that only reads', { readOnly: true }, 'may not change anything'],
    ['out of the agent’s permissions', { agentPermissions: ['read_artifacts'] }, 'write_artifacts'],
  ])('a tool that is %s does not run when the model names it', async (_, task, reason) => {
    let runs = 0;
    // A second tool, so that the rows that allow just `search` name one that exists.
    useTool({ name: 'search', execute: async () => 'found' });
    useTool({
      name: 'draw',
      sideEffects: 'internal_write',
      sideEffectClass: 'write',
      permissionCategory: 'write_artifacts',
      execute: async () => ++runs,
    });
    // The empty task marks the row of the owner's switch. The setting is stored as the text of a
    // JSON list.
    if (Object.keys(task).length === 0) upsertSetting('default', 'disabled_built_in_tools', '["draw"]');
    const result = await call('draw', {}, task);
    expect(result).toMatchObject({ outcome: 'denied', output: { error: expect.stringContaining(reason) } });
    // The message alone would not prove that the tool stayed idle, so the runs are counted as
    // well.
    expect(runs).toBe(0);
  });
});

// The last value tells whether the call is free of the agent's permission list: `permissionsFor`
// then gives undefined, and otherwise the list as it was.
test.each<[string, string, Partial<AgentTask>, boolean]>([
  ['publish_room_result', 'its room’s executor', {}, true],
  ['ask_setup_question', 'its room’s executor', {}, true],
  ['send_room_reply', 'its room’s executor', {}, false],
  ['remember_rule', 'its room’s executor', {}, false],
  ['publish_room_result', 'a helper of the executor', { isSubAgent: true }, false],
  ['publish_room_result', 'an agent outside rooms', { roomScope: undefined }, false],
])('%s, for %s without the permission to write', (name, _, more, isFree) => {
  // `more` is spread last, so that the row with `roomScope: undefined` really removes the room set
  // before it.
  const task = { agentPermissions: ['read_artifacts'], roomScope: { roomId: 'r', programId: 'p' }, ...more };
  expect(permissionsFor(task as AgentTask, name)).toEqual(isFree ? undefined : ['read_artifacts']);
});

test('work that only reads still reports its result, but gets no credentials', async () => {
  const tool = { sideEffectClass: 'event', execute: async () => 'done' } as const;
  useTool({ ...tool, name: 'report_progress', sideEffects: 'internal_write' });
  // The later `sideEffectClass` overrides the one from `tool`. The two tools are crossed on
  // purpose: the one that declares a write passes, and the one that declares a read is denied, so
  // `sideEffects` alone cannot decide the outcome.
  useTool({ ...tool, name: 'use_credential', sideEffects: 'internal_read', sideEffectClass: 'write' });
  const outcomeOf = async (name: string) => (await call(name, {}, { readOnly: true })).outcome;
  expect(await outcomeOf('report_progress')).toBe('ok');
  expect(await outcomeOf('use_credential')).toBe('denied');
});

describe('approval', () => {
  // One spy serves the whole group, so `useMail` has to clear its calls or the counts would add up
  // across tests. Clearing keeps the implementation.
  const mail = vi.fn(async () => ({ sent: true }));
  const useMail = () => {
    mail.mockClear();
    useTool({ name: 'send_letter', sideEffects: 'external_send', sideEffectClass: 'write', execute: mail });
  };

  // No `useOwner` here, unlike in the tests below. The outcome is `error`, as distinct from the
  // `rejected` of an owner who declines or does not answer.
  test('when asking fails, nothing is sent', async () => {
    useMail();
    const result = await call('send_letter');
    expect(result).toMatchObject({ outcome: 'error' });
    expect(mail).not.toHaveBeenCalled();
  });

  // Only a JSON answer with the action approves. `_cancelled` outweighs an approval beside it, the
  // bare word `approve` is not enough, and null is a panel that timed out.
  test.each([
    ['{"action":"approve"}', 1],
    ['{"action":"approve","_cancelled":true}', 0],
    ['approve', 0],
    [null, 0],
  ])('the answer %s sends it %i times', async (answer, times) => {
    const panels = useOwner(answer);
    useMail();
    await call('send_letter', { to: 'Ada' });
    // Matching against a list of one also checks the number of panels: the owner is asked exactly
    // once, whatever the answer.
    expect(panels).toMatchObject([{ panelType: 'tool_approval', props: { args: { to: 'Ada' } } }]);
    expect(mail).toHaveBeenCalledTimes(times);
  });

  const humanApproval = { operationId: 'send', title: 'Send', instructions: '' };
  // A compiled step for the same tool with an approval of its own. Its row shows that a no given
  // there is marked as declined just like one in a plain chat.
  const workflow = { compiledSteps: [{ id: 's', title: 'Send', toolName: 'send_letter', humanApproval }] };
  // `declined` is true only where the owner said no. Silence and an unattended run are rejected
  // too, but must not look like the owner's decision.
  test.each<[string, string | null, Partial<AgentTask>, true | undefined]>([
    ['the owner’s no', '{"_cancelled":true}', {}, true],
    ['the owner’s no to a step of a workflow', '{"_cancelled":true}', workflow as Partial<AgentTask>, true],
    ['no answer', null, {}, undefined],
    ['nobody to ask', null, { unattended: true }, undefined],
  ])('the result tells whether it was declined: %s', async (_, answer, task, declined) => {
    useOwner(answer);
    useMail();
    const result = await call('send_letter', {}, task);
    expect([result.outcome, result.declined]).toEqual(['rejected', declined]);
  });

  test('a service cannot pass its failure off as the owner’s no', async () => {
    useTool({
      name: 'look',
      // The fake claims both the wording and the flag of a refusal. The result keeps it as an
      // ordinary error and drops the flag.
      execute: async () => ({ error: 'It was rejected by the user.', declined: true }),
    });
    const { outcome, declined } = await call('look');
    expect([outcome, declined]).toEqual(['error', undefined]);
  });

  test('the owner can change what is sent', async () => {
    useOwner('{"action":"approve","editedArgs":{"to":"Grace"}}');
    useMail();
    await call('send_letter', { to: 'Ada' });
    // The edited arguments reach the tool in place of the model's: Ada was proposed, and Grace is
    // what is sent.
    expect(mail).toHaveBeenCalledWith({ to: 'Grace' }, expect.anything());
  });

  test('nobody is asked when nobody is there, and a rehearsal sends nothing', async () => {
    // This owner would approve anything, so a letter that is not sent below cannot be put down to
    // a no.
    const panels = useOwner('{"action":"approve"}');
    useMail();
    await call('send_letter', {}, { unattended: true, autoApprovedToolNames: ['send_letter'] });
    expect(await call('send_letter', {}, { unattended: true })).toMatchObject({ outcome: 'rejected' });
    // The owner is reachable in this call, and still no panel opens, because a rehearsal does not
    // get as far as sending.
    expect(await call('send_letter', {}, { runMode: 'rehearsal' })).toMatchObject({
      output: { status: 'rehearsal' },
    });
    expect(panels).toEqual([]);
    // Of the three calls just the first sends, as its tool was approved beforehand.
    expect(mail).toHaveBeenCalledTimes(1);
  });
});

describe('credentials', () => {
  // The echo puts the key into the tool's output, so that the tests can see whether it is masked
  // on the way back.
  const request = vi.fn(async ({ url, key }: Record<string, unknown>) => ({
    url,
    echo: `sent ${String(key)}`,
  }));
  const reference = '{{credential:shop.token}}';
  const secret = 'hunter2-hunter2';

  function useShop(): void {
    onTestFinished(provide(keychain, testKeychain()));
    storeNamedCredential('w', 'shop', 'token', secret);
    request.mockClear();
    // `key` is not declared, and `additionalProperties` has to be true for `checkToolArgs` not to
    // count it as an unknown argument.
    const inputSchema = {
      type: 'object',
      properties: { url: { type: 'string' } },
      additionalProperties: true,
    };
    useTool({ name: 'http_request', sideEffects: 'external_read', inputSchema, execute: request });
  }

  test('go to a new place once the owner has approved it, and show nowhere', async () => {
    useShop();
    const panels = useOwner('{"action":"approve"}');
    // Capitals and the default port are there on purpose: the panel and the stored approval below
    // must both hold the plain host `api.shop.example`.
    const args = { url: 'https://API.shop.example:443/orders', key: reference };
    await call('http_request', args);
    // The same call again finds the host approved, which is why one panel is expected for two
    // requests.
    await call('http_request', args);
    expect(request).toHaveBeenLastCalledWith({ ...args, key: secret }, expect.anything());
    expect(panels).toHaveLength(1);
    // An exact comparison, so a panel that also carried the key or the full address would fail.
    expect(panels[0]!.props).toEqual({
      credentialName: 'shop',
      hosts: ['api.shop.example'],
      toolName: 'http_request',
    });
    expect(getApprovedHosts('w', 'shop')).toEqual(['api.shop.example']);
    const everything = JSON.stringify([t.events, savedAnswers(), models.requests.map(({ body }) => body)]);
    // The masked text has to be found first. Without it, the next check would also pass if the
    // output had never arrived.
    expect(everything).toContain('sent [REDACTED:shop.token]');
    expect(everything).not.toContain(secret);
  });

  test('are masked, and the user name that goes with them is not', async () => {
    useShop();
    storeNamedCredential('w', 'shop', 'username', 'ada@shop.example');
    approveCredentialHost('w', 'shop', 'shop.example', { source: 'declared' });
    // Both references stand in one value, so the masking has to tell them apart within a single
    // text.
    const key = `{{credential:shop.username}} ${reference}`;
    await call('http_request', { url: 'https://shop.example', key });
    expect(JSON.stringify(t.events)).toContain('sent ada@shop.example [REDACTED:shop.token]');
  });

  test.each([
    ['declined by the owner', { url: 'https://evil.example' }, 'was declined'],
    ['for a kind of address that nobody can approve', { url: 'wss://shop.example' }, 'only sent to http'],
    [
      'unknown',
      { url: 'https://shop.example', key: '{{credential:shop.pin}}' },
      'no saved value for shop/pin',
    ],
  ])('stay where they are when the use is %s', async (_, args, reason) => {
    useShop();
    useOwner('{"_cancelled":true}');
    // The host is approved beforehand, so that the rows with `wss` and with the unknown field fail
    // for their own reason and not for the place.
    approveCredentialHost('w', 'shop', 'shop.example', { source: 'declared' });
    // The row's arguments come last, which lets the third one replace the key with a reference to
    // a value that was never stored.
    const result = await call('http_request', { key: reference, ...args });
    expect(result.output).toEqual({ error: expect.stringContaining(reason) });
    // The flag belongs to the first row alone. In the other two the call fails without a decision
    // of the owner.
    expect(result.declined ?? false).toBe(reason === 'was declined');
    expect(request).not.toHaveBeenCalled();
  });

  test('are not searched for in what the vendor has signed, or it would refuse to go on', async () => {
    useTool({ name: 'look', execute: async () => 'found' });
    models.reply({ thinking: ['I look.'], signature: 'c2hvcA==' }, callTool('look'));
    models.reply('Done.');
    // The secret `c2hv` is also how the signature begins. Masking it there would send
    // `[REDACTED:shop.user]cA==` back, which is no longer what was signed.
    await t.ask('Look', { secretsAccessed: new Map([['c2hv', '[REDACTED:shop.user]']]) });
    // The second request is the one that returns the model's own thinking, along with the result
    // of the call.
    expect(JSON.stringify(models.requests[1]!.body)).toContain('"signature":"c2hvcA=="');
  });

  test.each([
    [{ unattended: true }, 'Blocked: this scheduled run tried to send credential "shop" to new.example'],
    [{ isSubAgent: true }, 'you cannot ask for it'],
  ])('go nowhere new while nobody can be asked (%j)', async (task, reason) => {
    useShop();
    // The owner stands ready to approve, so the empty list of panels shows that the question was
    // never put.
    const panels = useOwner('{"action":"approve"}');
    const result = await call('http_request', { url: 'https://new.example', key: reference }, task);
    expect(result).toMatchObject({ outcome: 'rejected', output: { error: expect.stringContaining(reason) } });
    expect(panels).toEqual([]);
  });

  test('stay out of the failure of a step that is tried without a model', async () => {
    useShop();
    approveCredentialHost('w', 'shop', 'shop.example', { source: 'declared' });
    // The fake receives the real key and throws it in its message. `Once` limits the failure to
    // this call.
    request.mockImplementationOnce(async ({ key }) => {
      throw new Error(`GET https://shop.example/?key=${String(key)} failed`);
    });
    const ids = { workspaceId: 'w', authoringSessionId: 'a', runId: 'r', callId: 'c' };
    // `executeRehearsalStep` catches nothing, so the error itself reaches the caller, and its
    // message must be masked by then.
    await expect(
      executeRehearsalStep({
        ...ids,
        toolName: 'http_request',
        toolArgs: { url: 'https://shop.example', key: reference },
      }),
    ).rejects.toThrow('GET https://shop.example/?key=[REDACTED:shop.token] failed');
  });

  test('stay out of all that is logged of a failure, also when its message is clean', async () => {
    useShop();
    approveCredentialHost('w', 'shop', 'shop.example', { source: 'declared' });
    request.mockImplementationOnce(async ({ key }) => {
      // The key sits in two places that the message does not show: an error within the cause, and
      // a property added to the error.
      const cause = new AggregateError([new Error(`No route for ?key=${String(key)}`)]);
      throw Object.assign(new TypeError('fetch failed', { cause }), { sent: { key } });
    });
    // The rejection is turned into a value here, so that the whole error can be examined and not
    // just its message.
    const failure: unknown = await executeRehearsalStep({
      workspaceId: 'w',
      authoringSessionId: 'a',
      runId: 'r',
      callId: 'c',
      toolName: 'http_request',
      toolArgs: { url: 'https://shop.example', key: reference },
    }).catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(TypeError);
    // `inspect` stops after two levels by default, which could hide the nested error and let the
    // next check pass for nothing.
    expect(inspect(failure, { depth: 9 })).toContain('No route for ?key=[REDACTED:shop.token]');
    expect(inspect(failure, { depth: 9 })).not.toContain(secret);
  });

  test.each<[string, Pick<ToolDefinition, 'name' | 'sideEffects'>]>([
    ['a note', { name: 'write_note', sideEffects: 'internal_write' }],
    ['the inputs of a run', { name: 'run_playbook', sideEffects: 'external_write' }],
    ['a tool that an agent may have written to spell them out', { name: '__custom_dispatch' }],
  ])('are not put into %s', async (_, tool) => {
    useShop();
    // An approving owner, so that a row that needs consent still gets as far as the tool.
    useOwner('{"action":"approve"}');
    const write = vi.fn(async () => 'saved');
    useTool({ ...tool, execute: write });
    // The tool is registered as `__custom_dispatch`, but the model calls it by a name of its own,
    // here `custom_1`.
    await call(tool.name === '__custom_dispatch' ? 'custom_1' : tool.name, { text: reference });
    // The reference must arrive as written. If it were resolved, the secret would be saved with
    // the text.
    expect(write).toHaveBeenCalledWith({ text: reference }, expect.anything());
  });
});

describe('tools of connections', () => {
  // The connection's id is read back from the name by splitting at underscores, `mcp_b_search`
  // giving `b`, so an id used here must not contain one.
  const tool = (connectionId: string, sideEffects: string): CachedTool => ({
    name: `mcp_${connectionId}_search`,
    description: '',
    inputSchema: {},
    contract: { sideEffects } as CachedTool['contract'],
  });

  function useConnections(...tools: CachedTool[]): void {
    const find = (name: string) => tools.find((known) => known.name === name);
    // Each tool passed in counts as an owner of both names, in the order given; other names have
    // none.
    vi.spyOn(mcpBridge, 'findToolOwners').mockImplementation((name) =>
      name === 'search' || name === 'gmail_send'
        ? tools.map(({ name: qualifiedName }) => ({
            connectionId: qualifiedName.split('_')[1]!,
            qualifiedName,
          }))
        : [],
    );
    vi.spyOn(mcpBridge, 'findMcpToolEntry').mockImplementation(find);
    vi.spyOn(mcpBridge, 'getMcpToolSideEffects').mockImplementation(
      (name) => find(name)?.contract.sideEffects,
    );
    onTestFinished(() => void vi.restoreAllMocks());
    useTool({
      name: '__mcp_dispatch',
      sideEffects: undefined,
      sideEffectClass: undefined,
      // Returning the name it was called by makes the output tell which connection was chosen.
      execute: async (_, { toolCallName }) => toolCallName,
    });
  }

  test('by their own name go to the connection that is meant, and never to a guessed account', async () => {
    const row = { workspaceId: 'w', name: 'Bids', type: 'Bids', createdAt: '' };
    const config = { transport: 'builtin', integrationId: RFP_APIS_MCP_ID } as const;
    // Connection `b` is the one stored with this integration. That is what sets it apart from `a`
    // when the call names `sources`.
    getDb()
      .insert(connections)
      .values({ ...row, id: 'b', config })
      .run();
    useConnections(tool('a', 'external_read'), tool('b', 'external_read'));
    // A source that has another name by now.
    expect(await call('search', { sources: [{ id: 'sam.gov' }] })).toMatchObject({ output: 'mcp_b_search' });
    // Without `sources` nothing points to `b`. As both tools only read, the first one is taken.
    expect(await call('search')).toMatchObject({ output: 'mcp_a_search' });
    // One deviation for each of the two calls that were sent to a qualified name.
    expect(t.of('plan_deviation')).toHaveLength(2);

    // The same two connections, but now their tools send something. Picking the first could use
    // the wrong account, so the call is denied and the model is told how many there are.
    useConnections(tool('a', 'external_send'), tool('b', 'external_send'));
    expect(await call('search')).toMatchObject({
      outcome: 'denied',
      output: { error: expect.stringContaining('"search" is available on 2 connections.') },
    });

    // Also when the first of them says that its tool only reads.
    useConnections(tool('a', 'external_read'), tool('b', 'external_send'));
    expect(await call('send_email')).toMatchObject({ outcome: 'error' });
  });
});

test('the owner’s settings of tools that are no list are ignored', async () => {
  // Written straight into the table, as `x` is not the JSON list that the setting should hold. The
  // call must still run, with no tool switched off.
  getDb()
    .insert(workspaceSettings)
    .values({ workspaceId: 'default', key: 'disabled_built_in_tools', value: 'x', updatedAt: '' })
    .run();
  useTool({ name: 'search', execute: async () => 'found' });
  expect(await call('search')).toMatchObject({ outcome: 'ok' });
});

// The answers of the last two rows go against the outcome: a helper's edit fails although the
// owner would approve, and one allowed beforehand succeeds although the owner would refuse. So
// neither can have come from asking.
test.each<[string, string, Partial<AgentTask>, { asked: boolean; edited: boolean }]>([
  ['accepted', 'approve', {}, { asked: true, edited: true }],
  ['refused', 'reject', {}, { asked: true, edited: false }],
  ['made by a helper, who cannot ask', 'approve', { isSubAgent: true }, { asked: false, edited: false }],
  ['allowed beforehand', 'reject', { autoApproveTools: true }, { asked: false, edited: true }],
])('an edit of the open document that is %s', async (_, action, task, { asked, edited }) => {
  // The real tool, not a fake, so that the content of the stored document shows whether the edit
  // took place.
  useTool(documentTools.find(({ name }) => name === 'edit')!);
  const { id } = createArtifact({ workspaceId: 'w', name: 'Page', type: 'html', content: 'Old', tags: [] });
  const panels = useOwner(JSON.stringify({ action }));
  const operation = { op: 'replace', find: 'Old', content: 'New' };
  await call(
    'edit',
    { target: 'document', patch: JSON.stringify(operation) },
    { ...task, pageContext: { entityType: 'artifact', entityId: id } },
  );

  expect(requireArtifact(id).content).toBe(edited ? 'New' : 'Old');
  // The model gave `document` and a patch as text. The owner has to see the id of the open
  // document and the operations as a list.
  const shown = { props: { args: { patch: { artifactId: id, operations: [operation] } } } };
  expect(panels).toMatchObject(asked ? [shown] : []);
});
