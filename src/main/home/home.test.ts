/*
 * Checks the suggestions, the stage and the advice of Home against a test database. Small helpers
 * write runs, playbooks and connections, and the tests then read the results through the same
 * functions that Home uses. Within a test the rows pile up, so the order of the steps matters:
 * many expectations hold only after the ones before them.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import {
  agents,
  connections,
  ensurePlannerAgent,
  getDb,
  getSetting,
  playbooks,
  timestamp,
  todos,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { generateId } from '#shared/ids.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  dismissAdvice,
  getAdviceLine,
  getAdviceState,
  getNextAction,
  recordImpression,
  selectAdviceLine,
} from './advice/adviceLines.ts';
import { getRankedActions } from './advice/getRankedActions.ts';
import { getWorkspaceStage } from './advice/workspaceStage.ts';
import { inferCategory, loadRecentClicks, trackClick } from './suggestions/clicks.ts';
import { getHomePayload, getOverdueTodos } from './suggestions/getHomePayload.ts';

useTestDatabase();
// A set clock and a stubbed time zone outlast the test that sets them, and would shift the dates
// of the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const DAY = 24 * 60 * 60 * 1000;
/**
 * Each call makes a new id. The name returns in an expected headline further down, so the two must
 * change together.
 */
const row = () => ({
  id: generateId(),
  workspaceId: 'w',
  name: 'Chase invoices',
  createdAt: timestamp(),
  lastModified: timestamp(),
});

/**
 * Only the start time moves back with `daysAgo`; the creation time stays at now.
 */
const addRun = (status: typeof workflowRuns.$inferInsert.status, daysAgo = 0) =>
  getDb()
    .insert(workflowRuns)
    .values({ ...row(), agentId: 'a', status, startTime: timestamp(Date.now() - daysAgo * DAY) })
    .run();
const addPlaybook = (fields: Partial<typeof playbooks.$inferInsert> = {}) =>
  getDb()
    .insert(playbooks)
    .values({ ...row(), ...fields })
    .run();
/**
 * The row stands in another workspace, and the tests of `w` still expect it to count: connections
 * are shared between workspaces here.
 */
const addConnection = (integrationId: string, status: typeof connections.$inferInsert.status = 'connected') =>
  getDb()
    .insert(connections)
    .values({
      ...row(),
      workspaceId: 'other',
      name: integrationId,
      type: 'x',
      status,
      config: { transport: 'builtin', integrationId },
    })
    .run();

describe('suggestions', () => {
  const titles = () => getHomePayload('w').actions.map(({ title }) => title);

  it('a workspace is empty with nothing but what comes with the application', () => {
    // The planner agent, the `fetch` connection and a click for help do not count as the owner's
    // own work. A single document does, and moves the workspace on to growing.
    ensurePlannerAgent('w');
    addConnection('fetch');
    trackClick('x', 'help', 'w');
    expect(titles()).toEqual(['Create your first agent', 'Connect tools', 'Explore examples']);
    addKnowledgeDoc({ workspaceId: 'w', title: 'Prices' });
    expect(getHomePayload('w').maturity).toBe('growing');
  });

  it('tells of the five newest runs only', () => {
    addPlaybook();
    // With the four below, this run of six days ago is the fifth newest and still counts as
    // pending.
    addRun('awaiting_approval', 6);
    for (const days of [5, 4, 3, 2]) addRun(days === 3 ? 'failed' : 'completed', days);
    expect(getHomePayload('w')).toMatchObject({
      maturity: 'active',
      attention: [
        { label: 'Pending runs', count: 1 },
        { label: 'Failed run', count: 1 },
      ],
      actions: expect.arrayContaining([expect.objectContaining({ title: 'Run a workflow', badge: 1 })]),
    });
    // The sixth run pushes out the one that waits for approval. Only the failure of three days ago
    // is left to tell of, and the workspace is no longer active.
    addRun('completed', 1);
    expect(getHomePayload('w')).toMatchObject({ maturity: 'growing', attention: [{ label: 'Failed run' }] });
  });

  it("a task is overdue by the owner's calendar, not by that of Greenwich", () => {
    vi.stubEnv('TZ', 'America/Los_Angeles');
    // In Los Angeles it is still 19:00 on 4 March, so a task due on the 4th is not late yet,
    // though Greenwich has the 5th.
    vi.setSystemTime('2026-03-05T03:00:00Z');
    // Only the first, due on 3 March, is overdue. Each other row changes one thing that takes it
    // out: due today, an empty or missing date, done, not accepted, or another workspace.
    const due: Partial<typeof todos.$inferInsert>[] = [
      {},
      { dueDate: '2026-03-04' },
      { dueDate: '' },
      { dueDate: null },
      { status: 'done' },
      { accepted: false },
      { workspaceId: 'other' },
    ];
    getDb()
      .insert(todos)
      .values(due.map((fields) => ({ ...row(), title: 'T', dueDate: '2026-03-03', ...fields })))
      .run();
    expect(getOverdueTodos('w')).toBe(1);
  });

  it('what was clicked lately comes first', () => {
    addPlaybook();
    // Stored clicks that can't be parsed must not stop new ones from being recorded.
    upsertSetting('w', 'suggestion_clicks', '{broken');
    for (const text of ['Search workspace', 'Run a workflow', 'Search workspace'])
      trackClick('x', 'action', 'w', text);
    expect(titles().slice(0, 3)).toEqual(['Search workspace', 'Run a workflow', 'Draft a document']);
    // These make 51 clicks, of which 50 are kept. The oldest, a “Search workspace”, drops out,
    // which leaves one click for each of the two titles, and “Run a workflow” leads.
    for (let i = 0; i < 48; i++) trackClick('x', 'general', 'w');
    expect(loadRecentClicks('w')).toHaveLength(50);
    expect(titles()[0]).toBe('Run a workflow');
    // After 31 days the clicks no longer weigh, and the usual order returns.
    vi.setSystemTime(Date.now() + 31 * DAY);
    expect(titles()[0]).toBe('Draft a document');
    expect(['Create an agent', 'Review to-dos', 'Start a new workflow'].map(inferCategory)).toEqual([
      'agents',
      'general',
      'run',
    ]);
  });
});

it('the stage rises with the work, and never falls', () => {
  // The stored value is no stage, but it is a property that every plain object inherits. A
  // careless lookup by key would take it for a known one.
  upsertSetting('w', 'workspace_stage', 'constructor');
  // Each step builds on the rows of those before it. A schedule that is switched off leaves the
  // stage as it is, while one without an `enabled` field raises it. The last step takes the
  // playbooks away, and the stage must stay.
  const steps: [() => unknown, string][] = [
    [() => addRun('failed'), 'activate'],
    [() => addRun('completed'), 'adopt'],
    [
      () => [addRun('completed'), addRun('completed'), addConnection('gmail'), addConnection('fetch')],
      'expand',
    ],
    [() => addConnection('slack'), 'automate'],
    [() => addPlaybook({ trigger: { type: 'schedule', enabled: false } }), 'automate'],
    [() => addPlaybook({ trigger: { type: 'schedule' } as TriggerConfig }), 'optimize'],
    [() => [addPlaybook(), getDb().insert(agents).values([row(), row()]).run()], 'optimize'],
    [() => addKnowledgeDoc({ workspaceId: 'w', title: 'Tone', folder: 'Guidelines' }), 'scale'],
    [() => getDb().delete(playbooks).run(), 'scale'],
  ];
  for (const [step, stage] of steps) {
    step();
    // The order in the array matters: the first call works out the stage and stores it, the second
    // reads what was stored.
    expect([getWorkspaceStage('w'), getSetting('w', 'workspace_stage')]).toEqual([stage, stage]);
  }
});

describe('advice', () => {
  const { credentials } = useModelStandIns();
  const tips = () => getRankedActions('w', 'education').map(({ id }) => id);

  it('names what stands in the way, one thing after the other', () => {
    credentials.keys = {};
    // Dismissing silences the advice line, which moves on to the next one. The next action still
    // names the missing key, since nothing runs without it.
    dismissAdvice('w', 'add-model-key');
    expect(getAdviceLine('w')?.id).toBe('first-run');
    expect(getNextAction('w').id).toBe('add-model-key');
    credentials.keys = { openai: 'key' };
    addRun('completed');
    expect(getNextAction('w')).toMatchObject({ id: 'all-set', stage: 'adopt' });
    addPlaybook({ recurrencePausedAt: timestamp() });
    expect(getNextAction('w').headline).toBe('“Chase invoices” has stopped running');
    // The paused playbook is still there, so this also shows that a lost sign-in goes before it.
    addConnection('Gmail', 'needs_reauth');
    expect(getNextAction('w').headline).toBe('Sign in to Gmail again');
  });

  it('suggests what the workspace lacks, and no longer once it has it', () => {
    addPlaybook({ id: 'p', usageCount: 3 });
    // The seeded product map does not count as knowledge of the company, even under this title, so
    // that tip remains.
    addKnowledgeDoc({ id: PRODUCT_MAP_DOC_ID, workspaceId: 'w', title: 'About us' });
    expect(tips().slice(0, 4)).toEqual([
      'schedule-playbook:p',
      'connect-tools',
      'add-knowledge:company',
      'add-knowledge:pricing',
    ]);
    getDb()
      .update(playbooks)
      .set({ trigger: { type: 'schedule', enabled: true } })
      .run();
    addConnection('gmail');
    // One document settles two tips: its title covers the company and its text the prices.
    // Customers come next.
    addKnowledgeDoc({ workspaceId: 'w', title: 'About us', content: 'Our prices are fair.' });
    expect(tips().slice(0, 3)).toEqual(['set-budget', 'add-knowledge:customers', 'connect-folder']);
  });

  it('takes turns among the tips, afresh on each day', () => {
    const lines = getRankedActions('w', 'education').slice(0, 2);
    // The state is read anew on each call, because the impression recorded by the last one decides
    // which line follows. It returns the line's place in the list, or -1 if none was chosen.
    const show = (now: Date) => {
      const id = selectAdviceLine(lines, getAdviceState('w'), now)?.id ?? '';
      recordImpression('w', id, now);
      return lines.findIndex((line) => line.id === id);
    };
    // `dismissed` should be a list. The wrong type must neither break the choice nor cost the
    // signals stored beside it.
    upsertSetting('w', 'advice_state', '{"dismissed": 1, "impressions": [], "signals": {"kept": true}}');
    expect(Array.from({ length: 7 }, () => show(new Date(2026, 2, 4, 23, 59)))).toEqual([
      0, 1, 0, 1, 0, 1, 0,
    ]);
    expect(show(new Date(2026, 2, 5, 0, 1))).toBe(0);
    expect(getAdviceState('w').signals).toEqual({ kept: true });
  });

  it('a pinned line wins within its kind, until it is dismissed', () => {
    upsertSetting('w', 'advice_state', JSON.stringify({ pinnedLine: { id: 'pin', kind: 'education' } }));
    expect(getAdviceLine('w')?.id).toBe('pin');
    // The pinned line is of kind education, so a request for blockers passes it by.
    expect(getAdviceLine('w', new Date(), { kind: 'blocker' })?.id).toBe('first-run');
    dismissAdvice('w', 'pin');
    expect(getAdviceLine('w')?.id).toBe('first-run');
  });
});
