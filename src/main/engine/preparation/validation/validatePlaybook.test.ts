/*
 * Checks validation from the outside: each test stores connections, agents or a playbook, or
 * passes a draft, and compares the issues that come back. Most go through `found`, which reduces a
 * report to lines of severity and code. The later tests call the agent, tool and label helpers
 * directly. Two tools are registered for each test and removed after it, so that the registry,
 * which the tests share, does not carry over.
 */
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { storeNamedCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb } from '#main/db/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAgent, addConnection, addPlaybook, connect, planOf, WORKSPACE } from '../preparation.fixture.ts';
import { buildConnectionIssue, resolveDeletedConnectionLabel } from './connectionIssues.ts';
import { resolveAvailableTools, resolvePlaybookAgent } from './playbookAgent.ts';
import { resolveShape } from './playbookShape.ts';
import { validatePlaybook } from './validatePlaybook.ts';

useTestDatabase();

const stored = { workspaceId: WORKSPACE, playbookId: 'playbook' };
/**
 * Stores the playbook that `stored` points to and validates it. The lines come grouped as errors,
 * warnings, info, so an expected list has to follow that order and not the order in which the
 * checks run.
 */
const found = (fields: Parameters<typeof addPlaybook>[0]) => {
  addPlaybook(fields);
  const { errors, warnings, info } = validatePlaybook(stored);
  return [...errors, ...warnings, ...info].map(({ code, severity }) => `${severity} ${code}`);
};

beforeEach(() => {
  const tool = { description: '', inputSchema: {}, execute: async () => null };
  // One ordinary tool and one with an internal name, which `resolveAvailableTools` must leave out.
  for (const name of ['save_file', '__mcp_dispatch']) toolRegistry.register({ ...tool, name });
  onTestFinished(() => {
    toolRegistry.unregister('save_file');
    toolRegistry.unregister('__mcp_dispatch');
  });
});

it('finds nothing wrong with a playbook whose tools are all there', async () => {
  connect('mail', ['send', 'list']);
  addPlaybook({
    requiredTools: ['save_file'],
    steps: [{ tool: 'send', allowedTools: ['mcp_mail_list'] } as never],
  });
  const report = validatePlaybook(stored);
  expect(report).toMatchObject({
    ok: true,
    errors: [],
    warnings: [],
    info: [],
    agent: { id: '__assistant__' },
  });
  const onMail = { via: 'mcp', connectionId: 'mail', connectionStatus: 'healthy' };
  // The order is that of `collectReferencedTools`: required tools, then the step's own tool, then
  // those it may use. A bare name and a prefixed one both lead to the connection, and each is
  // reported as it was written.
  expect(report.toolAudit.resolved).toEqual([
    { name: 'save_file', via: 'builtin' },
    { name: 'send', ...onMail },
    { name: 'mcp_mail_list', ...onMail },
  ]);
  expect(report.connectionHealth.connections).toEqual([{ id: 'mail', name: 'The mail', status: 'healthy' }]);
});

it('blames the connection that had the tool when it was last up', async () => {
  const lose = connect('mail', ['send']);
  lose();
  // The update has no condition and so changes all connections; there is only one here.
  getDb().update(connections).set({ status: 'needs_reauth' }).run();
  // The tool is gone from the live connection, yet the issue names the cause, a connection that
  // needs a new sign-in, and not an unresolved tool.
  expect(found({ requiredTools: ['send'] })).toEqual(['error connection-needs-reauth']);
});

it('is content with one account that works, unless the plan has settled on another', async () => {
  connect('old', ['send'], { status: 'error' });
  connect('new', ['send']);
  // Both accounts offer `send`, and the working one is enough.
  expect(found({ requiredTools: ['send'] })).toEqual([]);
  // The compiled plan names the connection `old`, so the working account no longer makes up for
  // its error.
  addPlaybook({ id: 'settled', planData: planOf({ toolName: 'send', connectionId: 'old' }) });
  const { errors } = validatePlaybook({ ...stored, playbookId: 'settled' });
  expect(errors).toMatchObject([{ code: 'connection-error', target: { id: 'old' } }]);
});

// The prefixed names contain a connection id. `mcp_gone_send` points to a connection that does not
// exist, `mcp_mail_send` to one that exists but is disconnected, and the first name points to
// none.
it.each<[string, string[]]>([
  ['a tool that nobody offers', ['warning tool-unresolved']],
  ['mcp_gone_send', ['warning tool-connection-missing']],
  ['mcp_mail_send', ['warning connection-disconnected']],
])('%s gives %j', (tool, issues) => {
  addConnection('mail', 'disconnected');
  expect(found({ requiredTools: [tool] })).toEqual(issues);
});

it('a tool that a step may use beside others is only mentioned', () => {
  const step = { allowedTools: ['nobody_has_it'] } as never;
  // The same kind of gap is a warning for a required tool, as in the table above, but only info
  // for a tool in `allowedTools`.
  expect(found({ steps: [step] })).toEqual(['info tool-unresolved']);
});

it('notices that the owner has switched a tool off, and that a service no longer has one', async () => {
  connect('mail', ['send'], { disabledTools: ['send'] });
  // `send` is offered but disabled by the owner; `archive` is not among the tools of a connection
  // that is up. The two get different codes because the owner can undo only the first.
  expect(found({ requiredTools: ['send', 'mcp_mail_archive'] })).toEqual([
    'warning tool-switched-off',
    'warning tool-withdrawn',
  ]);
});

it('refuses a playbook whose data service has no key, until the owner adds it', () => {
  onTestFinished(provide(keychain, testKeychain()));
  connect('prices', ['get_stock_quote'], { integrationId: 'tavrin-finance-apis' });
  expect(found({ requiredTools: ['get_stock_quote'] })).toEqual(['error credential-missing']);
  storeNamedCredential(WORKSPACE, 'mcp:tavrin-finance-apis:finance.api', 'apiKey', 'a-key-of-the-owner');
  // Only the credential was added in between; the same stored playbook now passes, so the key is
  // looked up anew at each validation.
  expect(validatePlaybook(stored).errors).toEqual([]);
});

it('counts the tools of the compiled plan only for a playbook without steps of its own', async () => {
  // The plan holds a number among the tool names and a string in place of a step. Both have to be
  // skipped without losing `compiled` and `other`.
  const plan = planOf({ toolName: 'compiled', allowedTools: ['other', 7] }, 'no step' as never);
  addPlaybook({ planData: plan });
  addPlaybook({ id: 'b', planData: plan, steps: [{ tool: 'authored' } as never] });
  addPlaybook({ id: 'c', planData: { steps: 'broken' } });
  const names = (playbookId: string) =>
    validatePlaybook({ ...stored, playbookId }).toolAudit.resolved.map(({ name }) => name);
  expect(names('playbook')).toEqual(['compiled', 'other']);
  expect(names('b')).toEqual(['authored']);
  expect(names('c')).toEqual([]);
  // A plan that can't be read gives null and not an empty set; `collectReferencedTools` treats
  // both as no tools.
  expect(resolveShape({ ...stored, playbookId: 'c' }).compiledToolNames).toBeNull();
});

it('finds what is missing in the playbook itself', () => {
  onTestFinished(provide(keychain, testKeychain()));
  storeNamedCredential(WORKSPACE, 'bank', 'password', 'correct horse');
  const input = { type: 'text', label: 'Week', required: true } as const;
  // `bank` brings no issue since its password is stored, while `shop` has no `pin`. The two inputs
  // named `week` give one warning together, the constant `shop` lacks a value, and `year` has one.
  // The prompts under an enabled schedule are mentioned once, not per input.
  expect(
    found({
      instructions: `Use use_credential({ name: "bank", field: "password" }), then use_credential({name:'shop', field:'pin'})`,
      trigger: { type: 'schedule', enabled: true },
      inputs: [
        { ...input, id: '1', name: 'week', kind: 'prompt' },
        { ...input, id: '2', name: 'week', kind: 'prompt' },
        { ...input, id: '3', name: 'shop', kind: 'constant' },
        { ...input, id: '4', name: 'year', kind: 'constant', value: 2026 },
      ],
    }),
  ).toEqual([
    'warning input-name-repeated',
    'warning input-value-missing',
    'warning credential-missing',
    'info input-needs-owner',
  ]);
  // A draft with only a name has neither an agent in the empty workspace nor any content. The
  // agent's error comes first because `validatePlaybook` puts it before the content issues.
  const draft = { name: 'Empty' };
  expect(validatePlaybook({ workspaceId: WORKSPACE, draft }).errors).toMatchObject([
    { code: 'no-agent-resolvable' },
    { code: 'playbook-empty' },
  ]);
});

it('says which agent is missing', () => {
  // The first error is the agent's if there is one, and the instructions keep the draft from
  // counting as empty.
  const message = (defaultAgentId: string | null) =>
    validatePlaybook({ workspaceId: WORKSPACE, draft: { instructions: 'x', defaultAgentId } }).errors[0]
      ?.message;
  expect(message('gone')).toBe('Default agent gone not found — it may have been deleted.');
  expect(message(null)).toBe('No agents exist in this workspace. Create an agent to run this playbook.');
  addAgent('off', { status: 'inactive' });
  addAgent('playbook-planner-w');
  // Two agents exist by now, one inactive and one that only writes playbooks, so the message is no
  // longer that none exist.
  expect(message('playbook-planner-w')).toBe(
    'No active agent available. Activate an agent or set a default agent on the playbook.',
  );
  addAgent('ann', { role: 'Research', enabledSkills: ['crm'] });
  expect(message('playbook-planner-w')).toBeUndefined();
  const ann = { id: 'ann', name: 'Agent ann', role: 'Research', writingStyle: '', enabledSkills: ['crm'] };
  // The draft names no agent. The search passes over the two that were added earlier and ends at
  // `ann`.
  expect(resolvePlaybookAgent({ workspaceId: WORKSPACE, draft: {} })).toEqual(ann);
});

it('offers agents the tools under their own names, and no internal ones', async () => {
  connect('mail', ['send', 'save_file']);
  // The connection's `save_file` merges with the built-in one, and `__mcp_dispatch` is missing.
  expect(resolveAvailableTools(null)).toEqual(['save_file', 'send']);
  // The skills limit connected tools only; built-in ones stay.
  expect(resolveAvailableTools(['crm'])).toEqual(['save_file']);
});

it('names connections as the owner knows them', () => {
  addConnection('mail', 'connected');
  expect(resolveDeletedConnectionLabel('mail')).toBe('The mail (Test)');
  // An id without a connection is cut to its first eight characters.
  expect(resolveDeletedConnectionLabel('0123456789')).toBe('unknown connection (01234567…)');
  expect(buildConnectionIssue('a', 'A', 'error')).toEqual({
    code: 'connection-error',
    severity: 'error',
    message: 'Connection "A" is in an error state — reconnect it in Settings.',
    target: { type: 'connection', id: 'a' },
    fix: { view: 'connections', focus: 'a' },
  });
});
