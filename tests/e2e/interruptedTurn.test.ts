/*
 * Kills a process while two chats are being answered, then starts the application on the same data
 * directory and reads both chats. The ordinary chat must hold a notice that its reply was
 * interrupted, while the planner's chat must get a real answer.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { appRouter } from '#main/router/index.ts';
import { startModelStandIns, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { testApp } from '#tests/support/testApp.ts';
import { untilKilled } from '#tests/support/untilKilled.ts';

test('turns that died with their process are answered at the next start', { timeout: 300_000 }, async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  let answer: Part[] = ['There are ', { stall: true }];
  const models = await startModelStandIns({ answer: () => answer });
  onTestFinished(() => models.stop());
  const env = { ...models.env, TAVRIN_OFFLINE: '1' };
  const script = new URL('interruptedTurn.ts', import.meta.url);
  const [talk, planning] = await untilKilled<[string, string]>(script, dataDir, env);

  answer = ['Every Monday.'];
  const app = await testApp({ dataDir, env });
  onTestFinished(() => app.stop());
  const { chat } = appRouter.createCaller({});
  const said = async (sessionId: string) =>
    (await chat.getMessages({ sessionId })).map(({ content }) => content);
  expect(await said(talk)).toEqual([
    'How many signs are ordered?',
    expect.stringMatching(/^This reply was interrupted by an app restart/),
  ]);
  // Polled, because the planner answers again only after the start. The notice in the other chat
  // must be there as soon as the application is up.
  await vi.waitFor(async () =>
    expect(await said(planning)).toEqual(['Count the signs every week', 'Every Monday.']),
  );
});
