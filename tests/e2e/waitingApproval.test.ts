import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { appRouter } from '#main/router/index.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { connectOffline } from '#tests/support/standIns/offline/connectOffline.ts';
import { testApp } from '#tests/support/testApp.ts';

test('a mail that waits for a yes when Tavrin closes waits again at each start, and leaves once', async () => {
  const letter = { to: 'tom@mill.example', subject: 'Flour', body: 'Twenty bags by Friday, please.' };
  const gmail = await new GmailStandIn().start();
  onTestFinished(() => gmail.stop());
  let answer: Part[] = [{ calls: [{ name: 'mcp_gmail_gmail_send', input: letter }] }];
  const models = await startModelStandIns({ answer: ({ tools }) => (tools.length > 0 ? answer : ['[]']) });
  onTestFinished(() => models.stop());
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const start = () => testApp({ dataDir, env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' } });
  const { chat, home } = appRouter.createCaller({});
  const workspaceId = 'default';
  const waitingMail = () =>
    vi.waitFor(async () => {
      const { cards } = await home.decisionStack({ workspaceId });
      const waiting = cards.filter(({ panel }) => panel);
      expect(waiting).toMatchObject([
        { title: 'Send this email?', what: expect.stringContaining(letter.body) },
      ]);
      return waiting[0]?.panel?.inputId ?? '';
    });

  let app = await start();
  await connectOffline(dataDir);
  const { id: sessionId } = await chat.createSession({ workspaceId });
  await chat.sendMessage({ sessionId, workspaceId, content: 'Ask Tom for twenty bags of flour' });
  await waitingMail();
  answer = ['Tom has his mail.'];
  const asked = models.requests.length;
  for (const _start of [1, 2]) {
    await app.tavrin.stop();
    app = await start();
    await waitingMail();
  }
  onTestFinished(() => app.stop());
  expect([gmail.mailbox.sent, models.requests.length]).toEqual([[], asked]);

  await chat.answerPanel({ sessionId, inputId: await waitingMail(), answer: '{"action":"approve"}' });
  await vi.waitFor(async () =>
    expect((await chat.getMessages({ sessionId })).map(({ content }) => content)).toEqual([
      'Ask Tom for twenty bags of flour',
      expect.stringContaining('because Tavrin was closed'),
      'Tom has his mail.',
    ]),
  );
  expect(gmail.mailbox.sent).toHaveLength(1);
});
