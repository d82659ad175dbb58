/*
 * Checks that a crash between three approvals neither loses a mail nor sends one twice. A process
 * of its own sends the first mail and is killed while the second waits for a yes; then the app
 * starts here on the same data folder, and the other two are approved. The mailbox counts what has
 * left, and the next request to the model shows what the agent is told about it.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { appRouter } from '#main/router/index.ts';
import { connectGmail } from '#tests/support/standIns/gmail/connectGmail.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { testApp } from '#tests/support/testApp.ts';
import { untilKilled } from '#tests/support/untilKilled.ts';

test('after a crash the agent knows which mails have left, and the owner is asked about the others', async () => {
  const gmail = await new GmailStandIn().start();
  onTestFinished(() => gmail.stop());
  const people = ['tom@mill.example', 'ann@mill.example', 'bob@mill.example'];
  // All three calls stand in one answer, so the crash falls between calls of the same turn.
  const calls = people.map((to) => ({
    name: 'mcp_gmail_gmail_send',
    input: { to, subject: 'Flour', body: 'Twenty bags, please.' },
  }));
  let answer: Part[] = [{ calls }];
  // A request without tools does not come from the agent's turn and gets an empty list. The
  // variable is read at each request, so assigning it later changes what the model says.
  const models = await startModelStandIns({ answer: ({ tools }) => (tools.length > 0 ? answer : ['[]']) });
  onTestFinished(() => models.stop());
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const env = { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' };
  const sessionId = await untilKilled<string>(new URL('crashedApproval.ts', import.meta.url), dataDir, env);
  expect(gmail.mailbox.sent).toHaveLength(1);

  answer = ['All three have their mail.'];
  // Marks where the requests made after the restart begin.
  const asked = models.requests.length;
  const app = await testApp({ dataDir, env });
  onTestFinished(() => app.stop());
  await connectGmail();
  const { chat, home } = appRouter.createCaller({});
  // What he wrote while the mail waited is shown to him before it leaves.
  for (const told of [/ann@[^]*Thank them/, /bob@/]) {
    // Exactly one card with a panel may wait at a time: Ann's, which also has to show the later
    // message, and Bob's only after hers was answered.
    const inputId = await vi.waitFor(async () => {
      const { cards } = await home.decisionStack({ workspaceId: 'default' });
      const waiting = cards.filter(({ panel }) => panel);
      expect(waiting).toMatchObject([{ what: expect.stringMatching(told) }]);
      return waiting[0]?.panel?.inputId ?? '';
    });
    await chat.answerPanel({ sessionId, inputId, answer: '{"action":"approve"}' });
  }
  // Until the agent asks there is no such request; reading its body then throws, and the wait
  // tries again.
  const question = await vi.waitFor(() => {
    const first = models.requests.slice(asked).find(({ tools }) => tools.length > 0);
    return JSON.stringify(first!.body.messages);
  });
  // Two parts mean that the text occurs once: each result, and the message written meanwhile, is
  // told and not repeated.
  for (const read of [...people.map((person) => `Sent to ${person}`), 'Thank them, too'])
    expect(question.split(read)).toHaveLength(2);
  // One before the crash and two after it. A fourth would mean that Tom was written to again.
  expect(gmail.mailbox.sent).toHaveLength(3);
});
