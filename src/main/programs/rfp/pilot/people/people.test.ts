import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import { OUTBOX_RESEND_AFTER_MS } from '#main/email/outbox/outbox.ts';
import { OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { configurePilot, setPilotEnabled } from '../configure.ts';
import {
  addActiveColleague,
  addConversation,
  addPilot,
  addRunningPilot,
  addTask,
  answerPilot,
  COLLEAGUE,
  PILOT_SETTINGS,
  queueMail,
  RECIPIENT,
  WORKSPACE,
} from '../pilot.fixture.ts';
import { activeRecipients, findTask, requirePilot, type Pilot } from '../pilotRows.ts';
import { pilotStatus } from '../pilotStatus.ts';
import { mailByKey } from '../sending/mailRows.ts';
import { flushPilotOutbox } from '../sending/pilotOutbox.ts';
import {
  addColleague,
  checkColleagueReplies,
  removeColleague,
  resendColleagueVerification,
} from './colleagues.ts';
import { followPilotVerifications, requestPilotVerification, verifyPilot } from './verification.ts';

useTestDatabase();
const gmail = useGmail();
// Date alone is faked, so real timers still fire and awaited work can finish. The faked clock also
// keeps moving, which gives later mails later times.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true }));
afterEach(() => void vi.useRealTimers());

/**
 * Moves the clock without sleeping.
 */
const wait = (ms: number) => vi.setSystemTime(Date.now() + ms);
/**
 * The 24 hex digits are the 12 random bytes of a token. Without a match it gives 'none', so a test
 * fails at its own expectation and not here.
 */
const lastCode = () => /it's ([\da-f]{24})/.exec(gmail.mailbox.sent.at(-1)?.text ?? '')?.[1] ?? 'none';
let pilot: Pilot;

describe('the main recipient', () => {
  beforeEach(async () => {
    pilot = await addPilot();
  });
  // Runs one whole pass before it reads the row, so a test sees what the replies in the mailbox
  // lead to.
  const isVerified = async () => {
    await followPilotVerifications(pilot.id);
    return requirePilot(pilot.id).verified;
  };

  it('confirms by the newest code, within a day, and the code is stored nowhere', async () => {
    expect(() => setPilotEnabled(WORKSPACE, true)).toThrow('Verify the recipient first');
    await requestPilotVerification(WORKSPACE);
    const old = lastCode();
    await expect(requestPilotVerification(WORKSPACE)).rejects.toThrow('Wait one minute');
    // Past the 24 hours of the code but inside the 72 hours for a reply, so the next refusal is
    // due to the code's own limit.
    wait(25 * 3_600_000);
    expect(() => verifyPilot(WORKSPACE, old)).toThrow('Invalid or expired');
    await requestPilotVerification(WORKSPACE);
    // Refused for another reason this time: the new request has replaced the stored hash.
    expect(() => verifyPilot(WORKSPACE, old)).toThrow('Invalid or expired');
    // Answers the first mail, while for the main recipient the thread of the newest request is the
    // one that counts.
    answerPilot(gmail, 'Yes', { inReplyTo: gmail.mailbox.sent[0]! });
    expect(await isVerified()).toBe(false);
    expect(JSON.stringify(getSqlite().prepare('SELECT * FROM rfp_email_outbox').all())).not.toContain(
      lastCode(),
    );

    // The surrounding space and line break stand for a careless paste, which verifyPilot trims.
    verifyPilot(WORKSPACE, ` ${lastCode()}\n`);
    // Requesting a verification switches the pilot off, and confirming does not switch it on
    // again.
    expect(pilotStatus(WORKSPACE).pilot).toMatchObject({
      verified: true,
      enabled: false,
      verification: null,
    });
  });

  it('confirms by a yes of their own, and by nothing like it', async () => {
    await requestPilotVerification(WORKSPACE);
    // Each of these replies fails a different check: authentication, sender, automatic mail, the
    // pilot's own mark, a time before the request, and finally the wording. In 'Who?' the yes
    // stands in the quoted part and not in the person's own words.
    answerPilot(gmail, 'Yes', { dmarc: 'fail' });
    answerPilot(gmail, 'Yes', { from: COLLEAGUE });
    answerPilot(gmail, 'Yes', { headers: { 'Auto-Submitted': 'auto-replied' } });
    answerPilot(gmail, 'Yes', { headers: { 'X-Tavrin-Sent': '1' } });
    answerPilot(gmail, 'Yes', { at: Date.now() - 60_000 });
    for (const text of ['I never said yes', 'Yesterday was better', 'Who?\n> Yes']) answerPilot(gmail, text);
    expect(await isVerified()).toBe(false);
    // A greeting may come before the yes, and the rejected replies in the mailbox do not spoil the
    // good one.
    answerPilot(gmail, 'Hi Tamsin,\n\nYes, that is me.');
    expect(await isVerified()).toBe(true);
  });

  it.each(['drop', 'drop-after'] as const)(
    'is asked once after a send that met "%s", which the owner is told',
    async (fault) => {
      gmail.fail('send', fault);
      await expect(requestPilotVerification(WORKSPACE)).rejects.toThrow('Gmail has not confirmed');
      // Goes past the resend delay, so that the pass in the next line can settle the unconfirmed
      // mail.
      wait(OUTBOX_RESEND_AFTER_MS);
      expect(await isVerified()).toBe(false);
      // Whichever fault it was, the mailbox ends up with exactly one mail: not lost, and not sent
      // twice.
      expect(gmail.mailbox.sent.map(({ to }) => to)).toEqual([RECIPIENT]);
      answerPilot(gmail, 'Yes');
      expect(await isVerified()).toBe(true);
    },
  );

  it('is asked although a flush is under way', async () => {
    await requestPilotVerification(WORKSPACE);
    // Exactly one minute is enough, because wasJustAsked compares with less than.
    wait(60_000);
    await Promise.all([flushPilotOutbox(pilot.id), requestPilotVerification(WORKSPACE)]);
    expect(gmail.mailbox.sent).toHaveLength(2);
  });
});

describe('a pilot that runs', () => {
  beforeEach(async () => {
    pilot = await addRunningPilot();
  });

  it.each([
    [{ recipient: OWNER.toUpperCase() }, 'they need another address to go to'],
    [{ agentId: 'nobody' }, 'Select an agent in this project'],
    [{ connectionId: 'none' }, 'Connect Google Workspace first'],
    [{ sender: 'bids@example.com' }, `Send from ${OWNER}, or add bids@example.com`],
    [{ recipient: 'eve@firm.example' }, 'already has private conversations'],
  ])('refuses the settings %o', async (change, message) => {
    // The existing conversation is what the last case needs, where moving to another address of
    // the same domain would expose it.
    addConversation(pilot);
    await expect(configurePilot({ ...PILOT_SETTINGS, ...change })).rejects.toThrow(message);
    // The whole row is compared, so a refusal must leave nothing half saved and the pilot still
    // running.
    expect(requirePilot(pilot.id)).toEqual(pilot);
  });

  it('gives another recipient neither the waiting mail nor the colleagues of the former', async () => {
    await addActiveColleague(gmail, pilot);
    queueMail(pilot, 'digest');
    // The new address is on another domain, so the colleague no longer fits and goes along with
    // the queued digest.
    await configurePilot({ ...PILOT_SETTINGS, recipient: 'eve@other.example' });
    const saved = requirePilot(pilot.id);
    expect(saved).toMatchObject({ enabled: false, verified: false });
    expect(activeRecipients(saved)).toEqual([{ address: 'eve@other.example' }]);
    expect(mailByKey(pilot.id, 'digest')?.error).toBe('Cancelled because the pilot settings changed.');
  });

  it.each([
    [`Carl <${COLLEAGUE}>`, 'Enter one email address'],
    [RECIPIENT, 'already has this pilot'],
    ['carl@evil.firm.example', 'Colleagues need an @firm.example address'],
  ])('does not invite %s', async (address, message) => {
    await expect(addColleague(WORKSPACE, { address })).rejects.toThrow(message);
    // The refusal comes before any mail is queued or sent.
    expect(gmail.mailbox.sent).toEqual([]);
  });

  it("gives up a removed colleague's drafts, and tells whoever was waiting for one", async () => {
    const { id } = await addActiveColleague(gmail, pilot);
    const conversationId = addConversation(pilot).id;
    queueMail(pilot, 'digest', { conversationId });
    await flushPilotOutbox(pilot.id);
    // The main recipient waits for a draft that belongs to the colleague's conversation.
    const followers = [{ conversationId, inputId: 'her-mail' }];
    const his = addConversation(pilot, { recipient: COLLEAGUE });
    const drafts = [
      addTask(his, { followers }),
      addTask(his, { opportunityRef: 'RFP-2', state: 'awaiting_reply' }),
    ];
    removeColleague(WORKSPACE, id);
    await flushPilotOutbox(pilot.id);
    // Skips the two mails sent before the removal. One note follows, because the RFP-2 draft has
    // no followers to tell.
    expect(gmail.mailbox.sent.slice(2)).toMatchObject([
      { to: RECIPIENT, text: expect.stringContaining("RFP-1 draft you were waiting for didn't finish") },
    ]);
    expect(drafts.map((each) => findTask(each.id)?.state)).toEqual(['superseded', 'superseded']);
  });

  it('counts a yes to an earlier invitation, but not one from before a removal', async () => {
    // Spaces and capitals in the address are evened out, and the asterisks in the name arrive as
    // typed instead of as emphasis.
    const { id } = await addColleague(WORKSPACE, { address: ' Carl@Firm.example', name: 'Carl *C*' });
    expect(gmail.mailbox.sent[0]?.text).toContain(
      `Hi Carl *C*, I'm Tamsin, the RFP coordinator Rita (${RECIPIENT})`,
    );
    wait(60_000);
    await resendColleagueVerification(WORKSPACE, id);
    // Answers the first invitation although a second has gone out, which is enough for a
    // colleague.
    answerPilot(gmail, 'Yes', { inReplyTo: gmail.mailbox.sent[0]! });
    expect(await checkColleagueReplies(pilot.id)).toBe(1);

    const task = addTask(addConversation(pilot, { recipient: COLLEAGUE }));
    const other = addTask(addConversation(pilot));
    queueMail(pilot, 'his', { conversationId: task.conversationId });
    queueMail(pilot, 'hers');
    removeColleague(WORKSPACE, id);
    // Removal touches the colleague's own task and mail, while those of the main recipient stay as
    // they were.
    expect([task, other].map((each) => findTask(each.id)?.state)).toEqual(['superseded', 'queued']);
    expect(['his', 'hers'].map((key) => mailByKey(pilot.id, key)?.state)).toEqual(['cancelled', 'pending']);

    await addColleague(WORKSPACE, { address: COLLEAGUE });
    // The earlier yes is still in the mailbox, but its request dates from before the removal.
    expect(await checkColleagueReplies(pilot.id)).toBe(0);
    answerPilot(gmail, 'Yes');
    await followPilotVerifications(pilot.id);
    // The id is the one from the first invitation, since inviting again reuses the row.
    expect(pilotStatus(WORKSPACE).pilot?.people.colleagues).toMatchObject([{ id, state: 'active' }]);
  });
});
