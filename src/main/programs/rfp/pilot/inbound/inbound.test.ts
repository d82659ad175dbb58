import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, rfpEmailConversations, upsertSetting } from '#main/db/index.ts';
import { findClaim, gmailPilotTransport, PARTIAL_NOTE, recordSourceClaim } from '#main/email/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { rfpModule } from '../../startRfp.ts';
import { setPilotEnabled } from '../configure.ts';
import { pilotMailLog } from '../mailLog.ts';
import {
  addActiveColleague,
  addConversation,
  addRunningPilot,
  answerPilot,
  COLLEAGUE,
  queueMail,
  receivedMail,
  RECIPIENT,
  WORKSPACE,
  writeToPilot,
} from '../pilot.fixture.ts';
import { getPilot, HELD_EMAIL_ERROR, requirePilot, type Pilot } from '../pilotRows.ts';
import { listMail } from '../sending/mailRows.ts';
import { flushPilotOutbox } from '../sending/pilotOutbox.ts';
import { processHeldPilotMessage } from './ingest.ts';
import { awaitingMaterials, coordinatorMaterials } from './materials.ts';
import { readPilotMaterials } from './readMaterials.ts';
import { syncPilot } from './syncPilot.ts';

useTestDatabase();
const gmail = useGmail();

let pilot: Pilot;
beforeEach(async () => {
  pilot = await addRunningPilot();
  await syncPilot(pilot.id);
});

const sync = () => syncPilot(pilot.id);
/**
 * Keyed by the text of the mail, so two mails with the same text would show as one. The tests
 * therefore give their mails different texts, and count rows where duplicates matter.
 */
const states = () => Object.fromEntries(receivedMail().map(({ body, state }) => [body, state]));
const conversations = () => getDb().select().from(rfpEmailConversations).all();
/**
 * Delivers a digest in a conversation of its own, so that there is a mail of the pilot's to
 * answer.
 */
async function sendDigest() {
  queueMail(pilot, 'digest', { conversationId: addConversation(pilot).id });
  await flushPilotOutbox(pilot.id);
}

it("takes the person's reply, and nobody else's", async () => {
  await addActiveColleague(gmail, pilot);
  await sendDigest();
  answerPilot(gmail, 'Draft RFP-1\n\nOn Monday Tamsin wrote:\n> Hi');
  answerPilot(gmail, 'stranger', { from: 'eve@evil.example' });
  answerPilot(gmail, 'colleague', { from: COLLEAGUE });
  answerPilot(gmail, 'forged', { dmarc: 'fail' });
  answerPilot(gmail, 'away', { headers: { 'Auto-Submitted': 'auto-replied' } });
  answerPilot(gmail, 'by an agent', { headers: { 'X-Tavrin-Sent': '1' } });
  await sync();
  // With its history expired the mailbox has to be read another way, which meets the same mails
  // again. The count below proves that none is stored twice.
  gmail.mailbox.expireHistory();
  await sync();
  // Six answers were written. The one marked as sent by an agent leaves no row at all, while the
  // automatic reply is stored as skipped.
  expect(receivedMail()).toHaveLength(5);
  expect(states()).toEqual({
    'Draft RFP-1': 'pending',
    stranger: 'skipped',
    colleague: 'skipped',
    forged: 'held',
    away: 'skipped',
  });
  // Only the accepted reply may be claimed for this program; held and skipped mail stays
  // unclaimed.
  const isClaimed = ({ providerId }: { providerId: string }) =>
    findClaim(WORKSPACE, { messageId: providerId })?.programId === RFP_PROGRAM_ID;
  expect(receivedMail().filter(isClaimed)).toMatchObject([{ body: 'Draft RFP-1' }]);
});

it('takes an answer to its own mail although the clock of this computer is an hour fast', async () => {
  const { now } = gmail.mailbox;
  // Sets the mailbox an hour behind the computer, so the answer seems older than the digest it
  // answers. The call goes to the saved function, not to the property being replaced, which would
  // call itself without end.
  gmail.mailbox.now = () => now() - 3_600_000;
  onTestFinished(() => void (gmail.mailbox.now = now));
  await sendDigest();
  answerPilot(gmail, 'Draft RFP-1');
  await sync();
  expect(states()).toEqual({ 'Draft RFP-1': 'pending' });
});

it("hears the owner from each of their addresses, where the pilot's mail is for them", async () => {
  const second = 'rita@home.example';
  const write = (text: string, dmarc?: 'fail') => {
    // Writes two mails: an answer to the pilot's digest, and a new thread with the bare text.
    answerPilot(gmail, `${text}, answered`, { from: second, ...(dmarc && { dmarc }) });
    writeToPilot(gmail, { from: second, text, ...(dmarc && { dmarc }) });
  };
  // The recipient is not yet among the owner's addresses, so the second address doesn't speak for
  // them: its answer is skipped and its new thread leaves no row. Once both are listed, new mail
  // is taken, but the skipped answer stays skipped.
  upsertSetting(WORKSPACE, 'self_addresses', JSON.stringify([second]));
  await sendDigest();
  write("not the recipient's");
  await sync();
  upsertSetting(WORKSPACE, 'self_addresses', JSON.stringify([second, RECIPIENT]));
  write('on another day');
  write('forged', 'fail');
  await sync();
  expect(states()).toEqual({
    "not the recipient's, answered": 'skipped',
    'on another day, answered': 'pending',
    'on another day': 'pending',
    'forged, answered': 'held',
    forged: 'held',
  });
  // A null recipient stands for the main recipient, so the thread begun from the second address is
  // the owner's own and not a colleague's.
  expect(conversations().filter(({ recipient }) => recipient !== null)).toEqual([]);
});

it('leaves a thread to the room that owns it', async () => {
  onTestFinished(provide(programDirectory, { hasProgram: () => true, roomName: () => 'Accounts' }));
  const receipt = writeToPilot(gmail, { text: 'receipt' });
  const owner = { kind: 'program', programId: 'accounts' } as const;
  const { id: messageId, threadId } = receipt;
  const claim = { workspaceId: WORKSPACE, account: OWNER, messageId, threadId, owner };
  // The claim gives the whole thread to the other program before the pilot syncs, so both the
  // claimed receipt and the later post in its thread must be left alone.
  recordSourceClaim({ ...claim, origin: 'email_channel' });
  writeToPilot(gmail, { inReplyTo: receipt, text: 'post' });
  await sync();
  expect(receivedMail()).toEqual([]);
});

it('holds unproven mail with one notice, until it is released or deleted', async () => {
  await sendDigest();
  answerPilot(gmail, 'mine', { dmarc: 'none' });
  await sync();
  const [binned, erased] = ['binned', 'erased'].map((text) => answerPilot(gmail, text, { dmarc: 'none' }));
  await sync();
  await flushPilotOutbox(pilot.id);
  // The digest and a single notice, although three mails are held by now.
  expect(gmail.mailbox.sent).toHaveLength(2);
  const mine = pilotMailLog(WORKSPACE).find(({ firstLine }) => firstLine === 'mine')!;
  expect(mine).toMatchObject({ state: 'Held for review', canProcess: true });
  expect(mine.timeline.at(-1)?.label).toBe('Sent you a notice instead of acting');

  await processHeldPilotMessage(WORKSPACE, mine.id);
  // A release works once: the mail is pending after the first call, so a second finds nothing
  // held.
  await expect(processHeldPilotMessage(WORKSPACE, mine.id)).rejects.toThrow('No held email');
  // The error stays while the other two are held, and clears at the end, when one is in the trash
  // and the other deleted.
  expect(requirePilot(pilot.id).error).toBe(HELD_EMAIL_ERROR);
  gmail.mailbox.relabel(binned!.id, { add: ['TRASH'] });
  gmail.mailbox.delete(erased!.id);
  await sync();
  expect(states()).toEqual({ mine: 'pending', binned: 'skipped', erased: 'skipped' });
  expect(receivedMail().find(({ id }) => id === mine.id)).toMatchObject({
    decisionJson: { by: 'owner' },
    messageId: expect.stringMatching(/^</),
  });
  expect(requirePilot(pilot.id).error).toBeNull();
});

it.each(['history', 'an expired history', 'too long a history'])(
  'opens conversations for its people from %s',
  async (road) => {
    await addActiveColleague(gmail, pilot);
    const first = writeToPilot(gmail, { subject: 'Roads', text: 'hers' });
    writeToPilot(gmail, { inReplyTo: first, to: OWNER, text: 'afterthought' });
    writeToPilot(gmail, { from: COLLEAGUE, subject: ' ', text: 'his' });
    writeToPilot(gmail, { from: 'eve@firm.example', text: 'stranger' });
    // Dated a minute back, before the pilot's first sync, so it must not be taken as a request.
    writeToPilot(gmail, { text: 'old', at: Date.now() - 60_000 });
    writeToPilot(gmail, { text: 'spam', labels: ['SPAM'] });
    if (road === 'an expired history') gmail.mailbox.expireHistory();
    // Each page of this history promises another, so the sync has to stop following it and find
    // the mail by other means. For the other two cases the spread of `false` adds nothing.
    const endless = { history: async () => ({ nextPageToken: 'more' }) };
    await syncPilot(pilot.id, { ...gmailPilotTransport, ...(road === 'too long a history' && endless) });

    expect(states()).toEqual({ hers: 'pending', afterthought: 'pending', his: 'pending' });
    expect(Object.fromEntries(conversations().map(({ subject, recipient }) => [subject, recipient]))).toEqual(
      { Roads: null, 'Your email to Tavrin': COLLEAGUE },
    );
    // Whichever way the mail was found, the cursor ends at the mailbox's present position.
    expect(requirePilot(pilot.id).cursor).toBe(String(gmail.mailbox.historyId));
  },
);

it('opens none with the flag off, and loses nothing to a pause in the middle of a sync', async () => {
  setProgramFlag(WORKSPACE, 'programs.rfpEmailInboundThreads', false);
  await sendDigest();
  writeToPilot(gmail, { text: 'new' });
  answerPilot(gmail, 'reply');
  await syncPilot(pilot.id, {
    ...gmailPilotTransport,
    // Switches the pilot off just as the sync fetches a thread, when it has already begun its
    // work. Nothing may be stored then, and the reply must still be found once the pilot is on
    // again. The new thread stays out because of the flag.
    thread(...args) {
      setPilotEnabled(WORKSPACE, false);
      return gmailPilotTransport.thread(...args);
    },
  });
  expect(states()).toEqual({});
  setPilotEnabled(WORKSPACE, true);
  await sync();
  expect(states()).toEqual({ reply: 'pending' });
});

it('leaves to the pilot of another workspace on the same mailbox what that one has begun or taken', async () => {
  const other = await addRunningPilot({ workspaceId: 'other', agentId: 'other-coordinator' });
  await syncPilot(other.id);
  await sendDigest();
  answerPilot(gmail, 'Draft RFP-1');
  // The other pilot syncs first on purpose: being early must not win it a reply in a thread that
  // this pilot began.
  await syncPilot(other.id);
  expect(receivedMail()).toEqual([]);
  await sync();
  expect(receivedMail()).toMatchObject([{ pilotId: pilot.id, state: 'pending' }]);

  writeToPilot(gmail, { text: 'Search for signs' });
  // Nobody owns a new thread yet, so here the first pilot to sync takes it, and the second leaves
  // it alone.
  await syncPilot(other.id);
  await sync();
  expect(receivedMail().map(({ pilotId }) => pilotId)).toEqual([pilot.id, other.id]);
});

it("does not take old requests again after the room's reset, and goes with the room", async () => {
  await sendDigest();
  const request = answerPilot(gmail, 'before');
  await sync();
  // Moves the clock on a second so that the reset is clearly later than the old request. Only
  // `Date` is faked, so real timers go on running.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1000 });
  onTestFinished(() => void vi.useRealTimers());
  rfpModule.forgetRoom?.(getDb(), { workspaceId: WORKSPACE, keepConfiguration: true });
  expect([receivedMail(), listMail(pilot.id)]).toEqual([[], []]);
  // Answers in the old thread, which shows that the reset shuts out the earlier mail and not the
  // thread itself.
  writeToPilot(gmail, { inReplyTo: request, to: OWNER, text: 'after' });
  await sync();
  expect(states()).toEqual({ after: 'pending' });
  rfpModule.forgetRoom?.(getDb(), { workspaceId: WORKSPACE, keepConfiguration: false });
  expect([getPilot(WORKSPACE), conversations(), receivedMail()]).toEqual([undefined, [], []]);
});

it('reads what came with a mail, and names the rest in the first reply only', async () => {
  const file = (content: string) => ({ filename: 'rfp.txt', mimeType: 'text/plain', content });
  // One file that can be read whole, one so long that only a part is kept, and one of a kind that
  // can't be read.
  const attachments = [
    file('Part one'),
    file('x'.repeat(90_000)),
    { filename: 'a_b_.zip', mimeType: 'application/zip', content: 'PK' },
  ];
  writeToPilot(gmail, { text: 'See http://127.0.0.1/admin.', attachments });
  await sync();
  // The sync only records the mail; its files and links are read in a separate step, and until
  // then it waits.
  expect(receivedMail().map(awaitingMaterials)).toEqual([true]);
  await readPilotMaterials(pilot.id);

  const [mail] = receivedMail();
  const { items } = coordinatorMaterials(mail?.materialsJson);
  expect(items.map(({ text }) => text.split('\n')[0])).toEqual(['Part one', PARTIAL_NOTE]);
  // An hour passes before the replies go out, which is what makes the first one open with an
  // apology.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000, shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  // Both answer the same mail, so the second must repeat neither the apology nor the list of what
  // couldn't be read.
  for (const key of ['first', 'second']) queueMail(pilot, key, { replyToMessageId: mail!.messageId });
  await flushPilotOutbox(pilot.id);
  const [first, second] = gmail.mailbox.sent.map(({ text }) => text);
  expect(first).toMatch(/^Sorry for the wait/);
  expect(first).toContain(
    "I couldn't read a_b_.zip (it is not a kind of file I can read) and 127.0.0.1/admin (it is not a public web address).",
  );
  expect(second).toMatch(/^Hi\n\nBest,/);
});
