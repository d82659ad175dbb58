/*
 * Runs deleteProject against a test database and real folders, with three workspaces: 'gone' is
 * the one mostly deleted, 'kept' shows that others are left alone, and 'default' is the one whose
 * folder may not go. The audit trail and the scheduler are replaced for every test, the engine and
 * the agent runtime only where a test watches them. Two tests make a step fail on purpose, one
 * before the deletion is committed and one after it, because the outcome differs: nothing changes,
 * or the rest is finished later.
 */
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getWorkspaceDir } from '#main/config/index.ts';
import { type AgentRuntime } from '#main/contracts/agents.ts';
import {
  type AuditTrail,
  chatSessions,
  getDb,
  getSqlite,
  playbooks,
  projects,
  setAppSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { importFileAsArtifact } from '#main/files/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useDataFolder } from '../../dataFolder.fixture.ts';
import { archiveProject, getActiveProject, getProject } from '../projects.ts';
import { deleteProject } from './deleteProject.ts';
import { fillEveryTable, rowsByTable } from './everyTable.fixture.ts';
import { finishInterruptedDeletions } from './finishDeletion.ts';

useDataFolder();
useTestDatabase();

/**
 * What a deleted workspace leaves on purpose. A new table stands here or among the deleted rows; rooms and
 * whatever they own go through their own contract.
 */
const TABLES_THAT_STAY = [
  'artifact_app_bindings',
  'company_state_events',
  'compile_action_log',
  'connection_logs',
  'connections',
  'credential_host_bindings',
  'custom_tools',
  'feed_items',
  'guidelines',
  'inbox_feedback',
  'inbox_mailboxes',
  'inbox_messages',
  'knowledge_claims',
  'knowledge_edges',
  'knowledge_entities',
  'knowledge_evidence',
  'knowledge_projections',
  'knowledge_sources',
  'knowledge_vaults',
  'mcp_tool_index',
  'mcp_tool_inferred_schema',
  'mcp_tool_observed_shape',
  'skills',
  'todos',
  'user_profile',
];

const now = '2026-01-01T00:00:00.000Z';
const run = { workspaceId: 'gone', agentId: 'a', startTime: now };

/**
 * Both mocks are shared by all tests of the module, so what one test sets on them lasts until
 * beforeEach resets them.
 */
const auditStrict = vi.fn<AuditTrail['auditStrict']>();
const reload = vi.fn<() => void>();

beforeEach(() => {
  // mockReset also drops the implementation; otherwise the 'disk is full' error that one test sets
  // would reach the tests after it.
  auditStrict.mockReset().mockReturnValue(null);
  reload.mockReset();
  getDb()
    .insert(projects)
    .values(['default', 'gone', 'kept'].map((id) => ({ id, name: id, createdAt: now, updatedAt: now })))
    .run();
  // What replaceAuditTrail and provide return is run when the test ends, so the replacements do
  // not outlast it.
  onTestFinished(replaceAuditTrail({ auditStrict, auditLenient: () => null }));
  onTestFinished(provide(scheduler, { reload }));
});

it('takes what belongs to the workspace and touches nothing of another', async () => {
  fillEveryTable(['gone', 'kept']);
  const before = rowsByTable('kept');
  await deleteProject('gone');
  expect(rowsByTable('kept')).toEqual(before);
  // Compares the whole sorted list, so a table fails the test both when it stays unlisted and when
  // it is listed but emptied. TABLES_THAT_STAY therefore has to be in alphabetical order.
  expect(Object.keys(rowsByTable('gone')).toSorted()).toEqual(TABLES_THAT_STAY);
  // SQLite answers one row for each broken reference; an empty list means that no remaining row
  // points to a deleted one.
  expect(getSqlite().pragma('foreign_key_check')).toEqual([]);
  expect(reload).toHaveBeenCalledOnce();
});

it('takes the stored files of its documents along', async () => {
  // The source lies in the folder of 'kept', so removing the folder of 'gone' cannot take it away.
  const sourcePath = path.join(getWorkspaceDir('kept'), 'prices.html');
  writeFileSync(sourcePath, 'Prices');
  const documents = await Promise.all(
    ['gone', 'kept'].map((workspaceId) =>
      importFileAsArtifact({ workspaceId, name: 'Prices', sourcePath, fileFormat: 'html' }),
    ),
  );
  await deleteProject('gone');
  // Promise.all keeps the order of its input, so the first answer belongs to 'gone' and the second
  // to 'kept'.
  expect(documents.map(({ filePath }) => existsSync(filePath!))).toEqual([false, true]);
});

it('records what went, goes on in the workspace used last and removes the folder', async () => {
  const folder = getWorkspaceDir('gone');
  writeFileSync(path.join(folder, 'files', 'offer.txt'), 'x');
  setAppSetting('activeProjectId', 'gone');
  // Makes 'kept' newer than 'default', which still has the first of January; that is why the
  // switch must lead to 'kept'.
  getDb().update(projects).set({ updatedAt: '2026-02-02' }).where(eq(projects.id, 'kept')).run();
  // 'stuck' takes the default status of the column, which counts as active. 'over' is completed
  // and must not be cancelled.
  getDb()
    .insert(workflowRuns)
    .values([
      { ...run, id: 'active', status: 'awaiting_input' },
      { ...run, id: 'stuck' },
      { ...run, id: 'over', status: 'completed' },
    ])
    .run();
  getDb()
    .insert(playbooks)
    .values({ id: 'p', workspaceId: 'gone', name: 'P', createdAt: now, lastModified: now })
    .run();
  // One run refuses to stop; the deletion must go through all the same.
  const cancelRun = vi.fn<(id: string) => void>((id) => {
    if (id === 'stuck') throw new Error('It does not stop');
  });
  onTestFinished(provide(executionEngine, { cancelRun } as Partial<ExecutionEngine> as ExecutionEngine));

  expect(await deleteProject('gone')).toEqual({ switchedTo: 'kept' });
  expect(getActiveProject()?.id).toBe('kept');
  expect(existsSync(folder)).toBe(false);
  expect(cancelRun.mock.calls.flat()).toEqual(['active', 'stuck']);
  // All three runs count, whatever their status. The only versioned thing is the playbook, so
  // entityVersions is 1 + 0 + 0 + 0 + 0 = 1.
  const cascadeCounts = expect.objectContaining({ runs: 3, playbooks: 1, entityVersions: 1, agents: 0 });
  // Comparing the whole list of calls also proves that there was exactly one entry. Its two
  // cancelled runs include 'stuck', whose cancelling threw.
  expect(auditStrict.mock.calls).toEqual([
    [
      'gone',
      expect.objectContaining({
        action: 'project.delete',
        objectId: 'gone',
        objectSnapshot: expect.objectContaining({ name: 'gone', cascadeCounts }),
        details: { cascadeCounts, cancelledActiveRuns: 2 },
      }),
    ],
  ]);
  // 'default' and 'kept' are left, so the check for the last project passes and the one for the
  // protected folder answers.
  expect(await deleteProject('default').catch((error: Error) => error.message)).toMatch(
    /^This project cannot/,
  );
});

it('ends the conversations of the workspace before it removes them', async () => {
  const chat = { createdAt: now, updatedAt: now };
  getDb()
    .insert(chatSessions)
    .values([
      { ...chat, id: 'live', workspaceId: 'gone' },
      { ...chat, id: 'silent', workspaceId: 'gone' },
      { ...chat, id: 'other', workspaceId: 'kept' },
    ])
    .run();
  const ended: string[] = [];
  const runtime: Partial<AgentRuntime> = {
    // 'other' counts as active too, so only its workspace keeps it from being ended; 'silent' is
    // passed over because it is not active.
    isChatSessionActive: (id) => id !== 'silent',
    async abortChat(id) {
      ended.push(id);
      // All three rows must still be there. If this fails, deleteProject catches the error and
      // skips the removal of the rows, so the test fails at its last expectation instead.
      expect(getDb().select().from(chatSessions).all()).toHaveLength(3);
      return true;
    },
  };
  onTestFinished(standIn(agentRuntime, runtime as AgentRuntime));
  await deleteProject('gone');
  expect(ended).toEqual(['live']);
  expect(getDb().select({ id: chatSessions.id }).from(chatSessions).all()).toEqual([{ id: 'other' }]);
});

it.each([
  ['a missing one', 'none', 'NOT_FOUND', 'Project not found'],
  [
    'the one whose folder holds the database',
    'default',
    'PRECONDITION_FAILED',
    'This project cannot be deleted — its folder stores the application database. Rename it instead, or move your work into another project.',
  ],
  [
    'an archived one beside the last',
    'kept',
    'PRECONDITION_FAILED',
    'Cannot delete the last remaining project',
  ],
])('refuses to delete %s', async (_case, id, code, message) => {
  // Leaves 'default' as the only project listed. 'kept' is still found by its id, but the count of
  // one refuses it.
  if (id === 'kept') for (const archived of ['kept', 'gone']) archiveProject(archived);
  await expect(deleteProject(id)).rejects.toMatchObject({ code, message });
  // Reads the table itself, so the archived projects count as well.
  expect(getDb().select().from(projects).all()).toHaveLength(3);
});

it('changes nothing when the deletion cannot be recorded', async () => {
  fillEveryTable(['gone']);
  setAppSetting('activeProjectId', 'gone');
  const before = rowsByTable('gone');
  // The audit entry is the first step of the transaction, so its failure has to stop everything
  // that follows.
  auditStrict.mockImplementation(() => {
    throw new Error('The disk is full');
  });
  const folder = getWorkspaceDir('gone');
  await expect(deleteProject('gone')).rejects.toThrow('The disk is full');
  expect(rowsByTable('gone')).toEqual(before);
  expect([getActiveProject()?.id, existsSync(folder)]).toEqual(['gone', true]);
});

it('goes on at the next start when it was cut short', async () => {
  fillEveryTable(['gone', 'kept']);
  const folder = getWorkspaceDir('gone');
  // Lets the transaction commit but aborts the later removal of rows as soon as it reaches an
  // agent, much like a process that ends halfway.
  getSqlite().exec(`CREATE TRIGGER cut BEFORE DELETE ON agents BEGIN SELECT RAISE(ABORT, 'cut'); END`);
  // Resolves despite the trigger, since errors after the commit are logged and not thrown.
  await deleteProject('gone');
  // The state in between: the project is gone already, while its folder and its agents are still
  // there.
  expect([getProject('gone'), existsSync(folder)]).toEqual([null, true]);
  expect(rowsByTable('gone')).toHaveProperty('agents');

  getSqlite().exec('DROP TRIGGER cut');
  await finishInterruptedDeletions();
  expect(Object.keys(rowsByTable('gone')).toSorted()).toEqual(TABLES_THAT_STAY);
  expect(existsSync(folder)).toBe(false);
  // The resumed deletion must keep to its workspace as well.
  expect(rowsByTable('kept')).toHaveProperty('agents');
});
