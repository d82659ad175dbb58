/*
 * These tests run against a test database and cover three things: the offers added to compile
 * questions, a fresh compile through `compile_plan`, and the suggestions drawn from a workspace's
 * rows. Sessions, staged records and fetched pages are written first, some under a second
 * workspace, so that a query without its workspace filter would show up as an extra offer.
 */
import { expect, test } from 'vitest';
import { getDb, runWorkbenchEvidence, stagedRecords, timestamp } from '#main/db/index.ts';
import { folderSummaryProposal } from '#tests/support/standIns/offline/planner.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith, step } from '../authoring.fixture.ts';
import { callAsPlanner, usePlanner } from '../planner/planner.fixture.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { offerValues } from './compileQuestions.ts';
import { shortRelativeDate, suggestWorkspaceValues } from './valueSuggestions.ts';

useTestDatabase();
usePlanner();

test("a question for a recipient offers this workspace's latest, each once", () => {
  const to = (address: string) =>
    step(address, { toolName: 'mcp_gmail_gmail_send', actionType: 'send', staticInputs: { to: address } });
  // Three sends leave one offer. The first two addresses differ only in case and fold into one,
  // while the third value holds two addresses and is not accepted as a single one.
  sessionWith([to('ann@example.com'), to('ANN@example.com'), to('a@example.com, b@example.com')]);
  sessionWith([to('other@example.com')], { workspaceId: 'other' });
  const ask = (field?: string) => ({
    id: 'q',
    prompt: 'Who gets it?',
    target: { toolName: 'gmail_send', field },
  });
  const [recipient, unknown] = offerValues('default', [ask('to'), ask('body')]);
  expect(recipient?.suggestedValues).toMatchObject([
    { value: expect.stringMatching(/^ann@/i), description: 'from prior draft · today' },
  ]);
  // With neither a learned default nor a suggestion for `body`, the question comes back without a
  // `suggestedValues` key.
  expect(unknown).toEqual(ask('body'));
});

test('compile_plan compiles a semantic plan anew, and keeps the tests of its steps', async () => {
  const session = sessionWith();
  expect(await callAsPlanner(session.id, 'compile_plan')).toMatchObject({ ok: true, status: 'no_steps' });
  await callAsPlanner(session.id, 'propose_semantic_plan', folderSummaryProposal('.'));
  session.set('list_files', { state: 'validated' });
  // The stored status is overwritten, so the `compiled` expected below can only come from a new
  // compile and not from the saved result.
  const semanticCompileResultJson = { ...session.read().semanticCompileResult, status: 'blocked' };
  updateSessionRow(getDb(), session.id, { semanticCompileResultJson });
  expect(await callAsPlanner(session.id, 'compile_plan')).toMatchObject({ ok: true, status: 'compiled' });
  expect(session.states()).toEqual({ list_files: 'validated', summarize: 'proposed', mail: 'proposed' });
});

test('suggests dates, and the latest collections and pages of the workspace', () => {
  const ago = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const rows = [
    ['default', 'bids', 9],
    ['default', 'leads', 3],
    ['default', 'bids', 0],
    ['other', 'secret', 0],
  ] as const;
  // The row index serves as id, key hash and content hash, which keeps the two `bids` entries
  // apart as separate rows.
  for (const [id, [workspaceId, name, days]] of rows.entries()) {
    const row = { id: `${id}`, workspaceId, scopeId: 'r', scopeKind: 'run' as const };
    const record = { collection: name, keyHash: row.id, keyOriginal: '', fields: {}, createdAt: timestamp() };
    getDb()
      .insert(stagedRecords)
      .values({ ...row, ...record, updatedAt: ago(days) })
      .run();
    // The padded address and blank title check that the URL is trimmed and then stands in as the
    // label.
    const page = {
      sourceTool: '',
      url: ` https://${name}.test `,
      title: ' ',
      content: '',
      contentHash: row.id,
      bytes: 0,
    };
    getDb()
      .insert(runWorkbenchEvidence)
      .values({ ...row, ...page, fetchedAt: ago(days) })
      .run();
  }
  const picks = (fieldName: string) =>
    suggestWorkspaceValues({ workspaceId: 'default', fieldName, nowIso: '2026-03-01T23:00:00' }).map(
      ({ label, description }) => `${label}: ${description}`,
    );
  expect(picks('collection')).toEqual(['bids: last used today', 'leads: last used 3 days ago']);
  expect(picks('pageUrl')).toEqual([
    'https://bids.test: fetched today',
    'https://leads.test: fetched 3 days ago',
  ]);
  // A time without an offset is read as local, so the day before 1 March is 28 February in
  // whatever zone the test runs.
  expect(picks('startDate')).toContain('Yesterday: 2026-02-28');
  // `update` ends in "date" but not as a word of its own, so it gets no dates.
  expect(picks('update')).toEqual([]);
  // 29.6 days rounds to 30 and so counts as a month; 360 days makes 12 months and so a year.
  expect([1.5, 29.6, 360].map((days) => shortRelativeDate(ago(days)))).toEqual([
    'yesterday',
    '1 mo ago',
    '1 yr ago',
  ]);
});
