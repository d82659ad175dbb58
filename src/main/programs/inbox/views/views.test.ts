/*
 * Checks what the owner and the agent are told about mail: the order and wording of Work, the
 * first run, the lookup, reminders and sender summaries. Most tests put rows into a test database
 * through the ledger fixtures and then read the finished panel, so they cover ranking, grouping
 * and wording together. The reminder and summary cases at the end call plain functions with tables
 * of input and expected result. Times and senders are chosen so that the expected order cannot
 * come from the time of arrival alone.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import { timestamp } from '#main/db/index.ts';
import { providePrograms } from '#main/rooms/directory/directory.ts';
import { callAsAgent } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { OWNER } from '#tests/support/standIns/gmail/mailbox.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { reminderTime } from '../actions/lineActions.ts';
import {
  addCardRow,
  addLine,
  addRow,
  at,
  seenWith,
  theMailbox,
  WORKSPACE,
} from '../ledger/ledger.fixture.ts';
import { takeSyncLease, updateMailbox, type MailboxColumns } from '../ledger/mailboxes.ts';
import { theRow, updateRows } from '../ledger/rows.ts';
import { rankInboxSender, rankInboxTopic } from '../triage/ownerRules.ts';
import { inboxEmailText, inboxLedgerLookup } from './lookup.ts';
import { inboxLookupTool } from './lookupTool.ts';
import { inboxSummaryMediaOnly } from './senderSummary.ts';
import { readLine } from './summaryPrompt.ts';
import { inboxLearned, inboxProgramWorkView, inboxWorkPanel } from './workPanel.ts';

useTestDatabase();

const from = (name: string, time = '09:00') => ({
  from: `${name} <mail@${name.toLowerCase()}.example>`,
  receivedAt: at(time),
});
/**
 * Builds the panel anew on each call, so a test can change the ledger and look again.
 */
const panel = () => inboxWorkPanel(WORKSPACE);
const cardNamed = (name: string) => panel().view.cards.find((card) => card.name === name);

describe('Work', () => {
  // Nine mails from eight senders. Read has lost its UNREAD label and leaves Work, so eight mails
  // on seven cards remain. Raised shares the lowered topic "vans" with Lowered but comes first
  // among the lines, because the rank of its sender outweighs that of the topic. Usual has a line
  // and an unsorted mail, and its card stands among the lines.
  it('puts cards first, then unsorted mail, then lines by the owner’s ranking', () => {
    addLine(from('Lowered', '12:00'), { topics: ['vans'] });
    addLine(from('Selling', '11:00'), { category: 'promotional' });
    addLine(from('Usual', '10:00'));
    addRow(from('Usual', '13:00'));
    addLine(from('Raised', '07:00'), { topics: ['vans'] });
    addRow(from('Unsorted', '06:00'));
    addCardRow(from('Asking', '05:00'));
    addCardRow(from('Closed', '08:00'), { status: 'deferred' });
    seenWith(addLine(from('Read')), ['INBOX']);
    rankInboxTopic(WORKSPACE, { topic: 'vans', rank: 'lower' });
    rankInboxSender(WORKSPACE, { keys: ['mail@raised.example'], rank: 'raise' });

    const { view, countsLine, health } = panel();
    expect(view.cards.map(({ name }) => name).join(' ')).toBe(
      'Asking Unsorted Raised Closed Usual Selling Lowered',
    );
    expect(view.cards.filter(({ rankedLower }) => rankedLower).map(({ name }) => name)).toEqual(['Lowered']);
    // One open card needs the owner. The other seven mails come from six senders, since Usual has
    // two of them.
    expect(countsLine).toBe('1 needs you · 7 more from 6 senders');
    expect(health?.line).toMatch(/: 9 emails\. On Work: 8 unread \(2 need you\)\. 1 read or archived\.$/);
    // The two unsorted mails are from 13:00 and 06:00, and the older one sets the time.
    expect(health).toMatchObject({ unsorted: 2, oldestUnsortedAt: at('06:00') });
    // "vans" counts one mail on Work although two have the topic, as Raised falls under its
    // sender's rank.
    expect(inboxLearned(WORKSPACE)).toMatchObject({
      higher: [{ onWork: 1 }],
      lower: [{ key: 'vans', onWork: 1 }],
    });
  });

  // mill.example and mail.mill.example belong together, so their two Anas share one card with both
  // keys. The Ana of fraud.example stays apart in spite of the same name.
  it('joins one name within one organisation only, and cannot rank the owner', () => {
    for (const address of ['b@mill.example', 'a@mail.mill.example', 'a@fraud.example'])
      addLine({ from: `Ana <${address}>` });
    // Mail that the owner sent to their own inbox. Its card has no rank target, which is the empty
    // string in the sorted list.
    addLine({ from: OWNER, labels: ['INBOX', 'UNREAD', 'SENT'] });
    expect(
      panel()
        .view.cards.map(({ rankTarget }) => rankTarget?.keys.join(' ') ?? '')
        .toSorted(),
    ).toEqual(['', 'a@fraud.example', 'a@mail.mill.example b@mill.example']);
    expect(cardNamed('Notes to self')?.rankTarget).toBeNull();
  });

  // Both mails have high priority. They differ only in the `senderUnproven` fact, which takes the
  // urgent mark from the second.
  it('calls urgent at once only what comes from whom it says', () => {
    const [known, borrowed] = [from('Priya'), from('Borrowed')].map((mail) =>
      addCardRow(mail, { priority: 'high' }),
    );
    updateRows(theRow(borrowed?.id ?? ''), { factsJson: { senderUnproven: true } }, timestamp());
    const urgentSince = (name: string) => cardNamed(name)?.lines[0]?.urgentSince;
    expect(urgentSince('Priya')).toBe(known?.triagedAt);
    expect(urgentSince('Borrowed')).toBeNull();
  });

  // The years 2020 and 2999 keep one step in the past and the other ahead, whatever day the test
  // runs.
  it('leads with no step that has passed', () => {
    const next = {
      kind: 'calendar',
      label: 'Add to calendar',
      title: 'Visit',
      end: null,
      allDay: true,
    } as const;
    addLine(from('Past'), { next: { ...next, start: '2020-01-01' } });
    addLine(from('Soon'), { next: { ...next, start: '2999-01-01' } });
    expect(cardNamed('Past')?.lines[0]?.row?.main).toBeNull();
    expect(cardNamed('Soon')?.lines[0]?.row?.main).toMatchObject({
      action: 'next_calendar',
      href: expect.stringContaining('dates=29990101'),
    });
  });
});

describe('the first run', () => {
  const where = `in Primary and Updates at ${OWNER}`;
  // A finished first run: it has an end time, and 200 mails were reviewed.
  const done = { lastTriageAt: at('10:00'), firstRunDoneAt: at('10:00'), reviewedCount: 200 };

  // Without a triage time the run counts as running, even with nothing to review. Of 1,200 unread
  // mails only the newest 200 are taken, so the estimate is the same 4 minutes as for 200. In the
  // last case the older mail comes from `unreadInGmail`, which is 1, and not from 900 less 200.
  it.each<[MailboxColumns, string, string]>([
    [{ unreadAtFirstRun: 0 }, 'running', 'Your inbox has no unread email to review.'],
    [{ unreadAtFirstRun: 1 }, 'running', `Reviewing your 1 unread email ${where}. About 1 minute.`],
    [{ unreadAtFirstRun: 200 }, 'running', `Reviewing your 200 unread emails ${where}. About 4 minutes.`],
    [
      { unreadAtFirstRun: 1200 },
      'running',
      `Reviewing your 200 most recent unread emails (you have about 1,200 unread ${where}). About 4 minutes.`,
    ],
    [
      { ...done, unreadAtFirstRun: 900, unreadInGmail: 1 },
      'finished',
      `Reviewed 200 unread emails: 0 need you. 1 older unread email ${where} was not reviewed yet.`,
    ],
  ])('%j', (columns, phase, message) => {
    updateMailbox(theMailbox().id, columns);
    expect(panel().firstRun).toMatchObject({ phase, message });
  });

  // While the first run lasts, the timeline repeats the panel. Once it is over, the timeline keeps
  // the words stored in `told`, so a later check that sets the panel to running again does not
  // change them.
  it('is told in the timeline as on the panel, until it is over', () => {
    const { id } = theMailbox();
    updateMailbox(id, { lastTriageAt: at('10:00'), unreadAtFirstRun: 10, reviewedCount: 10 });
    addCardRow(from('Asking'));
    // A deferred card does not need the owner, so the message counts one and not two.
    addCardRow(from('Closed'), { status: 'deferred' });
    addRow();
    const told = () => inboxProgramWorkView(WORKSPACE).firstRun;
    expect(told()).toMatchObject(panel().firstRun);
    expect(told().message).toContain(': 1 needs you.');
    updateMailbox(id, { ...done, told: [{ about: 'first_run', at: at('10:00'), text: 'All done.' }] });
    // Holding the lease is what makes a check count as running.
    takeSyncLease(id, 'sync');
    expect(panel().firstRun.phase).toBe('running');
    expect(told()).toMatchObject({ phase: 'finished', message: 'All done.', finishedAt: at('10:00') });
  });

  // All three mails are marked as reviewed, but two rows are still new, so the message says 1 of
  // 3.
  it('does not say that all was reviewed while most of it still waits to be sorted', () => {
    updateMailbox(theMailbox().id, { lastTriageAt: at('10:00'), unreadAtFirstRun: 3, reviewedCount: 3 });
    addLine();
    addRow();
    addRow();
    expect(panel().firstRun.message).toBe(
      'Reviewed 1 of 3 unread emails: 0 need you. 2 are still waiting to be sorted; Check now sorts them.',
    );
  });

  // Of the five mails in the ledger, three count: the unsorted one, the one in Updates and the one
  // whose category is personal. Social and promotions are not read. Ten unread less three leaves
  // seven older ones. Where the tab is null, the categories in the facts decide.
  it('counts as older only what the ledger lacks of the tabs that are read, and offers it while nothing runs', () => {
    updateMailbox(theMailbox().id, { ...done, unreadAtFirstRun: 10 });
    addRow();
    for (const columns of [
      { gmailTab: 'updates' },
      { gmailTab: 'social' },
      { gmailTab: null, factsJson: { categories: ['promotions'] } },
      { gmailTab: null, factsJson: { categories: ['personal'] } },
    ] as const) {
      updateRows(theRow(addLine().id), columns, timestamp());
    }
    expect(panel().firstRun).toMatchObject({
      olderLeft: 7,
      canReviewMore: true,
      message: expect.stringContaining('1 is still waiting to be sorted; Check now sorts it.'),
    });
    // The same ledger with a check under way: the offer to review more is withdrawn.
    takeSyncLease(theMailbox().id, 'sync');
    expect(panel()).toMatchObject({ running: true, firstRun: { phase: 'running', canReviewMore: false } });
  });
});

describe('the lookup', () => {
  // Cyrillic and umlauts have to match in any case, which plain ASCII folding would miss. "%", "_"
  // and "*" stand for themselves: "in_oice" does not find "Invoice", while "%" finds only the
  // subject that contains it. A blank query finds nothing instead of everything.
  it.each([
    ['  müller ', ['Invoice']],
    ['ПЕТР', ['50% off [now]']],
    ['0% o', ['50% off [now]']],
    ['@MILL.', ['Invoice']],
    ['%', ['50% off [now]']],
    ['in_oice', []],
    ['ü*', []],
    [' ', []],
  ])('finds %j in any case, and takes no character for a pattern', (query, subjects) => {
    addLine({ from: 'MÜLLER <m@mill.example>', subject: 'Invoice' });
    addLine({ from: 'Петр <p@shop.example>', subject: '50% off [now]' });
    const { rows, message } = inboxLedgerLookup(WORKSPACE, query);
    // The second value ties the message to the result: it is null just when something was found.
    expect([rows.map(({ subject }) => subject), message === null]).toEqual([subjects, subjects.length > 0]);
  });

  // The rows run from 09:10 to 09:34. Without the first five, the newest twenty remain, and the
  // lookup gives them in reverse.
  it('answers the newest twenty, and nothing of an account that the room has left', () => {
    const rows = Array.from({ length: 25 }, (_, minute) => addRow({ receivedAt: at(`09:${minute + 10}`) }));
    const newest = rows.slice(5).map(({ id }) => id);
    expect(inboxLedgerLookup(WORKSPACE, 'flour').rows.map(({ rowId }) => rowId)).toEqual(newest.toReversed());
    // Another account becomes the room's mailbox. The old rows are then out of reach for the
    // lookup and for reading a single mail by its id.
    theMailbox('new@example.com');
    expect(inboxLedgerLookup(WORKSPACE, 'flour').rows).toEqual([]);
    expect(inboxEmailText(WORKSPACE, newest[0] ?? '').subject).toBeNull();
  });

  it('tells the Inbox room’s agent, and no other, where a mail went', async () => {
    // What `providePrograms` returns is run when the test ends, so the programs do not stay in
    // place for other tests.
    onTestFinished(providePrograms());
    // The second room has no Inbox program. It asks the same question in the same workspace and
    // gets the error.
    const [inbox, other] = [addRoom({ programId: INBOX_PROGRAM_ID }), addRoom()];
    seenWith(addLine(), ['INBOX']);
    expect((await callAsAgent(inbox, inboxLookupTool, { query: 'ana' })).emails).toMatchObject([
      { onWork: false, where: 'not on Work: read in Gmail, so it left Work' },
    ]);
    expect((await callAsAgent(other, inboxLookupTool, { query: 'ana' })).error).toContain(
      'only in the Inbox room',
    );
  });
});

// Months count from 0, so `new Date(2026, 2, 2)` is Monday, 2 March. Next week is the coming
// Monday at 8, both from that Monday and from Sunday the 8th. Today is accepted even late in the
// evening. The last day allowed is 90 days ahead: 31 May passes, 1 June does not. Null stands for
// a refusal, as for a day that is past or, like 31 April, does not exist.
it.each([
  ['next_week', new Date(2026, 2, 2, 23), new Date(2026, 2, 9, 8)],
  ['next_week', new Date(2026, 2, 8, 1), new Date(2026, 2, 9, 8)],
  ['tomorrow', new Date(2026, 11, 31, 23), new Date(2027, 0, 1, 8)],
  ['2026-03-02', new Date(2026, 2, 2, 23), new Date(2026, 2, 2, 8)],
  ['2026-05-31', new Date(2026, 2, 2, 0), new Date(2026, 4, 31, 8)],
  ['2026-06-01', new Date(2026, 2, 2, 23), null],
  ['2026-03-01', new Date(2026, 2, 2, 0), null],
  ['2026-04-31', new Date(2026, 2, 2, 0), null],
])('sets a reminder for %s at %s', (when, now, time) => {
  if (time) expect(reminderTime(when, now)).toBe(time.toISOString());
  else expect(() => reminderTime(when, now)).toThrow('Choose a day');
});

describe('a summary', () => {
  // Mail "a" is number 1 and "b" is number 2.
  const asked = ['a', 'b'].map((rowId) => ({ rowId, subject: rowId, receivedAt: '', gmailUrl: null }));
  // A valid takeaway. `more` is spread last, so each case replaces just the field it is about.
  const line = (more: object) =>
    JSON.stringify({ kind: 'action', date: '2026-03-05', point: 'Pay.', details: '', sources: [1], ...more });

  // A code fence is skipped, while broken JSON is dropped. One unknown source is enough to drop a
  // line, even beside a good one. An end date equal to the start is allowed.
  it.each([
    ['```json', null],
    ['{"kind": "act', 'dropped'],
    [line({ sources: [1, 3] }), 'dropped'],
    [line({ sources: [0] }), 'dropped'],
    [line({ endDate: '2026-03-01' }), 'dropped'],
    [line({ date: null, endDate: '2026-03-05' }), 'dropped'],
    [line({ endDate: '2026-03-05', sources: [2, 2, 1] }), { takeaway: { sources: asked.toReversed() } }],
    ['{"rest":" "}', { rest: null }],
  ])('reads %s', (raw, read) => expect({ read: readLine(raw, asked) }).toMatchObject({ read }));

  // The ending of an image file counts in any case. Two links to one host are one link. Six words
  // are enough for the model in spite of the attachment, and "Thanks" goes there too, having
  // nothing to open.
  it.each([
    ['Hi', ['a.PNG', 'b.pdf'], 'Only an image (a.PNG). Open it in Gmail to see it.'],
    ['', ['a.pdf', 'b.pdf'], 'Only attachments (a.pdf and b.pdf). Open it in Gmail to read them.'],
    [
      'https://a.example/1 https://a.example/2',
      [],
      'Only a link (a.example). Open it in Gmail to follow it.',
    ],
    ['Please pay the attached invoice today', ['a.pdf'], null],
    ['Thanks', [], null],
  ])('of %j with %j', (text, files, note) => expect(inboxSummaryMediaOnly(text, files)).toBe(note));
});
