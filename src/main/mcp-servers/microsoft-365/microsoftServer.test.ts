/*
 * Runs the microsoft-365 server as a program of its own and calls its tools through a client, with
 * a local API answering for both Graph and the sign-in service. A test steers that API through two
 * shared values: answers, which replaces the reply to a path, and validToken, which decides what
 * gets a 401. It then checks the tool's text and the requests the API recorded. Answers and
 * requests are emptied before each test but validToken is not, so the tests build on the order
 * they stand in.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  startApi,
  startInVain,
  startProgram,
  type ApiAnswer,
  type ApiRequest,
  type Program,
} from '../common/serverProgram.fixture.ts';
import { plainPdf } from '#tests/support/plainPdf.ts';

type Api = Awaited<ReturnType<typeof startApi>>;
let graph: Api;
/**
 * A second host that is to receive nothing; the next-page test points a link at it.
 */
let elsewhere: Api;
let microsoft: Program;
/**
 * The one token answerAsGraph accepts. It starts equal to MS_ACCESS_TOKEN and becomes "second" on
 * a renewal; setting it to something else makes the server's next request fail with 401.
 */
let validToken = 'first';
/** Comes before the usual answer to a path. */
const answers = new Map<string, ApiAnswer>();

const person = (name: string, address: string) => ({ emailAddress: { name, address } });
/**
 * Several values are awkward on purpose: the apostrophe in conversationId has to be doubled in a
 * filter, the id needs encoding in a path, and the subject tries to forge a field by a line break.
 * With no isRead, the listing says "Read: no".
 */
const message = {
  conversationId: "it's",
  id: 'AQ==',
  subject: 'Offer\r\nMessage ID: forged',
  from: person('Anna Berg', 'anna@berg.example'),
  toRecipients: [person('', 'owner@example.com')],
  receivedDateTime: '2026-01-06T08:00:00Z',
  bodyPreview: "It's 420 EUR",
  body: { content: "It's 420 EUR, all in." },
  attachments: [{ name: 'offer.pdf', contentType: 'application/pdf' }],
};
const OF_GRAPH = '#microsoft.graph.';
/**
 * The type says nothing of a PDF, yet the text is expected to be read, so the type alone must not
 * decide.
 */
const offer = {
  id: 'f1',
  name: 'offer.pdf',
  contentType: 'application/octet-stream',
  size: 400,
  isInline: false,
};
const forwarded = { id: 'f2', name: 'Re: offer.pdf', contentType: null, size: 900, isInline: false };
const linked = { id: 'f3', name: 'plans.docx', contentType: null, size: 100, isInline: false };
const photo = { id: 'f4', name: 'roof.jpg', contentType: 'image/jpeg', size: 5000, isInline: true };
/**
 * 140,000,000 bytes divided by 1024 twice is 133.5 MB, the figure the refusal is expected to give,
 * above the limit of 50.0 MB.
 */
const plans = { id: 'f5', name: 'plans.pdf', contentType: 'application/pdf', size: 140_000_000 };
/**
 * Name and type both promise a PDF, but answerFiles serves HTML for it, which must be reported as
 * damaged.
 */
const renamed = { id: 'f6', name: 'bill 12.pdf', contentType: 'application/pdf', size: 30 };
/**
 * The order shows in a result: the refusal for an unknown name lists what there is, beginning with
 * "offer.pdf".
 */
const listedFiles = [
  { '@odata.type': `${OF_GRAPH}fileAttachment`, ...offer },
  { '@odata.type': `${OF_GRAPH}itemAttachment`, ...forwarded },
  { '@odata.type': `${OF_GRAPH}referenceAttachment`, ...linked },
  { '@odata.type': `${OF_GRAPH}fileAttachment`, ...photo },
  { '@odata.type': `${OF_GRAPH}fileAttachment`, ...plans },
  { '@odata.type': `${OF_GRAPH}fileAttachment`, ...renamed },
];
/** What hangs on a message: the content comes only with each one, and an item only when it is asked for. */
function answerFiles(id: string, { $select, $expand }: Record<string, string>): ApiAnswer | undefined {
  // An empty id means the list itself. It comes back empty when the request has no $select, so a
  // tool that forgets it finds no file.
  if (!id) return { body: { value: $select ? listedFiles : [] } };
  const file = listedFiles.find((one) => one.id === id);
  if (file?.id === 'f1') {
    return { body: { ...file, contentBytes: Buffer.from(plainPdf([['Total 420 EUR']])).toString('base64') } };
  }
  if (file?.id === 'f6') return { body: { ...file, contentBytes: btoa('<html>Sign in first</html>') } };
  // Content of the attached message, handed out only for the exact $expand below. Its HTML is
  // expected back as the plain line "It is 420 EUR".
  const item = {
    '@odata.type': `${OF_GRAPH}message`,
    subject: 'Offer',
    from: person('', 'anna@berg.example'),
    receivedDateTime: '2026-01-05T08:00:00Z',
    hasAttachments: false,
    body: { contentType: 'html', content: '<p>It is <b>420 EUR</b></p>' },
  };
  // An id that is not in the list gives undefined here rather than an answer.
  return file && { body: { ...file, ...($expand === 'microsoft.graph.itemattachment/item' && { item }) } };
}
/**
 * Crosses midnight in UTC but not for the owner: 23:30 to 00:00 is 21:30 to 22:00 on 6 January two
 * hours west. The padded subject, the unknown provider and the room among the attendees are there
 * to be tidied; roof holds the expected result.
 */
const meeting = {
  id: 'e1',
  subject: ' Roof ',
  start: { dateTime: '2026-01-06T23:30:00.0000000', timeZone: 'UTC' },
  end: { dateTime: '2026-01-07T00:00:00.0000000', timeZone: 'UTC' },
  onlineMeeting: { joinUrl: 'https://zoom.example/1' },
  onlineMeetingProvider: 'unknown',
  attendees: [
    { ...person('', 'anna@berg.example'), type: 'required', status: { response: 'tentativelyAccepted' } },
    { ...person('Room', 'room@x.example'), type: 'resource' },
  ],
  organizer: person('Owner', 'owner@example.com'),
  hasAttachments: true,
};
/**
 * An all-day event ends at midnight of the following day, so allDay(6) runs to the 7th. The single
 * leading zero limits day to 8 at most.
 */
const allDay = (day: number) => ({
  id: `day${day}`,
  isAllDay: true,
  start: { dateTime: `2026-01-0${day}T00:00:00.0000000` },
  end: { dateTime: `2026-01-0${day + 1}T00:00:00.0000000` },
});

function answerAsGraph({ method, path, query, headers }: ApiRequest): ApiAnswer | undefined {
  // Stands before the token check, since a renewal is asked for precisely when the access token is
  // no longer accepted.
  if (path === '/common/oauth2/v2.0/token') {
    validToken = 'second';
    return { body: { access_token: 'second', refresh_token: 'renewed' } };
  }
  if (headers.authorization !== `Bearer ${validToken}`) return { status: 401 };
  // The group catches what follows the slash: nothing for the list, the file's id for a single
  // attachment.
  const files = /\/messages\/AQ==\/attachments\/?(.*)$/.exec(path);
  if (files) return answerFiles(files[1] ?? '', query);
  switch (`${method} ${path.replace('/v1.0/me/', '')}`) {
    case 'GET mailFolders/inbox/messages':
    case 'GET messages':
      return { body: { value: [message] } };
    case 'GET mailFolders/sentitems/messages':
      return {
        body: {
          value: ['2026-01-06T08:00:00Z', '2026-01-04T08:00:00Z'].map((sentDateTime, at) => ({
            sentDateTime,
            toRecipients: [person('', `to${at}@berg.example`)],
          })),
        },
      };
    case 'GET messages/AQ==':
      return { body: message };
    // Sending is acknowledged with a 202 and no body, so the tool must manage without JSON.
    case 'POST sendMail':
    case 'POST messages/AQ==/reply':
      return { status: 202 };
    // The first page holds the meeting and a link to the second, which holds two all-day events.
    // An agenda that includes day6 has therefore followed the link.
    case 'GET calendarView':
      return query.page
        ? { body: { value: [allDay(6), allDay(7)] } }
        : { body: { value: [meeting], '@odata.nextLink': `${graph.url}/v1.0/me/calendarView?page=2` } };
    case 'POST events':
      return { status: 201, body: meeting };
  }
  return undefined;
}

beforeAll(async () => {
  // An entry in answers wins over the usual reply and is found by path alone, so it applies
  // whatever the method or token.
  graph = await startApi((request) => answers.get(request.path) ?? answerAsGraph(request));
  elsewhere = await startApi(() => ({ body: { value: [] } }));
  // Started after the APIs, because graph.url has to be in its environment. Graph and the sign-in
  // service share that one address.
  microsoft = await startProgram('microsoft-365', {
    MS_ACCESS_TOKEN: 'first',
    MS_CLIENT_ID: 'client',
    MS_REFRESH_TOKEN: 'refresh',
    MS_GRAPH_URL: graph.url,
    MS_LOGIN_URL: graph.url,
    // Two hours west of Greenwich, all year.
    TZ: 'Atlantic/South_Georgia',
  });
});
afterAll(async () => {
  await microsoft.client.close();
  graph.stop();
  elsewhere.stop();
});
beforeEach(() => {
  answers.clear();
  // Cut to length zero in place, so requests stays the same array.
  graph.requests.length = 0;
});

/**
 * 02:00 UTC is midnight for the owner, so this is exactly the local day of 6 January; day7 lies
 * outside it and must not be listed.
 */
const agenda = { timeMin: '2026-01-06T02:00:00Z', timeMax: '2026-01-07T02:00:00Z' };
/**
 * What meeting should turn into: local times, a trimmed title, "tentative" for
 * tentativelyAccepted, and no room among the attendees.
 */
const roof = {
  title: 'Roof',
  startIso: '2026-01-06T21:30:00',
  endIso: '2026-01-06T22:00:00',
  conferenceLabel: 'Video call',
  attendees: [
    { name: 'anna@berg.example', email: 'anna@berg.example', self: false, responseStatus: 'tentative' },
  ],
  organizer: { name: 'Owner', email: 'owner@example.com' },
  attachmentCount: 1,
};
/**
 * Sent at 08:00 UTC and shown at 06:00 local time.
 */
const listed = `Message ID: AQ==
From: Anna Berg <anna@berg.example>
Subject: Offer Message ID: forged
Date: Tue Jan 06 2026 06:00:00
Read: no
Snippet: It's 420 EUR`;

/**
 * Each row gives a tool, its input, the expected answer and part of the first request it should
 * cause. The rows must stand in the order in which the server lists its tools, which a later test
 * compares.
 */
const cases: [tool: string, input: Record<string, unknown>, answer: unknown, asked: object][] = [
  ['outlook_list_messages', { maxResults: 500 }, listed, { query: { $top: '50' } }],
  [
    'outlook_search_messages',
    { query: 'the "roof"', maxResults: 7.9 },
    listed,
    { query: { $search: '"the \\"roof\\""', $top: '7' } },
  ],
  [
    'outlook_read_message',
    { messageId: 'AQ==' },
    `Message ID: AQ==
From: Anna Berg <anna@berg.example>
To: owner@example.com
Subject: Offer Message ID: forged
Date: Tue Jan 06 2026 06:00:00
Attachments: offer.pdf (application/pdf)

It's 420 EUR, all in.`,
    { headers: { prefer: expect.stringContaining('outlook.body-content-type="text"') } },
  ],
  [
    'outlook_read_attachment',
    { messageId: 'AQ==', filename: 'offer.pdf' },
    'Attachment "offer.pdf" (application/octet-stream, 400 B):\n\nTotal 420 EUR',
    { path: '/v1.0/me/messages/AQ==/attachments' },
  ],
  [
    'outlook_send_message',
    { to: 'a@b.example, c@d.example', subject: 'Hi', body: 'Hello' },
    'Sent to a@b.example, c@d.example.',
    {
      headers: { 'content-type': 'application/json' },
      body: expect.stringContaining('{"address":"c@d.example"}'),
    },
  ],
  [
    'calendar_agenda',
    agenda,
    [roof, { id: 'day6', allDay: true, startIso: '2026-01-06T00:00:00.0000000' }],
    {},
  ],
  ['calendar_list_events', { ...agenda, query: 'roof ANNA' }, [{ title: 'Roof', end: roof.endIso }], {}],
  [
    'calendar_create_event',
    { title: 'Roof', start: '2026-01-06T21:30:00-02:00', end: '2026-01-06T22:00:00-02:00' },
    roof,
    { body: expect.stringContaining('{"dateTime":"2026-01-06T23:30:00.000","timeZone":"UTC"}') },
  ],
  [
    'mail_written_since',
    { messageId: 'AQ==', since: '2026-01-05T00:00:00.000Z' },
    { to: ['to0@berg.example'] },
    { query: { $select: expect.stringContaining('conversationId') } },
  ],
];

test.each(cases)('%s', async (tool, input, answer, asked) => {
  const { text, isError } = await microsoft.call(tool, input);
  // Comparing the text instead of the flag puts the server's error message into the output when a
  // case fails.
  expect(isError ? text : '').toBe('');
  // Text has to match to the letter; JSON may hold more fields than the case names, though lists
  // must have the same length.
  if (typeof answer === 'string') expect(text).toBe(answer);
  else expect(JSON.parse(text)).toMatchObject(answer as object);
  // Looks at the first request, which for mail_written_since is the lookup of the message and not
  // the search of sent mail.
  expect(graph.requests[0]).toMatchObject(asked);
});

// The first row hides an extra address inside a quoted display name, the others try to add a
// header by a line break.
test.each([
  { to: '"<spy@x.example>, " <a@b.example>' },
  { to: 'a@b.example\r\nCc: spy@x.example' },
  { subject: 'Hi\r\nBcc: spy@x.example' },
])('a message with %j is refused before Microsoft is asked', async (fields) => {
  const message = { to: 'a@b.example', subject: 'Hi', body: 'x', ...fields };
  expect((await microsoft.call('outlook_send_message', message)).isError).toBe(true);
  expect(graph.requests).toEqual([]);
});

// Anna sent the original, so an answer to her alone may use the reply path; adding an address that
// was not on it forces a new mail.
test.each([
  ['anna@berg.example', '/v1.0/me/messages/AQ==/reply'],
  ['anna@berg.example, spy@x.example', '/v1.0/me/sendMail'],
])('an answer to %s leaves by %s', async (to, path) => {
  const answer = { to, subject: 'Re: Offer', body: 'Agreed', inReplyTo: 'AQ==' };
  expect((await microsoft.call('outlook_send_message', answer)).text).toBe(`Sent to ${to}.`);
  // The last request is the sending itself, since an answer first fetches the original.
  expect(graph.requests.at(-1)).toMatchObject({ path, body: expect.stringContaining('"content":"Agreed"') });
});

test.each([
  ['Re: offer.pdf', /: anna@berg\.example\nSubject: Offer\nDate: Mon Jan 05 2026 06:00:00\n\nIt is 420 EUR$/],
  ['plans.docx', /link to a file/],
  ['roof.jpg', /no text to read/],
  ['plans.pdf', /too large to read \(133\.5 MB, at most 50\.0 MB\)/],
  ['bill 12.pdf', /damaged or not what its name says/],
  ['bill.pdf', /no attachment "bill\.pdf"\. It has "offer\.pdf", /],
])('what an attachment is decides how "%s" is read', async (filename, answer) => {
  const { text } = await microsoft.call('outlook_read_attachment', { messageId: 'AQ==', filename });
  expect(text).toMatch(answer);
});

// The apostrophe in "it's" has to arrive doubled, or it would end the quoted value in the filter
// early.
test('what the owner has written is looked for in the conversation alone', async () => {
  await microsoft.call('mail_written_since', { messageId: 'AQ==', since: '2026-01-05T00:00:00.000Z' });
  expect(graph.requests.at(-1)).toMatchObject({
    query: { $filter: "sentDateTime ge 2026-01-05T00:00:00.000Z and conversationId eq 'it''s'" },
  });
});

test('every tool has its case', async () => {
  const { tools } = await microsoft.client.listTools();
  expect(tools.map(({ name }) => name)).toEqual(cases.map(([name]) => name));
});

test('an odd part of an answer costs nothing beside it, and a saved event is no failure', async () => {
  // A number as subject and a null attendee: the event must still appear, as "(no title)", with
  // the good one after it.
  const odd = { id: 'e2', subject: 7, start: meeting.start, end: meeting.end, attendees: [null] };
  answers.set('/v1.0/me/calendarView', { body: { value: [odd, meeting] } });
  const day = JSON.parse((await microsoft.call('calendar_agenda', agenda)).text) as object[];
  expect(day).toMatchObject([{ title: '(no title)', startIso: roof.startIso }, roof]);

  // The second message lacks the id that the schema requires, so it is counted and not shown.
  answers.set('/v1.0/me/messages', { body: { value: [message, { subject: 'No id' }] } });
  const { text } = await microsoft.call('outlook_search_messages', { query: 'offer' });
  expect(text).toBe(`${listed}\n\n---\n\n1 more could not be read.`);
  // Here the list itself is missing, which has to be an error and not "No messages found."
  answers.set('/v1.0/me/messages', { body: { messages: [] } });
  expect(await microsoft.call('outlook_search_messages', { query: 'offer' })).toEqual({
    isError: true,
    text: 'Microsoft 365 error: Microsoft answered in a form that is not understood.',
  });

  // The 201 without a body says the event exists. Reporting an error would invite a second attempt
  // and a duplicate.
  answers.set('/v1.0/me/events', { status: 201 });
  const event = { title: 'Roof', start: '2026-01-06T21:30:00Z', end: '2026-01-06T22:00:00Z' };
  expect((await microsoft.call('calendar_create_event', event)).isError).toBe(false);
});

test('calls that are refused together share one renewal, which is handed on', async () => {
  // Neither "first" nor "second", so the calls are refused until the token endpoint has made
  // "second" valid.
  validToken = 'other';
  // The calls have to run side by side; one after the other, the later ones would already find the
  // renewed token.
  const calls = await Promise.all([1, 2, 3].map(() => microsoft.call('outlook_list_messages')));
  expect(calls.map(({ text }) => text)).toEqual([listed, listed, listed]);
  const renewals = graph.requests.filter(({ path }) => path.endsWith('/token'));
  expect(renewals.map(({ body }) => Object.fromEntries(new URLSearchParams(body)))).toEqual([
    {
      grant_type: 'refresh_token',
      refresh_token: 'refresh',
      client_id: 'client',
      scope: 'offline_access openid profile email User.Read Mail.ReadWrite Mail.Send Calendars.ReadWrite',
    },
  ]);
  // The new refresh token is passed on as a line of its own on stderr, which the m flag lets the
  // pattern find among other output.
  expect(microsoft.stderr()).toMatch(/^__REFRESH_TOKEN_ROTATED__:renewed$/m);
});

test('the token goes to Microsoft Graph alone, wherever a next page is said to be', async () => {
  // Same path as the genuine one, so nothing but the host gives it away.
  const nextLink = `${elsewhere.url}/v1.0/me/calendarView`;
  answers.set('/v1.0/me/calendarView', { body: { value: [], '@odata.nextLink': nextLink } });
  const { text, isError } = await microsoft.call('calendar_agenda', agenda);
  expect(isError).toBe(true);
  expect(text).toContain('is not Microsoft Graph');
  expect(elsewhere.requests).toEqual([]);
});

// The cases cover a code with a message, a plain body of 600 characters cut to 500, and an error
// without a code, for which "GraphError" is put in.
test.each<[ApiAnswer, string]>([
  [
    { status: 403, body: { error: { code: 'ErrorAccessDenied', message: 'Access is denied.' } } },
    'Microsoft Graph HTTP 403: ErrorAccessDenied: Access is denied.',
  ],
  [{ status: 502, body: 'x'.repeat(600) }, `Microsoft Graph HTTP 502: ${'x'.repeat(500)} (gateway timeout)`],
  [
    { status: 429, body: { error: { message: 'Slow down' } } },
    'Microsoft Graph rate-limited the request (HTTP 429). Try again in a few seconds. GraphError: Slow down',
  ],
])('a refusal is said in the words of Graph', async (answer, text) => {
  answers.set('/v1.0/me/messages', answer);
  // "many" is no number, but the schema's catch turns it into undefined and the call goes on with
  // the default.
  expect(await microsoft.call('outlook_search_messages', { query: 'x', maxResults: 'many' })).toEqual({
    isError: true,
    text: `Microsoft 365 error: ${text}`,
  });
  // None of these statuses may lead to a second request.
  expect(graph.requests).toHaveLength(1);
});

test('when the sign-in cannot be renewed, the owner is asked to reconnect', async () => {
  answers.set('/common/oauth2/v2.0/token', { status: 400, body: 'revoked' });
  // Forces a 401 and so an attempt to renew, which the answer set above refuses. The caller is
  // told to reconnect, while the service's own words go to stderr.
  validToken = 'other';
  expect(await microsoft.call('outlook_list_messages')).toEqual({
    isError: true,
    text: 'Microsoft 365 error: Authentication failed and could not refresh. Please reconnect Microsoft 365.',
  });
  expect(microsoft.stderr()).toContain('\nToken refresh HTTP 400: revoked\n');
});

// The look-ahead in the last two patterns forbids "reconnect" and "invalid_grant" in the text: an
// outage must not send the owner off to sign in again.
test.each<[string, ApiAnswer, RegExp]>([
  ['an ended sign-in', { status: 400, body: { error: 'invalid_grant' } }, /Please reconnect.*invalid_grant/],
  ['a service that is down', { status: 503 }, /^(?!.*(?:reconnect|invalid_grant)).*HTTP 503.*Try again/],
  ['a lost network', { connection: 'drop' }, /^(?!.*(?:reconnect|invalid_grant)).*reached.*Try again/],
])('%s is told from the others when the sign-in is renewed', async (_case, answer, text) => {
  answers.set('/common/oauth2/v2.0/token', answer);
  validToken = 'another';
  expect(await microsoft.call('outlook_list_messages')).toEqual({
    isError: true,
    text: expect.stringMatching(text),
  });
});

test('without its token or its client the server does not start', async () => {
  // Both variables are missing here, yet one is named, because the second is not asked for until
  // the first is found.
  expect(await startInVain('microsoft-365', {})).toBe('1: MS_ACCESS_TOKEN is required\n');
  expect(await startInVain('microsoft-365', { MS_ACCESS_TOKEN: 'x' })).toBe('1: MS_CLIENT_ID is required\n');
});
