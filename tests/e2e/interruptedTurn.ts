import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/**
 * Tavrin in a process of its own, which may be killed while an agent and the planner of a playbook answer. Says the
 * ids of their two chats once both have begun.
 */

loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { testApp } = await import('../support/testApp.ts');
const { agentRuntime } = await import('#main/runtime/index.ts');
const { authoringSessions, ensurePlannerAgent, getDb, timestamp } = await import('#main/db/index.ts');
const { appRouter } = await import('#main/router/index.ts');
const { chatChannel } = await import('#shared/schemas/agentEvent.ts');

await testApp({ dataDir: process.argv[2] });
const { chat } = appRouter.createCaller({});
const workspaceId = 'default';

/** Resolves once the answer has begun. */
async function ask(sessionId: string, content: string): Promise<void> {
  const { promise: begun, resolve } = Promise.withResolvers<void>();
  agentRuntime.on(chatChannel(sessionId), ({ type }) => type === 'token' && resolve());
  await chat.sendMessage({ sessionId, workspaceId, content });
  await begun;
}

const { id: talk } = await chat.createSession({ workspaceId });
const { id: planning } = await chat.createSession({ workspaceId, agentId: ensurePlannerAgent(workspaceId) });
const now = timestamp();
getDb()
  .insert(authoringSessions)
  .values({
    id: 'draft',
    workspaceId,
    createdBy: 'user',
    createdAt: now,
    lastActivityAt: now,
    intentJson: {},
    chatSessionId: planning,
    state: 'drafting',
  })
  .run();
await Promise.all([ask(talk, 'How many signs are ordered?'), ask(planning, 'Count the signs every week')]);
process.send?.([talk, planning]);
