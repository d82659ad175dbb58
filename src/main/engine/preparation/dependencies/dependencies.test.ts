/*
 * Tests the way from a compiled plan to a report on what its run lacks. The table feeds small
 * handmade manifests and fake probes to the resolver, and compares severity and reason by mode. A
 * later test takes the whole path with a database: stored connections and a playbook are surveyed,
 * the plan is compiled into a manifest, and live probes resolve it. The rest pins down the
 * canonical text behind the manifest hash, the reasons why an account matters, and which tools may
 * replace another.
 */
import { expect, it, onTestFinished } from 'vitest';
import { storeNamedCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { definitionFromTool } from '#main/plans/index.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { readCompiledPlan } from '../compiledPlan.ts';
import { addConnection, addPlaybook, connect, planOf, WORKSPACE } from '../preparation.fixture.ts';
import type { ExecutionMode } from '../request.ts';
import { surveyTools } from '../toolSurvey.ts';
import type { Resolution } from './dependencyReport.ts';
import {
  compileDependencyManifest,
  computeManifestHash,
  type ConnectionDependency,
  type CredentialDependency,
  type DependencyManifest,
  type ToolDependency,
  canonicalize,
  assessIdentityConsequence,
} from './manifest.ts';
import { buildManifestContext } from './manifestContext.ts';
import { buildDependencyProbes, type DependencyProbes } from './probes.ts';
import { resolveDependencies } from './resolveDependencies.ts';

const empty: DependencyManifest = { tools: [], connections: [], credentials: [], inputs: [], model: null };
/**
 * The name or id under test picks the answer, so a table row needs no setup of its own. The live
 * hash is "new" throughout: a manifest with "old" has drifted, unless the name starts with
 * "remote_", whose hash comes from another source and cannot be compared.
 */
const probes: DependencyProbes = {
  toolAvailability: (name) => ({
    available: !name.startsWith('no_'),
    contractHash: 'new',
    hashSource: name.startsWith('remote_') ? 'mcp_bridge' : 'tool_definition',
    freshness: 'live',
  }),
  // The id doubles as the health, so connectionId "degraded" is a degraded connection; the cast
  // only satisfies the type.
  connectionEvidence: (id) => ({ health: id as 'healthy', freshness: 'persisted' }),
  credentialEvidence: ({ ref }) =>
    ref === 'odd'
      ? { present: false, checkable: false, freshness: 'persisted' }
      : { present: ref !== 'gone', decryptable: ref !== 'locked', freshness: 'persisted' },
  inputSupplied: (name) => name === 'given',
};

/**
 * Lists given here replace the empty ones whole, so a manifest holds nothing but what its row
 * names.
 */
const resolve = (manifest: Partial<DependencyManifest>, mode: ExecutionMode) =>
  resolveDependencies({ ...empty, ...manifest }, probes, { mode, manifestHash: 'hash' });

/** The severity in each mode (interactive, unattended, rehearsal), and the reason. */
function verdictsOn(manifest: Partial<DependencyManifest>): string[] {
  // Looks at the first resolution alone, so a row should hold a single dependency; a second one
  // would go unnoticed.
  const found = (['interactive', 'unattended', 'rehearsal'] as const).map(
    (mode): Resolution | undefined => resolve(manifest, mode).resolutions[0],
  );
  // The reason is the one of the unattended mode. It can differ by mode: a missing input gives
  // input_required_unattended here, but input_required_will_prompt when somebody is there to ask.
  return [...found.map((resolution) => resolution?.severity ?? 'none'), found[1]?.reasonCode ?? 'none'];
}

/**
 * Has no contract hash unless a row adds one, and without it there is no drift to report: "save"
 * alone is simply available.
 */
const tool = (toolName: string, fields: Partial<ToolDependency> = {}): Partial<DependencyManifest> => ({
  tools: [{ stepId: 's1', toolName, required: true, compatibleAlternatives: [], ...fields }],
});
/**
 * Settled but without a connectionId by default, which is the "no connection" row. The two tool
 * names reappear in the message of an unresolved connection.
 */
const connection = (fields: Partial<ConnectionDependency>): Partial<DependencyManifest> => ({
  connections: [
    {
      identityConfidence: 'settled',
      accountIdentityConsequential: false,
      candidateConnectionIds: ['a', 'b'],
      requiredTools: [{ toolName: 'send' }, { toolName: 'list' }],
      ...fields,
    },
  ],
});
const credential = (
  ref: string,
  fields: Partial<CredentialDependency> = {},
): Partial<DependencyManifest> => ({
  credentials: [
    {
      ref,
      kind: 'named_secret',
      requiredFields: ['key'],
      required: true,
      discoveredVia: 'source',
      ...fields,
    },
  ],
});
const ambiguous = { identityConfidence: 'ambiguous' } as const;
const optional = { required: false };
const input = (name: string, fields = {}) => ({
  inputs: [{ name, required: true, hasDefault: false, ...fields }],
});

// Rehearsal is often milder, as for a missing tool, but not for a changed contract, an unreadable
// credential or an open choice of account that matters. Where the account does not matter, only
// the unattended mode blocks.
it.each<[string, Partial<DependencyManifest>, string]>([
  ['a step without a tool', tool(''), 'none none none none'],
  ['a tool that is there', tool('save'), 'info info info tool_available'],
  ['a missing tool', tool('no_save'), 'blocking blocking degrading tool_unavailable'],
  ['one that is not needed', tool('no_save', optional), 'degrading degrading degrading tool_unavailable'],
  [
    'one with a stand-in',
    tool('no_save', { compatibleAlternatives: ['no_a', 'b'] }),
    'info info info tool_alternate_in_use',
  ],
  ['a changed tool', tool('save', { contractHash: 'old' }), 'blocking blocking blocking tool_contract_drift'],
  [
    'a changed one that is not needed',
    tool('save', { contractHash: 'old', ...optional }),
    'degrading degrading degrading tool_contract_drift',
  ],
  [
    'a hash of another kind',
    tool('remote_save', { contractHash: 'old' }),
    'info info info tool_drift_uncheckable',
  ],
  ['a healthy connection', connection({ connectionId: 'healthy' }), 'info info info connection_healthy'],
  [
    'a new sign-in',
    connection({ connectionId: 'needs_reauth' }),
    'blocking blocking degrading connection_needs_reauth',
  ],
  [
    'a slow connection',
    connection({ connectionId: 'degraded' }),
    'degrading degrading degrading connection_degraded',
  ],
  ['no connection', connection({}), 'blocking blocking degrading connection_unresolved'],
  ['two accounts', connection(ambiguous), 'degrading blocking degrading account_ambiguous'],
  [
    'two accounts that matter',
    connection({ ...ambiguous, accountIdentityConsequential: true }),
    'blocking blocking blocking account_ambiguous_consequential',
  ],
  ['a credential', credential('bank'), 'info info info credential_verified'],
  ['a missing credential', credential('gone'), 'blocking blocking degrading credential_missing'],
  [
    'one that a text mentions',
    credential('gone', { ...optional, discoveredVia: 'prose_scan' }),
    'degrading degrading degrading credential_missing_prose_hint',
  ],
  ['an unreadable one', credential('locked'), 'blocking blocking blocking credential_undecryptable'],
  [
    'one that nobody can check',
    credential('odd'),
    'degrading degrading degrading credential_check_unsupported',
  ],
  ['a missing input', input('week'), 'degrading blocking blocking input_required_unattended'],
  ['a given input', input('given'), 'none none none none'],
  ['an input with a default', input('week', { hasDefault: true }), 'none none none none'],
])('%s', (_what, manifest, verdicts) => {
  expect(verdictsOn(manifest).join(' ')).toBe(verdicts);
});

it('reports the worst of all it finds, for a while', () => {
  const options = { mode: 'unattended', manifestHash: 'h', now: new Date(0), ttlSeconds: 60 } as const;
  // One finding of each severity: the tool is info, the credential degrading, the connection
  // blocking, so the whole is blocked. Resolutions come as tools, connections, credentials,
  // whatever the order of the spreads.
  const missing = { ...empty, ...tool('save'), ...credential('odd'), ...connection({}) };
  expect(resolveDependencies(missing, probes, options)).toMatchObject({
    status: 'blocked',
    checkedAt: '1970-01-01T00:00:00.000Z',
    expiresAt: '1970-01-01T00:01:00.000Z',
    resolutions: [
      { dependencyId: 'tool:s1', subject: 'save' },
      { dependencyId: 'connection:unknown', message: 'No connected integration provides send, list.' },
      { dependencyId: 'credential:odd' },
    ],
  });
  // Without the connection the worst that is left is degrading.
  expect(resolve({ ...tool('save'), ...credential('odd') }, 'unattended').status).toBe('degraded');
  expect(resolve({}, 'unattended')).toMatchObject({ status: 'ready', resolutions: [] });
});

useTestDatabase();

it('finds out what a plan needs, and which accounts that takes', async () => {
  onTestFinished(provide(keychain, testKeychain()));
  storeNamedCredential(WORKSPACE, 'bank', 'password', 'correct horse');
  connect('mail', ['send', 'list'], { integrationId: 'google' });
  connect('crm1', ['find']);
  connect('crm2', ['find']);
  addConnection('shop', 'disconnected');
  // The instructions ask for two fields of "bank", of which only the password was stored above.
  addPlaybook({
    instructions:
      'use_credential({ name: "bank", field: "password" }) use_credential({ name: "bank", field: "pin" })',
    inputs: [{ id: '1', name: 'week', kind: 'prompt', type: 'text', label: '', required: true }],
  });
  // The steps differ in how their account is found: "send" has one owner, "find" has two, "order"
  // is bound to a connection by its step, and "nobody_has_it" has none. The last step has no tool
  // and so adds no connection.
  const plan = readCompiledPlan(
    planOf(
      { toolName: 'send', actionType: 'send', definitionRef: { contractHash: 'pin' } },
      { toolName: 'find', allowedTools: ['list'], optional: true },
      { toolName: 'order', connectionId: 'shop' },
      { toolName: 'nobody_has_it' },
      { stepType: 'judgment' },
    ),
  );
  // Taken once the connections are stored, and used for both the manifest and the probes, so that
  // the two go by the same owners.
  const survey = surveyTools(WORKSPACE);
  const manifest = compileDependencyManifest(plan!, buildManifestContext({ playbookId: 'playbook' }, survey));
  // The step pins no contract, so contractHash is present but undefined, which toEqual treats as
  // absent; toStrictEqual would fail.
  expect(manifest.tools[1]).toEqual({
    stepId: 's2',
    toolName: 'find',
    required: false,
    compatibleAlternatives: ['list'],
  });
  // Step 2 may also use "list", which only "mail" offers, so it joins the entry that step 1 opened
  // instead of making its own. "find" stays open between two accounts and is keyed by its
  // candidates. "mail" is consequential because step 1 sends.
  expect(manifest.connections).toMatchObject([
    {
      connectionId: 'mail',
      integrationId: 'google',
      accountIdentityConsequential: true,
      requiredTools: [{ toolName: 'send' }, { toolName: 'list' }],
    },
    { identityConfidence: 'ambiguous', candidateConnectionIds: ['crm1', 'crm2'] },
    { connectionId: 'shop' },
    { identityConfidence: 'none', requiredTools: [{ toolName: 'nobody_has_it' }] },
  ]);
  // Both mentions share one entry, grouped by name. It is not required, since it was only found in
  // the text.
  expect(manifest.credentials).toMatchObject([
    { ref: 'bank', requiredFields: ['password', 'pin'], required: false },
  ]);

  const live = buildDependencyProbes({ workspaceId: WORKSPACE, runInputs: { week: '' } }, survey);
  const { resolutions } = resolveDependencies(manifest, live, { mode: 'interactive', manifestHash: '' });
  // Four tools, four connections, one credential and one input make ten; the step without a tool
  // yields no resolution.
  expect(resolutions.map(({ reasonCode }) => reasonCode)).toEqual([
    'tool_drift_uncheckable',
    'tool_available',
    'tool_unavailable',
    'tool_unavailable',
    'connection_healthy',
    'account_ambiguous',
    'connection_disconnected',
    'connection_unresolved',
    'credential_undecryptable',
    'input_required_will_prompt',
  ]);
  // Part of the stored password is enough to search for: neither the manifest nor the report may
  // carry a secret's value.
  expect(JSON.stringify([manifest, resolutions])).not.toContain('horse');
});

it('writes equal values as one text', () => {
  // An undefined field disappears, but an undefined array item becomes null, so that later items
  // keep their places. The collator puts "b" before "B"; plain code unit order would put "B"
  // first.
  const text = canonicalize({ b: [1, undefined, 'x'], a: { d: null, c: undefined }, B: true });
  expect(text).toBe('{"a":{"d":null},"b":[1,null,"x"],"B":true}');
  expect(canonicalize({ B: true, a: { c: undefined, d: null }, b: [1, undefined, 'x'] })).toBe(text);
  // The same letter as one code point and as two: the collator finds them equal. Without the
  // tie-break by code units, the stable sort would keep the order of insertion and the two texts
  // would differ.
  const [composed, parts] = ['\u00e9', 'e\u0301'] as const;
  expect(canonicalize({ [composed]: 1, [parts]: 2 })).toBe(canonicalize({ [parts]: 2, [composed]: 1 }));
  expect(computeManifestHash(empty)).not.toBe(computeManifestHash({ ...empty, model: 'm' }));
});

it('says why it matters from which account a step acts', () => {
  const definition = definitionFromTool({
    name: 'send',
    description: '',
    inputSchema: { properties: { to: { type: 'string' } } },
    sideEffects: 'external_send',
  });
  const step = { approvalRequired: true, riskLevel: 'high', actionType: 'send' };
  // The action type "send" is missing from the list because the definition already answers for the
  // tool.
  expect(assessIdentityConsequence(step, definition).reasons).toEqual([
    'side_effects:external_send',
    'consequential_input_port',
    'approval_required',
    'risk:high',
  ]);
  expect(assessIdentityConsequence({ actionType: 'send' }).reasons).toEqual(['action_type:send']);
  expect(assessIdentityConsequence({ actionType: 'read', riskLevel: 'low' }).consequential).toBe(false);
});

it('takes no helper of a reading step for a stand-in of its source', () => {
  const allowedTools = ['filter_unseen', 'web_search'];
  const plan = readCompiledPlan(planOf({ toolName: 'mcp_f_get_news', actionType: 'read', allowedTools }));
  const context = buildManifestContext({ playbookId: 'playbook' }, surveyTools(WORKSPACE));
  // The step reads, so a substitute must be a connection's tool or one that fetches. "web_search"
  // passes and "filter_unseen" does not, as it cannot supply the news itself.
  expect(compileDependencyManifest(plan!, context).tools[0]?.compatibleAlternatives).toEqual(['web_search']);
});
