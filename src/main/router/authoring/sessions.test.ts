/*
 * Runs the session procedures through a direct caller against a test database, and looks at both
 * the answers and the stored chat rows. The first test follows one session from its start through
 * reading and listing to refusal for another workspace. The table after it pins how a chat title
 * is cut from a long goal.
 */
import { expect, test } from 'vitest';
import { chatMessages, chatSessions, getDb } from '#main/db/index.ts';
import { getChatMessages } from '#main/runtime/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { router } from '../procedure.ts';
import { sessionProcedures } from './sessions.ts';

useTestDatabase();

const authoring = router(sessionProcedures).createCaller({});
const workspaceId = 'default';

test("a session starts with its planner's chat, and is its workspace's alone", async () => {
  // The blank title falls back to the goal's first sentence without its full stop. The two
  // approval policies differ on purpose: the one in the prefilled trigger wins, so the session
  // below reads 'unattended'.
  const { authoringSessionId, chatSessionId, plannerAgentId } = await authoring.start({
    workspaceId,
    createdBy: 'user',
    goal: ` List my files. ${'x'.repeat(2500)}`,
    playbookDisplayTitle: ' ',
    constraints: ['No drafts'],
    intendedApprovalPolicy: 'interactive',
    prefillTrigger: { cron: '0 8 * * 1', destination: 'email', approvalPolicy: 'unattended' },
  });
  const session = await authoring.get({ workspaceId, authoringSessionId });
  expect(session).toMatchObject({
    pacedAuthoring: true,
    intendedApprovalPolicy: 'unattended',
    requirements: { constraints: ['No drafts'] },
    intent: { playbookDisplayTitle: 'List my files' },
  });
  // The goal has 16 + 2500 = 2516 characters; trimming its leading space leaves 2515. The
  // objective is cut to 2000, while the raw text keeps its full length.
  expect([session.intent.raw.length, session.intent.objective.length]).toEqual([2515, 2000]);
  expect(getDb().select().from(chatSessions).all()).toMatchObject([
    { title: '[Authoring] List my files', agentId: plannerAgentId },
  ]);
  expect(getDb().select().from(chatMessages).get()?.content).toMatch(
    /^\[cadence prefill].*schedule='0 8 \* \* 1'/,
  );
  // That is the planner's to read, not the owner's.
  expect(getChatMessages(chatSessionId)).toEqual([]);
  expect(await authoring.list({ workspaceId, states: ['drafting'] })).toHaveLength(1);
  expect(await authoring.list({ workspaceId, state: 'ready' })).toEqual([]);

  const stranger = { workspaceId: 'other', authoringSessionId };
  const refusal = { code: 'NOT_FOUND', message: 'authoring session not found in workspace' };
  await expect(authoring.get(stranger)).rejects.toMatchObject(refusal);
  await expect(authoring.onUpdate(stranger)).rejects.toMatchObject(refusal);
});

// Titles hold at most 60 characters. The first goal is cut after "matching", at 59, because
// "purchase" would not fit; the second has no space to break at, so it is cut at exactly 60.
test.each([
  [
    `Compare every invoice of the last quarter with its matching purchase order`,
    'Compare every invoice of the last quarter with its matching',
  ],
  ['x'.repeat(70), 'x'.repeat(60)],
])("the planner's chat about %j is called %j", async (goal, title) => {
  await authoring.start({ workspaceId, createdBy: 'user', goal });
  expect(getDb().select().from(chatSessions).get()?.title).toBe(`[Authoring] ${title}`);
});
