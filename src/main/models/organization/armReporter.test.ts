/*
 * Drives the reporter through enrolling, daily reports, retries, disconnecting and the coding
 * agents section, without a network or real time. The reporter gets `deps`, whose functions read
 * the mutable `world`, so a test changes the clock, account or replies by assigning to it.
 * Requests other than status queries land in `world.sent`, which the tests compare with what
 * should have gone out. Reporting also runs in the background, so a test has to wait for `idle`
 * before it reads the outcome or moves on.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getDb, projects, upsertSetting } from '#main/db/index.ts';
import type { CodingAgentsSection } from '#shared/schemas/codingAgentsSection.ts';
import { orgArmUtcMonth, type OrgArmPayload } from '#shared/schemas/orgArmPayload.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createArmReporter, type ArmReporter } from './armReporter.ts';
import { CodingAgentsJobError } from './codingJob.ts';
import type { OrgRequestOptions, ReportingDeps } from './reportingDeps.ts';
import { ARM_POLICY_KEY, reportingState } from './reportingRecords.ts';

useTestDatabase();

const HOUR = 3_600_000;
const counts = {
  jobsStarted: 0,
  jobsFinished: 0,
  jobsClean: 0,
  jobsFailed: 0,
  questionsRecorded: 0,
  questionsAnswered: 0,
};
const section = {
  version: 1,
  windowStart: '2026-03-20',
  windowEnd: '2026-03-20',
  excludedSessions: 2,
  tools: [],
  days: [],
  models: [],
  agents: [],
} as const satisfies CodingAgentsSection;

interface Answer {
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
}

/** The organization, the account and the clock, as the reporter sees them. */
const world = {
  now: 0,
  userId: 'u' as string | null,
  session: 1,
  sources: [] as object[],
  sent: [] as [string, unknown][],
  // Replaced by tests to script the service. It may return a promise that stays open, which keeps
  // a request under way.
  answer: (_path: string, _options: OrgRequestOptions): Answer | Promise<Answer> => ({}),
  coding: async (): Promise<CodingAgentsSection> => section,
};
const deps: ReportingDeps = {
  databasePath: '/data/workspace.db',
  // Fixed, so that a source listed by the service can be made to match this installation.
  installationId: () => 'b3b0a1f0-6d5e-4f0a-9d0e-2f6f1b1f0001',
  userId: () => world.userId,
  sessionGeneration: () => world.session,
  now: () => world.now,
  async fetch(path, options = {}) {
    // No response at all is what a signed-out account gets, as opposed to an error status.
    if (!world.userId) return null;
    if (path === '/arm/status') {
      const org = { id: 'org', name: 'Acme' };
      return Response.json({
        org,
        enabled: true,
        sources: world.sources,
        capabilities: { codingAgents: true },
      });
    }
    // Recorded before the answer is awaited, so a request that hangs or fails still counts as
    // sent. Status queries returned above and never show up here.
    world.sent.push([`${options.method} ${path}`, options.body]);
    const { status = 200, body = {}, headers = {} } = await world.answer(path, options);
    return Response.json(body, { status, headers });
  },
  // The section is copied only when the context has one, which lets a test look for the absence of
  // the key.
  buildSnapshot: async ({ context, now }, { assertCurrent }) => {
    assertCurrent();
    const totals = { costUsdMicros: 0, counts };
    return {
      ...orgArmUtcMonth(new Date(now)),
      inventory: [],
      groups: [],
      totals,
      ...(context.codingAgents && { codingAgents: context.codingAgents }),
    } satisfies OrgArmPayload;
  },
  readCodingAgents: () => world.coding(),
};

let reporter: ArmReporter;
/** Also a cycle that was only just asked for. */
const idle = async (workspaceId = 'w') => {
  await nextTurn();
  await vi.waitUntil(() => !reporter.localStatus(workspaceId).busy);
};
/**
 * Empties the list as it reads it, so the next check sees only newer requests. Some tests call it
 * just for that.
 */
const sentPaths = () => world.sent.splice(0).map(([path]) => path);
beforeEach(() => {
  Object.assign(world, { now: Date.parse('2026-03-20T12:00:00.000Z'), userId: 'u', session: 1 });
  Object.assign(world, { sources: [], sent: [], answer: () => ({}), coding: async () => section });
  reporter = createArmReporter(deps);
  for (const id of ['w', 'w2']) {
    getDb()
      .insert(projects)
      .values({ id, name: `Shop ${id}`, createdAt: '2026', updatedAt: '2026' })
      .run();
  }
});
afterEach(() => reporter.stop());

/**
 * Waits for the first report to be received as well, so tests that start from here have a
 * connected workspace with nothing under way.
 */
async function enroll(workspaceId = 'w') {
  await reporter.enroll(workspaceId, undefined, 'org');
  await vi.waitUntil(() => reporter.localStatus(workspaceId).lastReceivedAt !== null);
  await idle(workspaceId);
}

test('a workspace introduces itself, reports once a day and says goodbye', async () => {
  await enroll();
  expect(sentPaths()).toEqual(['POST /arm/sources', 'POST /arm/reports']);
  const { nextDueAt, ...status } = reporter.localStatus('w');
  expect(status).toMatchObject({
    enabled: true,
    orgId: 'org',
    pending: false,
    paused: null,
    workspaceName: 'Shop w',
  });
  expect(Date.parse(nextDueAt!) - world.now).toBeGreaterThanOrEqual(24 * HOUR);

  // Enrolling again keeps the source id and sends nothing, as the empty list below also shows.
  expect(await reporter.enroll('w')).toMatchObject({ sourceId: status.sourceId });
  // 23 hours is short of the 24 checked above; the 2 added later make 25, and the second revision
  // goes out.
  world.now += 23 * HOUR;
  await reporter.checkDue();
  expect(sentPaths()).toEqual([]);
  world.now += 2 * HOUR;
  await reporter.checkDue();
  expect(world.sent).toMatchObject([['POST /arm/reports', { sourceId: status.sourceId, revision: 2 }]]);
  sentPaths();

  await reporter.disconnect('w');
  await idle();
  expect(sentPaths()).toEqual([`DELETE /arm/sources/${status.sourceId}`]);
  expect(reporter.localStatus('w')).toMatchObject({ enabled: false, pending: false });
});

test('a report that did not get through is the same one later, as soon as the service allows', async () => {
  world.answer = (path) =>
    path === '/arm/reports' ? { status: 429, headers: { 'Retry-After': '1200' } } : {};
  await reporter.enroll('w');
  await vi.waitUntil(() => reportingState.read('w')?.failures === 1);
  await idle();
  // Skips the introduction and keeps the body of the first report, to compare with the retry.
  const [, [, first]] = world.sent as [unknown, [string, unknown]];
  expect(reportingState.read('w')?.retryNotBefore).toBe(world.now + 1_200_000);
  sentPaths();
  // `Retry-After` is in seconds: 1200 becomes 1,200,000 ms. At 1,100,000 it is still too early,
  // and the next step reaches 1,300,000.
  world.now += 1_100_000;
  await reporter.checkDue();
  expect(sentPaths()).toEqual([]);
  world.now += 200_000;
  world.answer = () => ({});
  await reporter.checkDue();
  expect(world.sent).toEqual([['POST /arm/reports', first]]);

  world.now += 25 * HOUR;
  world.answer = () => ({ status: 403, body: { code: 'reporting_disabled' } });
  await reporter.checkDue();
  expect(reporter.localStatus('w').paused).toBe('reporting_disabled');
});

test('a service that wants to be left alone for a month is', async () => {
  const warned = vi.fn<(warning: Error) => void>();
  process.on('warning', warned);
  onTestFinished(() => void process.off('warning', warned));
  // 31 days in seconds, or 2,678,400,000 ms. That is more than the 2,147,483,647 ms a Node timer
  // can hold; a longer delay raises a process warning and fires almost at once.
  world.answer = () => ({ status: 429, headers: { 'Retry-After': '2678400' } });
  await reporter.enroll('w');
  await vi.waitUntil(() => reportingState.read('w')?.failures === 1);
  await idle();
  expect(warned).not.toHaveBeenCalled();
});

test('a disconnect overtakes a report under way, and is no failure because of it', async () => {
  await enroll();
  sentPaths();
  world.now += 25 * HOUR;
  // The report stays open until its signal aborts, while other requests are answered at once, so
  // only the disconnect can end the cycle.
  world.answer = (path, { signal }) =>
    path === '/arm/reports'
      ? new Promise((_resolve, reject) =>
          signal?.addEventListener('abort', () => reject(signal.reason as Error)),
        )
      : {};
  const cycle = reporter.cycle('w');
  // The cycle rejects while `disconnect` is still awaited. Without a handler by then, Node would
  // see an unhandled rejection; the check below still gets the error.
  cycle.catch(() => {});
  await vi.waitUntil(() => world.sent.length === 1);
  await reporter.disconnect('w');
  await expect(cycle).rejects.toThrow();
  await idle();
  expect(sentPaths()).toEqual(['POST /arm/reports', expect.stringMatching('DELETE /arm/sources/')]);
  expect(reportingState.read('w')).toMatchObject({ pending: null, disconnectPending: false, failures: 0 });
});

test('nothing is reported for another account, and damaged records say so', async () => {
  await enroll();
  sentPaths();
  world.now += 25 * HOUR;
  // The session changes while the report is in flight, so even a successful reply leaves it
  // pending.
  world.answer = async () => {
    world.session++;
    return {};
  };
  await reporter.checkDue();
  expect(reportingState.read('w')?.pending).not.toBeNull();
  sentPaths();

  world.userId = 'someone else';
  await reporter.checkDue();
  expect(sentPaths()).toEqual([]);
  expect(reporter.localStatus('w')).toMatchObject({
    enabled: false,
    paused: 'connection_changed',
    orgId: null,
  });
  // The account still differs here, so damaged records take precedence over `connection_changed`.
  upsertSetting('w', ARM_POLICY_KEY, '{}');
  expect(reporter.localStatus('w').paused).toBe('saved_state_invalid');
  world.userId = null;
  expect(await reporter.availability()).toMatchObject({ org: null, enabled: false, sources: [] });
  await expect(reporter.enroll('w')).rejects.toThrow('Sign in before');
});

test('consent is refused where it would not mean what the owner was shown', async () => {
  await expect(reporter.enroll('gone')).rejects.toThrow('Workspace no longer exists.');
  await expect(reporter.enroll('w', undefined, 'another')).rejects.toThrow('Your organization changed.');
  await expect(reporter.enroll('w', 'arm_x')).rejects.toThrow('Choose an existing');
  const installationId = deps.installationId();
  // The service now lists a disconnected source for this same installation and workspace.
  // Enrolling without naming it is refused, and naming it sends it as the one to replace.
  world.sources = [{ sourceId: 'arm_x', installationId, localWorkspaceId: 'w', state: 'disconnected' }];
  await expect(reporter.enroll('w')).rejects.toThrow('already has a reporting connection');
  await reporter.enroll('w', 'arm_x');
  await vi.waitUntil(() => world.sent.length > 0);
  // Being the first request recorded, it also shows that the refused attempts sent nothing.
  expect(world.sent[0]).toMatchObject([
    'POST /arm/sources',
    { replaceSourceId: 'arm_x', workspaceName: 'Shop w' },
  ]);
  await idle();
});

test('coding agents are part of one workspace at most, and never hold up its report', async () => {
  await expect(reporter.codingEnable('w', 'org', ['github.com/acme'])).rejects.toThrow(
    'Connect this workspace',
  );
  await enroll();
  await enroll('w2');
  await expect(reporter.codingEnable('w', 'org', [' '])).rejects.toThrow('Choose at least one');
  await expect(reporter.codingEnable('w', 'org', ['acme'])).rejects.toThrow('github.com/acme');
  sentPaths();
  // Both spellings come down to one owner once trimmed, lowercased and freed of duplicates.
  const owners = [' GitHub.com/Acme', 'github.com/acme'];
  expect(await reporter.codingEnable('w', 'org', owners)).toMatchObject({
    enabled: true,
    allowedOwners: ['github.com/acme'],
  });
  await idle();
  world.now += 25 * HOUR;
  await reporter.cycle('w');
  expect(world.sent.at(-1)).toMatchObject(['POST /arm/reports', { report: { codingAgents: section } }]);
  expect(reporter.codingStatus('w').state).toMatchObject({ lastError: null, excludedSessions: 2 });

  // Enabling it for w2 takes it away from w, which then reports that another workspace includes
  // it.
  await reporter.codingEnable('w2', 'org', owners);
  expect(reporter.codingStatus('w')).toMatchObject({ enabled: false, includedInOtherWorkspace: true });
  await idle('w2');
  world.now += 25 * HOUR;
  // The report still goes out, without the section, and the reason stays readable in the state
  // even after disabling.
  world.coding = () => Promise.reject(new CodingAgentsJobError('timed_out'));
  await reporter.cycle('w2');
  expect(world.sent.at(-1)?.[1]).not.toHaveProperty('report.codingAgents');
  expect(reporter.codingDisable('w2')).toMatchObject({ enabled: false, state: { lastError: 'timed_out' } });
});
