/*
 * Exercises how a playbook copy is narrowed to the sources its reserved scan task names, how web
 * search takes over when HigherGov can't be used, and when HigherGov counts as searchable. Before
 * each test a fresh four-step playbook goes into the shared `playbook`; `addTask` then writes the
 * scan and task rows, which must be there before the prepare functions look for them. Those
 * functions edit the copy in place, so the tests check the same variable afterwards and read its
 * plan through `steps`.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { storeNamedCredential, workspaceCredentialName } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, rfpScans, rfpScanTasks, timestamp } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { readCompiledPlan } from '../compiledPlan.ts';
import { addPlaybook, connect, planOf, WORKSPACE } from '../preparation.fixture.ts';
import type { PlaybookCopy, RunPreparationRequest } from '../request.ts';
import { surveyTools } from '../toolSurvey.ts';
import { canSearchHigherGov, prepareRfpWebFallback } from './prepareRfpWebFallback.ts';
import { prepareRfpWorkerSourceScope } from './prepareRfpWorkerSourceScope.ts';

useTestDatabase();

/**
 * `reservedTask` compares these ids with the task row, so they have to agree with the defaults in
 * `addTask`. Changing one of them alone makes the reservation fail.
 */
const request: RunPreparationRequest = {
  playbookId: 'playbook',
  workspaceId: WORKSPACE,
  mode: 'unattended',
  runId: 'run',
  rfpScanTaskId: 'task',
};
/**
 * One criterion for each way of referring to something: a data source tool, a web tool, step s1,
 * step s10, and nothing at all. The list serves both the playbook and its third step, because the
 * playbook's own criteria are filtered by tool names only, while a step's are also filtered by the
 * ids of removed steps.
 */
const criteria = ['search_rfps answered', 'web_search answered', 's1 is done', 's10 is done', 'A report'];
let playbook: PlaybookCopy;

beforeEach(() => {
  playbook = addPlaybook({
    instructions: 'Find notices.',
    requiredTools: ['mcp_rfp_search_rfps', 'web_search', 'save_file'],
    successCriteria: criteria,
    planData: {
      ...planOf(
        { toolName: 'mcp_rfp_search_rfps' },
        { toolName: 'web_search', allowedTools: ['fetch_web'], dependsOn: ['s1'] },
        {
          toolName: 'save_file',
          goal: 'Publish the best',
          dependsOn: ['s1', 's2'],
          inputSources: [{ fromStepId: 's1', fromField: 'a', toField: 'b' }],
          successCriteria: criteria,
        },
        { stepType: 'judgment', allowedTools: ['web_search'] },
      ),
      executionPolicy: { executor: 'briefing' },
    },
  });
});

/**
 * Writes a running scan and a task in it that is reserved for `request`. `fields.scan` and
 * `fields.task` are spread last, so a test can override a single column; when they are left out,
 * the spread adds nothing.
 */
function addTask(
  expectedSources: string[],
  { reducer = false, ...fields }: Record<string, unknown> = {},
): void {
  const now = timestamp();
  // The string has to equal the constant that `isReducerCollector` compares with. An empty profile
  // makes it an ordinary scan.
  const profile = reducer ? { orchestrationVersion: 'parallel-discovery-reducer-v1' } : {};
  const scan = { id: 'scan', workspaceId: WORKSPACE, requestKey: 'k', lifecycle: 'running' as const };
  getDb()
    .insert(rfpScans)
    .values({ ...scan, profile, createdAt: now, ...(fields.scan as object) })
    .run();
  getDb()
    .insert(rfpScanTasks)
    .values({
      id: 'task',
      workspaceId: WORKSPACE,
      scanId: 'scan',
      channel: 'sled',
      expectedSources,
      playbookId: 'playbook',
      reservedRunId: 'run',
      status: 'preparing',
      createdAt: now,
      updatedAt: now,
      ...(fields.task as object),
    })
    .run();
}

/**
 * Read anew on each call, since `removeDiscoveryBranch` assigns a new `planData` object and a list
 * taken earlier would still show the old steps.
 */
const steps = () => readCompiledPlan(playbook.planData)?.steps ?? [];

it('leaves the data sources to a collector that has only these', () => {
  addTask(['govcon.api', 'highergov.api']);
  const scope = prepareRfpWorkerSourceScope(request, playbook);
  expect(scope).toMatchObject({ mode: 'api', collectorSnapshot: false });
  // s2 goes for its own tool and s4 for a tool it is merely allowed to use. s3 loses its
  // dependency on s2 but keeps s1 and the input it takes from there.
  expect(steps().map(({ id }) => id)).toEqual(['s1', 's3']);
  expect(steps()[1]).toMatchObject({ dependsOn: ['s1'], inputSources: [{ fromStepId: 's1' }] });
  expect(playbook.requiredTools).toEqual(['mcp_rfp_search_rfps', 'save_file']);
  expect(playbook.successCriteria).not.toContain('web_search answered');
  expect(playbook.instructions).toMatch(
    /^Find notices\.\n\nRuntime source assignment: search only govcon\.api, highergov\.api\. Do not call/,
  );
  // Settings of the plan other than its steps have to survive the rewriting.
  expect(playbook.planData).toMatchObject({ executionPolicy: { executor: 'briefing' } });
});

it('leaves the public web to a collector that has only that, with nothing that refers to what is gone', () => {
  addTask(['public-web']);
  expect(prepareRfpWorkerSourceScope(request, playbook)?.mode).toBe('web');
  expect(playbook.name).toBe('Search Public-Web RFPs');
  expect(steps().map(({ id }) => id)).toEqual(['s2', 's3', 's4']);
  // Without s1, the criteria naming `search_rfps` and s1 are dropped. "s10 is done" stays, because
  // an id matches only as a whole word.
  expect(steps()[1]).toMatchObject({
    dependsOn: ['s2'],
    inputSources: [],
    successCriteria: ['web_search answered', 's10 is done', 'A report'],
  });
});

it('makes a pure collector of it where another run assesses and publishes', () => {
  addTask(['highergov.api', 'public-web'], { reducer: true });
  const { workspaceId } = playbook;
  // Two guidelines are added but only the first is kept in a variable: the scoring one must be
  // excluded from the context, and the other must not be.
  const [scoring] = ['Federal RFP scoring', 'How we write'].map((title) =>
    addKnowledgeDoc({ workspaceId, title, content: 'Be strict.', folder: 'Guidelines' }),
  );
  expect(prepareRfpWorkerSourceScope(request, playbook)).toMatchObject({
    mode: 'mixed',
    collectorSnapshot: true,
  });
  // In alphabetical order, as the comparison of arrays depends on it. `fetch_web` comes from what
  // s2 is allowed to use, and `save_file` is gone together with the publishing step.
  const tools = ['fetch_web', 'mcp_rfp_search_rfps', 'web_search'];
  expect(playbook).toMatchObject({
    name: 'Collect State and Local RFP Sources',
    requiredTools: tools,
    taskConfig: { allowedToolNames: tools, excludeContextIds: [scoring?.id] },
    outputs: ['Persisted source observations and coverage receipts'],
    planData: { outcomeEvidence: { requiredRetrievalStepIds: ['s1', 's2'] } },
  });
  expect(steps().map(({ allowedTools }) => allowedTools)).toEqual([undefined, ['web_search', 'fetch_web']]);
});

// Each row breaks a single condition of the reservation and leaves the others met. The finished
// scan, for example, still has the lifecycle "running", so only `finishedAt` can rule it out.
it.each<[string, Partial<RunPreparationRequest>, object]>([
  ['no run was set aside', { runId: undefined }, {}],
  ['it was for another run', { runId: 'other' }, {}],
  ['it has its run already', {}, { task: { runId: 'earlier' } }],
  ['it is for another playbook', {}, { task: { playbookId: 'other' } }],
  ['the scan is over', {}, { scan: { finishedAt: timestamp() } }],
  ['the scan was stopped', {}, { scan: { lifecycle: 'cancelled' } }],
])('changes nothing when %s', (_why, changes, fields) => {
  addTask(['public-web'], fields as Record<string, unknown>);
  // A deep copy, because an edit made in place would otherwise change both sides of the
  // comparison.
  const before = structuredClone(playbook);
  expect(prepareRfpWorkerSourceScope({ ...request, ...changes }, playbook)).toBeNull();
  expect(playbook).toEqual(before);
});

// The columns are the rest of the title, whether the web takes over, the task's sources, and
// fields laid over the plan. In the last row `steps` replaces the whole list, so that
// `search_rfps` is both a step's own tool and an extra one of the web step.
it.each<[string, boolean, string[], object]>([
  ['searches the web alone', true, ['highergov.api', 'public-web'], {}],
  ['not with a third source', false, ['highergov.api', 'public-web', 'govcon.api'], {}],
  ['not without the web', false, ['highergov.api'], {}],
  ['not with an old plan', false, ['highergov.api', 'public-web'], { outdated: true }],
  [
    'not when a step may use the API beside its own tool',
    false,
    ['highergov.api', 'public-web'],
    { steps: [{ toolName: 'search_rfps' }, { toolName: 'web_search', allowedTools: ['search_rfps'] }] },
  ],
])('without HigherGov it %s', async (_what, replaced, sources, plan) => {
  vi.stubEnv('TAVILY_API_KEY', 'tvly-key');
  // Registered before anything can fail, so the variable is restored even when an assertion
  // throws.
  onTestFinished(() => void vi.unstubAllEnvs());
  addTask(sources);
  playbook.planData = { ...playbook.planData, ...plan };
  const before = structuredClone(playbook);
  expect(await prepareRfpWebFallback(request, playbook)).toBe(replaced);
  // A refusal must leave the copy as it was, not half rewritten.
  if (!replaced) return expect(playbook).toEqual(before);
  expect(steps().map(({ id }) => id)).toEqual(['s2', 's3', 's4']);
  expect(playbook.instructions).toContain('HigherGov is unavailable for this run.');
});

it('searches HigherGov only where a live service has a key for it', async () => {
  onTestFinished(provide(keychain, testKeychain()));
  // Surveys again on each call. A survey holds a snapshot of the connections, so a reused one
  // would miss those made or lost between the checks.
  const canSearch = () => canSearchHigherGov(request, surveyTools(WORKSPACE));
  expect(await canSearch()).toBe(false);
  const lose = connect('rfp', ['search_rfps'], { integrationId: RFP_APIS_MCP_ID });
  expect(await canSearch()).toBe(false);
  storeNamedCredential(
    WORKSPACE,
    workspaceCredentialName(RFP_APIS_MCP_ID, 'highergov.api'),
    'apiKey',
    'a real key',
  );
  expect(await canSearch()).toBe(true);
  // The stored key outlives the connection, which shows that a key alone is not enough.
  lose();
  expect(await canSearch()).toBe(false);
  // This connection has no `integrationId`, and it counts without a key being stored for it.
  connect('own', ['search_rfps']);
  expect(await canSearch()).toBe(true);
});
