/*
 * Leaves two mails waiting for approval, restarts the app twice, and checks that each mail goes
 * out exactly once. The mail service and the models are local servers that outlive the restarts,
 * so what they recorded can be compared across them. The data directory is shared by all starts
 * and carries the waiting mails over. Approval is tried first while signed out, then again after
 * signing in.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { appRouter } from '#main/router/index.ts';
import { connectGmail, GMAIL_CONNECTION } from '#tests/support/standIns/gmail/connectGmail.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { connectOffline } from '#tests/support/standIns/offline/connectOffline.ts';
import { testApp } from '#tests/support/testApp.ts';

test('mails that wait for a yes when Tavrin closes wait again at each start, signed in or not, and leave once', async () => {
  const letter = { subject: 'Flour', body: 'Twenty bags by Friday, please.' };
  const gmail = await new GmailStandIn().start();
  onTestFinished(() => gmail.stop());
  const sending = (to: string) => ({ name: 'mcp_gmail_gmail_send', input: { ...letter, to } });
  let answer: Part[] = [{ calls: [sending('tom@mill.example'), sending('ann@mill.example')] }];
  // Requests that offer tools belong to the conversation and get the current answer, which the
  // test swaps later. Others get an empty JSON list.
  const models = await startModelStandIns({ answer: ({ tools }) => (tools.length > 0 ? answer : ['[]']) });
  onTestFinished(() => models.stop());
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const start = () => testApp({ dataDir, env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' } });
  const { chat, home } = appRouter.createCaller({});
  const workspaceId = 'default';
  /** Home asks about one mail, to this person. */
  const waitingMail = (to: string, why = '') =>
    vi.waitFor(async () => {
      const { cards } = await home.decisionStack({ workspaceId });
      const waiting = cards.filter(({ panel }) => panel);
      const what = expect.stringMatching(new RegExp(`${to}[^]*${letter.body}[^]*${why}`));
      // The list must hold exactly one card although two mails wait, so the second is asked about
      // after the first is settled.
      expect(waiting).toMatchObject([{ title: 'Send this email?', what }]);
      return waiting[0]?.panel?.inputId ?? '';
    });
  // Relies on sessionId, which is declared further down, so it can't be called before the session
  // exists.
  const approve = async (to: string, why?: string) => {
    const inputId = await waitingMail(to, why);
    await chat.answerPanel({ sessionId, inputId, answer: '{"action":"approve"}' });
  };
  const signIn = (status: 'connected' | 'needs_reauth') =>
    void getDb().update(connections).set({ status }).where(eq(connections.id, GMAIL_CONNECTION)).run();

  let app = await start();
  await connectOffline(dataDir);
  const { id: sessionId } = await chat.createSession({ workspaceId });
  await chat.sendMessage({ sessionId, workspaceId, content: 'Ask Tom and Ann for twenty bags of flour' });
  await waitingMail('tom');
  // Set before the restarts, so a later request would end the conversation instead of asking for
  // the same two mails again.
  answer = ['Both have their mail.'];
  const asked = models.requests.length;
  for (const _start of [1, 2]) {
    // Written before the stop, so the next start finds the account signed out.
    signIn('needs_reauth');
    await app.tavrin.stop();
    app = await start();
    await waitingMail('tom');
  }
  onTestFinished(() => app.stop());
  await approve('tom');
  // An approval given while signed out is not lost and sends nothing: the same mail waits again,
  // now with the reason.
  await waitingMail('tom', 'not available');
  // No model was asked either, so the waiting mails came from stored data and not from a repeated
  // request.
  expect([gmail.mailbox.sent, models.requests.length]).toEqual([[], asked]);

  signIn('connected');
  await connectGmail();
  // The second yes to the same mail, this time with the account connected.
  await approve('tom', 'not available');
  await approve('ann');
  await vi.waitFor(async () =>
    expect((await chat.getMessages({ sessionId })).map(({ content }) => content)).toEqual([
      'Ask Tom and Ann for twenty bags of flour',
      expect.stringContaining('because Tavrin was closed'),
      'Both have their mail.',
    ]),
  );
  // Three approvals were given, yet two mails left: one to each person.
  expect(gmail.mailbox.sent).toHaveLength(2);
});
