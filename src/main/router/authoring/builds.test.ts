/*
 * Checks the build procedures through a direct caller, on a test database and with a model that
 * stalls. One build is followed from its start, past the end of the call that began it, to its
 * cancellation, and then a session in another mode is refused.
 */
import { expect, test } from 'vitest';
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { router } from '../procedure.ts';
import { buildProcedures } from './builds.ts';

useTestDatabase();
// With a model that never gets on, the build cannot finish within the one-second cap, so the call
// has to return while it is still running.
useModelStandIns({ answer: () => [{ stall: true }] });

const authoring = router(buildProcedures).createCaller({});

test('a build outlasts its call, and only its own workspace can cancel it', async () => {
  useTool({ name: 'broken', sideEffects: 'internal_read', execute: async () => ({ error: 'No such page' }) });
  const { id: authoringSessionId, workspaceId } = sessionWith([step('a', { toolName: 'broken' })]);
  const session = { workspaceId, authoringSessionId };
  const { status, compileSessionId } = await authoring.runBuildStep({
    ...session,
    stepId: 'a',
    capSeconds: 1,
  });
  expect(status).toBe('running_in_background');
  const cancel = { compileSessionId, reason: 'stop' };
  await expect(authoring.cancelCompileSession({ ...cancel, workspaceId: 'other' })).rejects.toMatchObject({
    code: 'NOT_FOUND',
  });
  await authoring.cancelCompileSession({ ...cancel, workspaceId });
  expect(await authoring.getBuildStatus({ ...session, compileSessionId })).toMatchObject({
    status: 'cancelled',
    stepId: 'a',
  });

  // There is no `where`, so this switches each stored session to the legacy mode.
  getDb().update(authoringSessions).set({ authoringMode: 'legacy' }).run();
  await expect(authoring.runBuildPlaybook(session)).rejects.toMatchObject({ code: 'FORBIDDEN' });
});
