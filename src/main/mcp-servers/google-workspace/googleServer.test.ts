/*
 * Runs the Google Workspace server as a program of its own against a local imitation of Gmail, and
 * checks both what its tools answer and what they ask of Google. A table calls nearly every tool
 * once; the tests after it cover whole days, history, token renewal, refused input, checked
 * replies and unsubscribing. The program is started once and shared, so its sign-in and its stderr
 * carry over from test to test, while the mailbox is filled anew before each one.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { OWNER } from '#tests/support/standIns/gmail/mailbox.ts';
import { startInVain, startProgram, type Program } from '../common/serverProgram.fixture.ts';
import { fillAccount } from './mailbox.fixture.ts';

const api = new GmailStandIn();
let google: Program;

beforeAll(async () => {
  // The api has to be up first, because its access token and its env are handed to the program at
  // the start and do not change there afterwards.
  await api.start();
  google = await startProgram('google-workspace', {
    GOOGLE_ACCESS_TOKEN: api.accessToken,
    GOOGLE_REFRESH_TOKEN: 'refresh',
    GOOGLE_CLIENT_ID: 'client',
    GOOGLE_CLIENT_SECRET: 'secret',
    ...api.env,
    // Two hours west of Greenwich, all year.
    TZ: 'Atlantic/South_Georgia',
  });
});
afterAll(async () => {
  await google.client.close();
  api.stop();
});
// Tests mark, archive, delete and send, so each begins with a newly filled account. The log of
// requests must be empty here too, since some tests read it by position or expect nothing in it.
beforeEach(() => {
  api.reset();
  fillAccount(api);
});

/**
 * Decodes the raw mail of every request to a path ending in /send, whether or not it was accepted.
 * It therefore counts attempts, while api.mailbox.sent holds what reached the mailbox.
 */
const sentMail = () =>
  api.requests
    .filter(({ path }) => path.endsWith('/send'))
    .map(({ body }) => Buffer.from((JSON.parse(body) as { raw: string }).raw, 'base64url').toString());

/**
 * The message a1 is Anna's answer in the conversation o1, which the owner's own message o1 began;
 * n1 is a newsletter alone in its thread.
 */
const a1 = { id: 'a1', threadId: 'o1' };
const n1 = { id: 'n1', threadId: 'n1' };
/**
 * A complete input for gmail_send_attachment. The refusal cases below change or add one field
 * each, so that field is what gets them refused.
 */
const envelope = {
  from: OWNER,
  to: 'anna@berg.example',
  subject: 'Hi',
  body: 'Hello',
  messageId: '<b1@x.example>',
};

/** Each tool once: what it is given, what it answers, and what it asks Gmail's search for. */
const cases: [tool: string, input: Record<string, unknown>, answer: unknown, search?: string][] = [
  [
    'gmail_search',
    { query: 'offer', maxResults: 1 },
    /^Message ID: a1\nThread ID: o1\nFrom: "Anna Berg" <Anna@Berg.example>\nSubject: Offer\nDate: Tue Jan 06 2026 06:00:00\nSnippet: It's 420 EUR.*\n\n---\n\n\[1 shown\. pageToken: "\w+" [^\]]*Gmail estimates about 201 messages\.\]$/,
    'offer',
  ],
  [
    'gmail_read',
    { messageId: 'a1' },
    /^Message ID: a1\n[^]*\n\nIt's 420 EUR\.[^]*\[1\] offer\.pdf \(application\/pdf, /,
  ],
  [
    'gmail_read_thread',
    { messageId: 'o1' },
    {
      account: 'Owner@Example.com',
      messageId: 'a1',
      recipient: 'Anna@Berg.example',
      contentVersion: expect.stringMatching(/^[\da-f]{64}$/),
      facts: {
        categories: ['personal'],
        latestFromUser: false,
        userRepliedAt: '2026-01-05T08:00:00.000Z',
        fromAddress: 'anna@berg.example',
        fromName: 'Anna Berg',
      },
    },
  ],
  [
    'gmail_read_attachment',
    { messageId: 'a1', filename: 'offer.pdf' },
    /^Attachment "offer\.pdf" \([^)\n]+\):\n\nTotal 420 EUR$/,
  ],
  [
    'gmail_list_labels',
    {},
    { labels: expect.arrayContaining([{ id: 'INBOX', name: 'INBOX', type: 'system' }]) },
  ],
  [
    'gmail_send',
    { to: 'Anna <anna@berg.example>, b@x.example', subject: 'Grüße', body: 'Hi' },
    /^Sent to anna@berg/,
  ],
  ['gmail_mark_read', { messageIds: ['a1', 'n1'] }, '2 messages marked as read.'],
  ['gmail_mark_unread', { messageIds: ['a1'] }, '1 message marked as unread.'],
  ['gmail_archive', { messageIds: ['a1'] }, '1 message archived.'],
  ['gmail_unarchive', { messageIds: ['a1'] }, '1 message put back into the inbox.'],
  ['gmail_unsubscribe', { messageId: 'n1' }, 'Unsubscribed by e-mail to leave@shop.example.'],
  [
    'calendar_agenda',
    { timeMin: '2026-01-06T00:00:00Z', timeMax: '2026-01-07T00:00:00Z' },
    [
      {
        title: 'Roof',
        startIso: '2026-01-06T09:00:00+01:00',
        allDay: false,
        conferenceLabel: 'Google Meet',
        attendees: [{ name: 'anna@berg.example', self: false, responseStatus: 'needsAction' }],
        htmlLink: 'https://www.google.com/calendar/event?eid=1&authuser=owner%40example.com',
      },
      { title: '(no title)', startIso: '2026-01-06T00:00:00', allDay: true, htmlLink: '', organizer: null },
    ],
  ],
  [
    'calendar_list_events',
    { query: 'roof', timeMin: '2026-01-06T00:00:00Z' },
    [
      { title: 'Roof', start: '2026-01-06T06:00:00', guests: ['anna@berg.example'] },
      { start: '2026-01-06', end: '2026-01-06', allDay: true },
    ],
    'roof',
  ],
  [
    'drive_search',
    { query: "Anna's" },
    { files: [{ id: 'f1' }], note: expect.stringContaining('Not every shared drive') },
    "trashed = false and (name contains 'Anna\\'s' or fullText contains 'Anna\\'s')",
  ],
  ['drive_read_file', { fileId: 'f1' }, /^File "Prices" \([^)]+\):\n\nroof,420$/],
  ['gmail_pilot_profile', {}, { account: 'Owner@Example.com', historyId: '1009' }],
  ['gmail_pilot_send_as', {}, { addresses: ['owner@example.com'] }],
  [
    'gmail_pilot_history',
    { cursor: '1003' },
    { historyId: '1009', messages: [a1, n1], threadIds: ['o1', 'n1'] },
  ],
  [
    'mail_written_since',
    { messageId: 'a1', since: '2020-01-01T00:00:00.000Z' },
    { to: [expect.stringContaining('anna@berg.example'), ''] },
  ],
  ['gmail_pilot_thread', { threadId: 'o1' }, { messages: [{ ...a1, attachments: [{}, {}] }, { id: 'o1' }] }],
  [
    'gmail_pilot_sent',
    { messageId: '<o1@example.com>' },
    { messages: [{ id: 'o1', body: '', labels: ['SENT'], internalDate: '1767600000000' }] },
    'in:sent rfc822msgid:"o1@example.com"',
  ],
  [
    'gmail_pilot_sent_header',
    { to: 'anna@berg.example', afterEpochSeconds: 5, outboxId: 'outbox-1' },
    { messages: [{ id: 'o1' }] },
    'in:sent to:"anna@berg.example" after:5',
  ],
  [
    'gmail_pilot_inbound',
    { from: 'anna@berg.example', afterEpochSeconds: 5 },
    { messages: [a1] },
    'from:"anna@berg.example" after:5',
  ],
  ['gmail_send_attachment', { ...envelope, subject: 'Re: Offer', threadId: 'o1' }, { threadId: 'o1' }],
  [
    'gmail_channel_message',
    { messageId: 'a1', format: 'headers' },
    { message: { ...a1, body: '', labels: ['INBOX', 'UNREAD', 'CATEGORY_PERSONAL'] }, attachments: [] },
  ],
  ['gmail_channel_search', { query: 'is:unread' }, { messages: [n1, a1] }, 'is:unread'],
  [
    'gmail_channel_attachment',
    { messageId: 'a1', filename: 'roof.jpg' },
    { mimeType: 'image/jpeg', size: 5, base64: btoa('photo') },
  ],
  [
    'gmail_channel_inbound',
    { alias: 'owner+room1@example.com', afterEpochSeconds: 5 },
    { messages: [n1] },
    '{to:"owner+room1@example.com" cc:"owner+room1@example.com" bcc:"owner+room1@example.com" deliveredto:"owner+room1@example.com"} -from:me after:5',
  ],
  [
    'gmail_inbox_list',
    { tabs: ['promotions'], after: 5, before: 1_767_690_001 },
    { messages: [n1] },
    'in:inbox is:unread category:promotions -category:primary after:5 before:1767690001',
  ],
  ['gmail_inbox_counts', {}, { messagesUnread: 2, threadsUnread: 2, estimated: false }, 'in:inbox is:unread'],
  [
    'gmail_inbox_excerpt',
    { messageId: 'a1', maxChars: 4 },
    {
      ...a1,
      body: "It's",
      attachments: [{ filename: 'offer.pdf' }, { filename: 'roof.jpg' }],
      facts: { fromName: 'Anna Berg' },
      replyAddressOk: true,
      links: [{ url: 'https://berg.example/offer', text: '420 EUR' }],
    },
  ],
  [
    'gmail_inbox_original',
    { messageId: 'a1' },
    {
      htmlTooLarge: false,
      html: expect.stringContaining('cid:logo'),
      inline: [{ contentId: 'logo', mimeType: 'image/png', base64: btoa('pixels') }],
      authResults: [expect.stringContaining('dmarc=pass')],
    },
  ],
  ['gmail_inbox_tabs', {}, { shown: ['promotions'] }],
];

test.each(cases)('%s', async (tool, input, answer, search) => {
  const { text, isError } = await google.call(tool, input);
  // Comparing the text instead of the flag makes a failing case print the error that the tool
  // gave.
  expect(isError ? text : '').toBe('');
  // Patterns and strings are held against the raw text, objects against the parsed JSON. An object
  // may leave out fields that the answer has, but its arrays must have the same length, so
  // messages: [n1] also says that nothing else was found.
  if (answer instanceof RegExp) expect(text).toMatch(answer);
  else if (typeof answer === 'string') expect(text).toBe(answer);
  else expect(JSON.parse(text)).toMatchObject(answer as object);
  // One of the requests must carry exactly this q; the others that a tool makes along the way do
  // not matter.
  if (search) expect(api.requests.map(({ query }) => query.get('q'))).toContain(search);
});

test('events are looked for on whole days of the owner, today included, and a list says that it goes on', async () => {
  const asked = async (input: object) => {
    // This helper runs several times within one test, so the log is emptied first; otherwise find
    // would return the request of an earlier call.
    api.requests.length = 0;
    const { text } = await google.call('calendar_list_events', { ...input });
    const { query } = api.requests.find(({ path }) => path.endsWith('/events')) ?? {};
    return {
      events: JSON.parse(text) as object[],
      from: query?.get('timeMin'),
      until: query?.get('timeMax'),
    };
  };
  // The same date at both ends means that one whole day. The program runs two hours west of
  // Greenwich, so the sixth of January starts at 02:00 UTC and ends at 02:00 UTC on the seventh.
  const tuesday = { timeMin: '2026-01-06', timeMax: '2026-01-06' };
  const hours = { from: '2026-01-06T02:00:00.000Z', until: '2026-01-07T02:00:00.000Z' };
  expect(await asked(tuesday)).toMatchObject({ ...hours, events: [{ title: 'Roof' }, { allDay: true }] });
  // Two events fall on that day. With room for one, the list ends in a note that says where to go
  // on, and toEqual allows no third entry.
  expect((await asked({ ...tuesday, maxResults: 1 })).events).toEqual([
    expect.objectContaining({ title: 'Roof' }),
    { note: 'There are more events. Go on with timeMin 2026-01-06' },
  ]);
  // Without any input the search starts at midnight of the owner's day, which is 02:00 UTC, and
  // that midnight is less than 24 hours past. This is how events from earlier today stay in the
  // list.
  const { from } = await asked({});
  expect(from).toMatch(/T02:00:00.000Z$/);
  expect(Date.now() - Date.parse(from ?? '')).toBeLessThan(24 * 60 * 60 * 1000);
});

test('the history tells the last change of labels and what was deleted', async () => {
  // Taken after the account was filled, so the history holds only the four changes made below.
  const cursor = String(api.mailbox.historyId);
  await google.call('gmail_mark_read', { messageIds: ['a1'] });
  api.mailbox.relabel('a1', { add: ['STARRED'] });
  await google.call('gmail_archive', { messageIds: ['a1'] });
  api.mailbox.delete('n1');
  const types = ['labelAdded', 'labelRemoved', 'messageDeleted'];
  // Three changes to a1 become one entry with the labels it ended up with: INBOX, UNREAD and
  // CATEGORY_PERSONAL lose UNREAD, gain STARRED, then lose INBOX.
  expect(JSON.parse((await google.call('gmail_pilot_history', { cursor, types })).text)).toMatchObject({
    labelChanged: [{ ...a1, labels: ['CATEGORY_PERSONAL', 'STARRED'] }],
    deleted: [{ id: 'n1' }],
  });
});

test("beyond one page, a count is Gmail's estimate", async () => {
  // Two messages are unread, so a page of one cannot hold them and the estimate of 201 is
  // reported. The table above has the other side: with both on one page the count is 2 and
  // estimated is false.
  api.mailbox.pageSize = 1;
  expect(JSON.parse((await google.call('gmail_inbox_counts')).text)).toEqual({
    messagesUnread: 201,
    threadsUnread: 201,
    estimated: true,
  });
});

test('every tool has its case, and says whether it only reads', async () => {
  const { tools } = await google.client.listTools();
  const checkedReply = ['gmail_reply_checked', 'gmail_find_checked_reply'];
  // A new tool fails this test until it has a row in the table. The two checked reply tools are
  // named apart because their input must come from an earlier read, and they have tests of their
  // own below.
  expect(tools.map(({ name }) => name).toSorted()).toEqual(
    [...cases.map(([name]) => name), ...checkedReply].toSorted(),
  );
  // A tool without the hint counts as writing. The order of the list is compared as well, so
  // moving a tool among the others shows up here.
  const writing = tools.filter(({ annotations }) => !annotations?.readOnlyHint).map(({ name }) => name);
  expect(writing).toEqual([
    'gmail_send',
    'gmail_reply_checked',
    'gmail_mark_read',
    'gmail_mark_unread',
    'gmail_archive',
    'gmail_unarchive',
    'gmail_unsubscribe',
    'gmail_send_attachment',
  ]);
  // A tool that takes no input must still publish an object schema, and toEqual allows no further
  // keys in it.
  expect(tools.find(({ name }) => name === 'gmail_inbox_tabs')?.inputSchema).toEqual({
    type: 'object',
    properties: {},
  });
});

test('a refused access token is renewed, and a new refresh token is handed on', async () => {
  // The program still holds the earlier token, so its first request is refused, and the renewal is
  // the second one, at index 1.
  api.accessToken = 'second';
  expect((await google.call('gmail_pilot_profile')).isError).toBe(false);
  expect(new URLSearchParams(api.requests[1]?.body).get('refresh_token')).toBe('refresh');
  expect(google.stderr()).toMatch(/^__REFRESH_TOKEN_ROTATED__:renewed$/m);

  // The second renewal must already use the token that the first one brought. It brings no
  // different token itself, so the program's whole stderr holds a single announcement.
  api.accessToken = 'third';
  await google.call('gmail_pilot_profile');
  const renewals = api.requests.filter(({ path }) => path === '/token');
  expect(new URLSearchParams(renewals[1]?.body).get('refresh_token')).toBe('renewed');
  expect(google.stderr().match(/ROTATED/g)).toHaveLength(1);
});

// Several rows carry a line break followed by a Bcc, which would become a header of its own if the
// value went into the mail as it came. Others use a field that gmail_send does not have, an
// address inside a quoted name, an id that is a path, or a tool that does not exist.
test.each([
  ['gmail_send', { to: 'a@b.example', subject: 'Hi\r\nBcc: spy@x.example', body: 'x' }],
  ['gmail_send', { to: 'a@b.example\r\nBcc: spy@x.example', subject: 'Hi', body: 'x' }],
  ['gmail_send', { to: 'a@b.example', subject: 'Hi', body: 'x', bcc: 'books@b.example' }],
  ['gmail_send_attachment', { ...envelope, messageId: '<b1@x.example>\r\nBcc: spy@x.example' }],
  ['gmail_send', { to: '"<spy@x.example>, " <a@b.example>', subject: 'Hi', body: 'x' }],
  ['gmail_send_attachment', { ...envelope, subject: 'Hi\nBcc: spy@x.example' }],
  ['gmail_send_attachment', { ...envelope, fromName: 'Jo\nBcc: spy@x.example' }],
  ['gmail_pilot_sent', { messageId: '<a" in:inbox "b@x.example>' }],
  ['gmail_channel_inbound', { alias: 'Owner+room1@example.com', afterEpochSeconds: 5 }],
  ['gmail_channel_message', { messageId: '../threads/t1', format: 'full' }],
  ['gmail_inbox_list', { query: 'from:anna' }],
  ['gmail_inbox_excerpt', { messageId: 'a1', maxChars: 5000 }],
  ['no_such_tool', {}],
])('%s refuses %j before Google is asked', async (tool, input) => {
  const { text, isError } = await google.call(tool, input);
  expect(isError).toBe(true);
  // Refusals of the input carry this prefix as well, though Google had no part in them.
  expect(text).toMatch(/^Google API error: /);
  expect(api.requests).toEqual([]);
});

// Three outcomes are kept apart: a message that is gone and a history cursor that is too old are
// ordinary answers with a flag, while a refusal by Google is a tool error that quotes its message.
test('what is gone is missing, and what Google refuses is said in its words', async () => {
  expect(JSON.parse((await google.call('gmail_inbox_original', { messageId: 'gone' })).text)).toEqual({
    missing: true,
  });
  expect(JSON.parse((await google.call('gmail_pilot_history', { cursor: '1' })).text)).toEqual({
    expired: true,
  });
  const message = 'Request had insufficient authentication scopes.';
  api.fail('labels', { status: 403, message }, Infinity);
  // The message matches the missing scope pattern of googleErrorText, so the advice to reconnect
  // follows Google's own words.
  expect(await google.call('gmail_list_labels')).toEqual({
    isError: true,
    text: `Google API error: ${message}. The Google Workspace connection was authorized before this permission was requested. Reconnect it in Settings > Connections to grant the new scope.`,
  });
});

/**
 * What this returns is passed on as expected to the two helpers below, as an agent would do after
 * the owner has looked at the conversation.
 */
const review = async () =>
  JSON.parse((await google.call('gmail_read_thread', { messageId: 'a1' })).text) as object;
/**
 * A reply that is not sent still answers in JSON with a status, so the outcome can be parsed here
 * whether or not a mail left.
 */
const reply = async (expected: object, body = 'Agreed') =>
  JSON.parse((await google.call('gmail_reply_checked', { expected, body })).text) as object;
const find = async (expected: object) =>
  JSON.parse((await google.call('gmail_find_checked_reply', { expected })).text) as object;

// The draft is written after the snapshot was taken, and three things must hold in spite of it:
// the search does not take it for an answer, a new read still shows a1 as the latest message, and
// the earlier snapshot still allows the reply.
test('a draft that the owner has left in Gmail is no answer, and stops none', async () => {
  const reviewed = await review();
  api.mailbox.ownerWrites({ inReplyTo: api.mailbox.messages.get('a1'), text: 'Dear', labels: ['DRAFT'] });
  expect(await find(reviewed)).toEqual({ status: 'not_found' });
  expect(await review()).toMatchObject({
    messageId: 'a1',
    recipient: 'Anna@Berg.example',
    facts: { latestFromUser: false },
  });
  expect(await reply(reviewed)).toMatchObject({ status: 'sent' });
});

test('a reviewed conversation is answered once, in its thread', async () => {
  const reviewed = await review();
  // Reading the message changes its labels, not what was reviewed.
  expect(await reply({ ...reviewed, version: 'older' })).toEqual({
    status: 'sent',
    messageId: api.mailbox.sent[0]?.id,
    threadId: 'o1',
  });
  // The mail is compared whole, so the order of the headers, the line ends and the blank line
  // before the body count too. References names only the answered message here, whereas gmail_send
  // also carries on the older ids.
  expect(sentMail()).toEqual([
    [
      'To: Anna@Berg.example',
      `Subject: =?UTF-8?B?${btoa('Re: Offer')}?=`,
      'In-Reply-To: <a1@berg.example>',
      'References: <a1@berg.example>',
      'X-Tavrin-Sent: 1',
      'MIME-Version: 1.0',
      'Content-Type: text/plain; charset=UTF-8',
      'Content-Transfer-Encoding: base64',
      '',
      btoa('Agreed'),
    ].join('\r\n'),
  ]);
});

// The thread id places the mail in the owner's conversation, and the two headers place it in
// Anna's.
test('an answer stays in its conversation, for both sides', async () => {
  const to = 'anna@berg.example';
  await google.call('gmail_send', { to, subject: 'Re: Offer', body: 'Agreed', inReplyTo: 'a1' });
  expect(api.mailbox.sent[0]).toMatchObject({ threadId: 'o1' });
  expect(sentMail()[0]).toContain(
    '\r\nIn-Reply-To: <a1@berg.example>\r\nReferences: <o1@example.com> <a1@berg.example>\r\n',
  );
});

test('a conversation that changed, or that cannot be checked, is not answered', async () => {
  // One snapshot serves all the calls, and each of them spoils a single thing: the content, the
  // account, the recipient, the body or the lookup of the thread.
  const reviewed = await review();
  const changed = { status: 'not_sent', error: expect.stringContaining('account or thread changed') };
  expect(await reply({ ...reviewed, contentVersion: 'older' })).toEqual(changed);
  expect(await reply({ ...reviewed, account: 'other@example.com' })).toEqual(changed);
  expect(await reply({ ...reviewed, recipient: '' })).toMatchObject({
    error: "This sender's reply address needs manual review in Gmail.",
  });
  expect(await reply(reviewed, ' \n')).toMatchObject({ error: 'Invalid reply body or subject.' });
  // The check itself fails here, before any mail has left, so the status is not_sent and not
  // unconfirmed.
  api.fail('thread', { status: 404 });
  expect(await reply(reviewed)).toMatchObject({
    status: 'not_sent',
    error: expect.stringContaining('Could not verify'),
  });
  expect(sentMail()).toEqual([]);
});

test('a delivery in doubt is not tried again, and is found later', async () => {
  const reviewed = await review();
  // An error in answer to the send itself does not tell whether the mail went out. The status is
  // therefore unconfirmed, and the single entry in sentMail shows that the client did not repeat
  // the request.
  api.fail('send', { status: 503 });
  expect(await reply(reviewed)).toMatchObject({ status: 'unconfirmed' });
  expect(sentMail()).toHaveLength(1);
  // This answer reports success, but for another thread than o1, so it does not count as a
  // receipt.
  api.fail('send', { answer: { id: 's1', threadId: 'elsewhere' } });
  expect(await reply(reviewed)).toMatchObject({
    status: 'unconfirmed',
    error: expect.stringContaining('matching delivery receipt'),
  });

  // Neither of the two attempts put a mail into the mailbox.
  expect(await find(reviewed)).toEqual({ status: 'not_found' });
  // Here the mail is delivered and only the answer to it is lost, so the reply looks just as
  // doubtful as before, but the search now finds it.
  api.fail('send', 'drop-after');
  expect(await reply(reviewed)).toMatchObject({ status: 'unconfirmed' });
  expect(await find(reviewed)).toEqual({
    status: 'found',
    messageId: api.mailbox.sent[0]?.id,
    threadId: 'o1',
  });
  // Another account is an error and not not_found, which would speak of a mailbox that the owner
  // never reviewed. The tool is called directly because find would try to parse this text as JSON.
  expect(
    await google.call('gmail_find_checked_reply', { expected: { ...reviewed, account: 'x@y.example' } }),
  ).toEqual({
    isError: true,
    text: 'Google API error: The connected Gmail account changed.',
  });
});

test('without a token the server does not start', async () => {
  expect(await startInVain('google-workspace', {})).toBe('1: GOOGLE_ACCESS_TOKEN is required\n');
});

// In the first row the signature names both unsubscribe headers, and blanks, a folded line and
// capitals do not matter. The second leaves out List-Unsubscribe-Post and the third has no
// signature at all, so both fall back to mail.
test.each([
  ['from : list-unsubscribe:\r\n List-Unsubscribe-Post', 'news.example', 'With one click.'],
  ['from:list-unsubscribe', 'news.example', 'By e-mail to leave@news.example.'],
  [undefined, '', 'By e-mail to leave@news.example.'],
])('a one-click link counts only when its sender signed it (%j)', async (signed, signer, way) => {
  const { id } = api.mailbox.receive({
    from: 'News <news@news.example>',
    headers: {
      'List-Unsubscribe': '<https://news.example/leave>, <mailto:leave@news.example>',
      'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click',
      ...(signed && { 'DKIM-Signature': `v=1; a=rsa-sha256; d=${signer}; s=k1; h=${signed}; bh=x; b=y` }),
    },
  });
  // With preview set the way is only named, so nothing is posted to the link and no mail goes out.
  expect(await google.call('gmail_unsubscribe', { messageId: id, preview: true })).toEqual({
    text: way,
    isError: false,
  });
});
