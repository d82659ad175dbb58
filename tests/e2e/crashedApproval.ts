import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/**
 * Tavrin in a process of its own, which may be killed while the second of three mails waits for a yes and the owner has
 * written more. Says the id of their chat.
 */

loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { connectOffline } = await import('../support/standIns/offline/connectOffline.ts');
const { testApp } = await import('../support/testApp.ts');
const { agentRuntime } = await import('#main/runtime/index.ts');
const { appRouter } = await import('#main/router/index.ts');
const { chatChannel } = await import('#shared/schemas/agentEvent.ts');

const { dataDir } = await testApp({ dataDir: process.argv[2] });
await connectOffline(dataDir);
const { chat } = appRouter.createCaller({});
const workspaceId = 'default';
const { id: sessionId } = await chat.createSession({ workspaceId });
const { promise: first, resolve: askFirst } = Promise.withResolvers<string>();
const { promise: second, resolve: askSecond } = Promise.withResolvers<void>();
agentRuntime.on(chatChannel(sessionId), (event) => {
  if (event.type !== 'ui_panel') return;
  if (JSON.stringify(event.props).includes('tom@')) askFirst(event.inputId);
  else askSecond();
});
await chat.sendMessage({ sessionId, workspaceId, content: 'Ask Tom, Ann and Bob for flour' });
await chat.answerPanel({ sessionId, inputId: await first, answer: '{"action":"approve"}' });
await second;
await chat.sendMessage({ sessionId, workspaceId, content: 'Thank them, too' });
process.send?.(sessionId);
