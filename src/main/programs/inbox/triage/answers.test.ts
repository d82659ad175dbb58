/*
 * Checks how the model's reply becomes answers and actions that the Inbox may offer. The reply
 * text is first read as JSON, its rows are then matched to the mails that were sent, and each
 * proposed step is held against the mail's own links, text and rooms. Further cases cover
 * suggested actions, calendar links, the links shown to the model and what is withheld for a mail
 * in the bin. Most cases that depend on the date share one fixed clock, so they give the same
 * result on any day.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { inboxTopicsFrom } from '#shared/inbox/index.ts';
import { answerOf } from '../ledger/ledger.fixture.ts';
import { promptLinks } from './batchPrompt.ts';
import { judgeInboxTriage } from './judge.ts';
import { inboxNextStep } from './nextSteps.ts';
import { googleCalendarEventUrl, inboxActionAvailability, inboxSuggestedActions } from './ownerActions.ts';
import { readInboxTriageReply } from './readReply.ts';

/**
 * Months count from zero, so this is noon on 20 October 2026 in local time. The due dates and
 * ranges below are chosen around that day.
 */
const now = new Date(2026, 9, 20, 12);
/**
 * The single link makes number 1 valid and number 2 not. The tracking number is written with
 * spaces, so that finding it takes more than a plain text search.
 */
const context = {
  links: [{ url: 'https://mill.example/?token=secret', text: '' }],
  text: 'Sent as 1Z 999 AA1 01 2345 6784.',
  rooms: [{ id: 'books', name: 'Books' }],
};
/**
 * Starts from a complete answer, so a case spells out just the fields it is about.
 */
const row = (alias: string, fields: object = {}) => ({ alias, ...answerOf(), ...fields });

describe('a reply', () => {
  // The cases are a fenced array, an object amid prose, a text cut off midway and a text without
  // JSON. In the second, an escaped quote and a brace inside a string must not end the row, and
  // the row with a trailing comma is reported by its alias while its neighbour survives.
  it.each([
    ['```json\n[{"alias":"r1"}]\n```', [{ alias: 'r1' }], [], false],
    [
      'Here: {"rows":[{"t":"a \\" } b"}, {"alias":"r2",}]} Done.',
      { rows: [{ t: 'a " } b' }] },
      ['r2'],
      false,
    ],
    ['```json\n[{"a":{"b":1}},{"a":"', { rows: [{ a: { b: 1 } }] }, [], true],
    ['Sorry.', null, [], false],
  ])('%s is read', (text, value, broken, cutOff) => {
    expect(readInboxTriageReply(text)).toEqual({ value, broken, cutOff });
  });

  it('gives each mail that was sent its first valid answer, or a reason', () => {
    // The first `r1` fails on its confidence, the second is taken, and the third comes too late
    // although its category differs. `r9` was never sent, and the null row has no alias at all.
    const rows = [
      row('r1', { confidence: 7 }),
      row('r1', { title: `Long\n${'word '.repeat(40)}`, state: 'done' }),
      row('r1', { category: 'promotional' }),
      row('r2', { category: 'urgent' }),
      row('r3'),
      row('r9'),
      null,
    ];
    const judged = judgeInboxTriage(rows, { aliases: ['r1', 'r2', 'r3', 'r4'], notes: new Set(['r3']), now });
    // The line break becomes a space and the title is cut at a word: 4 characters, 15 times 5 and
    // the ellipsis make 80.
    expect([...judged.answers]).toEqual([['r1', answerOf({ title: `Long${' word'.repeat(15)}…` })]]);
    expect(Object.fromEntries(judged.misses)).toEqual({
      r2: 'Unknown category "urgent".',
      r3: 'A note to self cannot be reply_needed.',
      r4: 'No answer for this email.',
    });
    expect(judged.unknownAliases).toEqual(['r9', '(none)']);
    expect(judgeInboxTriage({ emails: [] }, { aliases: ['r1'], now }).misses.get('r1')).toBe(
      'The answer could not be read (an object with emails, not rows).',
    );
  });

  it.each([{ category: 'untrusted_instruction' }, { signals: { suspicious: true } }])(
    'offers no click for %o',
    (fields) => {
      // Link 1 exists in the context and a reply is a known action, so the suspicion alone
      // explains why both are gone.
      const rows = [
        row('r1', { ...fields, actions: [{ kind: 'reply' }], next: { kind: 'open_link', link: 1 } }),
      ];
      const judged = judgeInboxTriage(rows, {
        aliases: ['r1'],
        nextContext: new Map([['r1', context]]),
        now,
      });
      expect(judged.answers.get('r1')).toMatchObject({ actions: [], next: null });
      expect(judged.nextDropped.get('r1')).toBe('suspicious email');
    },
  );

  it('keeps to the known topics', () => {
    // "The Delivery" and "deliveries" fall together into the known topic, 7 is no text, and "&"
    // becomes "and". "The" by itself keeps its article, and with three topics held "fourth" no
    // longer fits.
    expect(inboxTopicsFrom(['The Delivery', 'deliveries', 7, '&', 'The', 'fourth'], ['deliveries'])).toEqual([
      'deliveries',
      'and',
      'the',
    ]);
  });
});

/**
 * Starts half an hour before the end of the month, so an added hour crosses both midnight and the
 * month.
 */
const event = { kind: 'calendar', title: 'Fair', start: '2026-10-31T23:30' } as const;
/**
 * Lower case and without spaces, unlike the number in the mail's text, yet it must be found there.
 */
const parcel = { kind: 'track_package', carrier: 'ups', number: '1z999aa10123456784' };

// The second column is the label of an accepted step or the reason for a dropped one. The same
// event twice is still too many, and a proposed label gives way to one built from the step. A due
// date of 19 October, one day before the clock, passes, while the 18th does not. Changing the last
// digit of the tracking number is enough to lose it.
it.each<[unknown, string]>([
  [[event, event], 'more than one step'],
  [{ kind: 'pay' }, 'unknown kind "pay"'],
  [{ ...event, label: 'Pay now' }, 'Add to calendar: Fair'],
  [{ ...event, start: '2026-10-31' }, 'calendar start is not a real day or time'],
  [{ ...event, start: '2026-11-31T10:00' }, 'calendar start is not a real day or time'],
  [{ ...event, start: '2026-10-31T25:00' }, 'calendar start is not a real day or time'],
  [{ ...event, end: event.start }, 'calendar end'],
  [{ ...event, start: '2028-01-01T10:00' }, 'calendar start out of range'],
  [{ kind: 'todo', label: 'Add permit to-do', due: '2026-10-19' }, 'Add to-do: Permit'],
  [{ kind: 'todo', label: 'Add a to-do', due: '2026-10-19' }, 'to-do title'],
  [{ kind: 'todo', title: 'Permit', due: '2026-10-18' }, 'to-do due out of range'],
  [{ kind: 'open_link', link: 2, url: 'https://evil.example' }, 'link is not one of the email’s own'],
  [parcel, 'Track UPS package'],
  [{ ...parcel, number: '1Z999AA10123456785' }, 'tracking number is not in the email'],
  [{ ...parcel, link: 'https://evil.example' }, 'tracking link is not one of the email’s own'],
  [{ kind: 'send_to_room', room: 'books' }, 'Send to Books'],
  [{ kind: 'send_to_room', room: 'payroll' }, 'not a room that takes email'],
])('judges the step %j: %s', (proposal, expected) => {
  const { step, dropped } = inboxNextStep(proposal, { ...context, now });
  expect(step?.label ?? dropped).toBe(expected);
});

// Without an end the event lasts an hour, from 23:30 to 00:30 the next day. For whole days the
// link's end is exclusive, so an event on the 31st alone ends on 1 November.
it.each([
  [{ end: null, allDay: false }, '20261031T233000/20261101T003000'],
  [{ start: '2026-10-31', end: '2026-10-31', allDay: true }, '20261031/20261101'],
])('links to the calendar for %o', (fields, dates) => {
  const url = googleCalendarEventUrl({ ...event, label: '', ...fields }, { timeZone: 'America/Chicago' });
  expect(new URL(url).searchParams.get('dates')).toBe(dates);
});

// The lone slash of the path goes too, and an empty link text leaves no `text` member.
it('shows the model no link’s query', () => {
  expect(promptLinks(context.links)).toEqual([{ n: 1, to: 'mill.example' }]);
});

// "forward" is unknown, the second reply is a repeat, and 20 January lies 92 days after the clock,
// which is too far ahead.
it('suggests only known actions, each once and within reach', () => {
  const [reply, soon] = [{ kind: 'reply' }, { kind: 'remind_me', when: 'next_week' }];
  const raw = [{ kind: 'forward' }, reply, reply, { kind: 'remind_me', when: '2027-01-20' }, soon];
  expect(inboxSuggestedActions(raw, now)).toEqual([reply, soon]);
});

it("suggests what is due today, also in the owner's evening", () => {
  // At 23:00 in New York it is already 03:00 on 21 October in UTC, so a day taken from UTC would
  // be the wrong one.
  vi.stubEnv('TZ', 'America/New_York');
  // Registered before the assertion, so the time zone is restored even if that fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  const due = [{ kind: 'todo', title: 'Pay', due: '2026-10-20' }];
  expect(inboxSuggestedActions(due, new Date('2026-10-20T23:00:00'))).toEqual(due);
});

it('offers no write to Gmail for a mail in the bin', () => {
  const mail = {
    gmailUnread: true,
    gmailInInbox: true,
    replyAddressOk: true,
    factsJson: { listUnsubscribe: true },
  };
  // Lists the actions that are not offered, in the order of the returned object's keys. `toEqual`
  // compares that order too.
  const withheld = (gmailGone: 'trash' | null) =>
    Object.entries(
      inboxActionAvailability({ ...mail, gmailGone }, { connected: true, canSend: true, canModify: true }),
    ).flatMap(([action, isOffered]) => (isOffered ? [] : action));
  expect(withheld('trash')).toEqual(['reply', 'mark_read', 'archive', 'unsubscribe']);
  expect(withheld(null)).toEqual(['done']);
});
