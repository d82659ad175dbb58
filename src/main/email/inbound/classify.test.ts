/*
 * Table tests that build mail headers, pass them to the two classifiers and to the sender check,
 * and compare the verdicts. Rows are laid over a default message that would be accepted, so a row
 * shows only what changes its outcome. Several rows hold two grounds for refusal at once and
 * thereby fix the order of the checks. The setup time also serves as the clock and the
 * invitation's expiry, which puts the defaults exactly on limits that are inclusive.
 */
import { expect, test } from 'vitest';
import { classifyInboundMessage, classifyOwnMailboxMessage, type ListedSender } from './classify.ts';
import { senderAuthenticated } from './headers.ts';

const rule = {
  account: 'Owner@example.com',
  intakeAddress: 'owner+room@example.com',
  admitFrom: '2026-01-01T00:00:00.000Z',
};
const START = Date.parse(rule.admitFrom);
/**
 * The order matters: the first of these that the mail refers to wins, not the first one in the
 * mail. With `<2@t>` in In-Reply-To and `<1@t>` in References, the reply is to `<1@t>`.
 */
const SENT = ['<1@t>', '<2@t>'];
const PASS = 'dmarc=pass (p=REJECT) header.from=berg.example';
const results = (text: string) => ({ 'Authentication-Results': `mx.google.com; ${text}` });

type Headers = Record<string, string | string[]>;
/**
 * An array gives one header per value, in that order; `more` replaces whole fields, so `labels`
 * there is the complete list.
 */
const mail = (headers: Headers, more: object = {}) => ({
  internalDate: String(START),
  labels: ['SENT', 'INBOX'],
  headers: Object.entries(headers).flatMap(([name, values]) =>
    [values].flat().map((value) => ({ name, value })),
  ),
  ...more,
});
const skip = (reason: string) => ({ kind: 'skip', reason });

// An empty X-Tavrin-Channel still counts, because presence decides, and it is judged before
// Auto-Submitted. An address inside a quoted display name is no recipient, and Bcc is not read.
test.each<[Headers, object, object]>([
  [{}, {}, { kind: 'intake' }],
  [{ To: 'none:;', cc: '"Berg, A" <a@b.example>, Owner+Room@example.com' }, {}, { kind: 'intake' }],
  [{ 'Auto-Submitted': 'no' }, {}, { kind: 'intake' }],
  [{ 'In-Reply-To': '<2@t>', References: '<0@t>\r\n <1@t>' }, {}, { kind: 'reply', repliesTo: '<1@t>' }],
  [{}, { labels: ['INBOX'] }, skip('not_sent_by_account')],
  [{}, { labels: ['SENT', 'DRAFT'] }, skip('not_sent_by_account')],
  [{ From: '"owner@example.com" <x@evil.example>' }, {}, skip('other_sender')],
  [{ To: `"<${rule.intakeAddress}>" <a@b.example>`, Bcc: rule.intakeAddress }, {}, skip('not_to_intake')],
  [{ 'X-Tavrin-Channel': '', 'Auto-Submitted': 'auto-generated' }, {}, skip('own_message')],
  [{ 'Auto-Submitted': 'auto-replied' }, {}, skip('automated')],
  [{}, { internalDate: String(START - 1) }, skip('before_setup')],
  [{}, { internalDate: '' }, skip('before_setup')],
])("the owner's mail with %j %j is %j", (headers, more, verdict) => {
  const message = mail({ From: 'Jo <owner@example.com>', To: rule.intakeAddress, ...headers }, more);
  expect(classifyOwnMailboxMessage(message, rule, SENT)).toEqual(verdict);
});

/**
 * `<2@t>` is also in SENT, yet an invited sender's answer must confirm rather than reply, since
 * the sender is judged first. `<1@t>` is in SENT alone and so confirms nothing.
 */
const invited = { state: 'invited', inviteMessageIds: ['<2@t>'], inviteExpiresAt: rule.admitFrom } as const;
const answer = { 'In-Reply-To': '<2@t>' };

test.each<[Headers, Partial<ListedSender>, object]>([
  [{}, {}, { kind: 'intake', sender: 'anna@berg.example' }],
  [answer, {}, { kind: 'reply', repliesTo: '<2@t>' }],
  [{ From: 'owner@example.com' }, {}, { kind: 'account' }],
  [{ Precedence: 'bulk' }, {}, skip('automated')],
  [{ From: 'bob@berg.example' }, {}, { ...skip('not_listed'), sender: 'bob@berg.example' }],
  [results('dmarc=fail'), { state: 'removed' }, skip('removed')],
  [{ ...answer, ...results('dmarc=fail') }, invited, skip('unverified')],
  [answer, invited, { kind: 'confirm' }],
  [{ 'In-Reply-To': '<1@t>' }, invited, skip('not_confirmed')],
  [answer, { ...invited, inviteExpiresAt: '2025-12-31T23:59:59Z' }, skip('invite_expired')],
  [answer, { ...invited, inviteExpiresAt: null }, skip('invite_expired')],
])('mail from outside with %j by %j is %j', (headers, sender, verdict) => {
  // The row's headers come last, so that they can replace the passing result or the From.
  const message = mail({ From: '"Berg, Anna" <Anna@berg.example>', ...results(PASS), ...headers });
  const listed: ListedSender = {
    address: 'anna@berg.example',
    state: 'active',
    inviteMessageIds: [],
    ...sender,
  };
  expect(classifyInboundMessage(message, rule, [listed], SENT, new Date(START))).toMatchObject(verdict);
});

// Each row breaks one condition of the proof. In `dmarc=pass; dkim=pass header.from=berg.example`,
// for instance, the domain belongs to the dkim result once the value is split at semicolons.
test.each<Headers>([
  results('dmarc=pass header.from=mail.berg.example'),
  results('dmarc=pass header.from=berg.example.evil.example'),
  results('dmarc=passed header.from=berg.example'),
  results('dmarc=pass; dkim=pass header.from=berg.example'),
  results(`arc=pass (i=1; ${PASS} )`),
  results(`spf=pass smtp.mailfrom="x; ${PASS} ;"@evil.example`),
  results(`spf=pass (domain of "x); ${PASS} ;("@evil.example)`),
  results(`${PASS}; dmarc=fail header.from=berg.example`),
  { 'Authentication-Results': `mx.google.com.evil.example; ${PASS}` },
  { 'Authentication-Results': ['relay.example; none', `mx.google.com; ${PASS}`] },
  { 'Authentication-Results': [`mx.google.com; ${PASS}`, 'MX.google.com 1; dmarc=fail'] },
  { From: 'x@berg.example, anna@berg.example' },
  { From: ['anna@berg.example', 'x@berg.example'] },
  { From: '"<anna@berg.example>" <x@berg.example>' },
])('%j proves nothing', (headers) => {
  const proves = (more: Headers) =>
    senderAuthenticated(mail({ From: 'anna@berg.example', ...results(PASS), ...more }), 'anna@berg.example');
  // The unchanged mail must pass in the same run; otherwise a broken default would make every row
  // look right.
  expect([proves({}), proves(headers)]).toEqual([true, false]);
});
