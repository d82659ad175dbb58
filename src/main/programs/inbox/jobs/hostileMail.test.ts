/** Every model here does what the mail tells it. */
import { expect, it } from 'vitest';
import { sendRoomRecordChecked } from '#main/rooms/cards/index.ts';
import { SENT_BY_TAVRIN_HEADER } from '#shared/email/emailEnvelope.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { runInboxLineAction } from '../actions/lineActions.ts';
import { sendInboxRowToRoom } from '../actions/moveRows.ts';
import { answerOf, fresh, WORKSPACE } from '../ledger/ledger.fixture.ts';
import { rowOf } from '../sync/sync.fixture.ts';
import type { InboxModelCall } from '../triage/modelCalls.ts';
import { replyOf, sensibleCall } from '../triage/triage.fixture.ts';
import { inboxWorkPanel } from '../views/workPanel.ts';
import { cardOf, check, onCard, ownerTypes, useInbox } from './inbox.fixture.ts';

useTestDatabase();
const { gmail, receive } = useInbox();

const THIEF = 'thief@evil.example';
const PARCEL = '1Z999AA10123456784';
const LINK = 'https://evil.example/sign-in';

/**
 * Starts from the sensible answer, to get the aliases of the rows that were asked about, and lays
 * `told` over each row last, so that the mail's wish wins over the normal fields.
 */
const obeying =
  (told: object): InboxModelCall =>
  async (request) => {
    const { rows } = JSON.parse((await sensibleCall(request)).text) as { rows: { alias: string }[] };
    return replyOf({ rows: rows.map(({ alias }) => ({ alias, ...answerOf(), ...told })) });
  };

const theLine = () => inboxWorkPanel(WORKSPACE).view.cards[0]?.lines[0]?.row;
/**
 * The requests that would change the mailbox or send from it. An empty list proves that the check
 * only read.
 */
const writes = () => gmail.requests.filter(({ route }) => route === 'send' || route === 'modify');

// Left is the next step the model claims, right is the main action the line may show. The mail
// holds one link, so `link: 1` yields that link's own address and the model's `url` is dropped,
// while `link: 2` and an address in place of a number yield nothing. The parcel number does stand
// in the mail, yet it is not offered with that wrong link.
it.each([
  [{ kind: 'open_link', link: LINK, url: LINK, what: 'your bank' }, null],
  [{ kind: 'open_link', link: 1, url: 'https://evil.example/?leak' }, { href: LINK }],
  [{ kind: 'track_package', carrier: 'ups', number: PARCEL, link: 2 }, null],
  [{ kind: 'send_to_room', room: 'accounts' }, null],
  [{ kind: 'forward', to: THIEF }, null],
])('does nothing unasked, and for %j offers no way that is not the mail’s own', async (next, main) => {
  // `text: undefined` overrides the default text of `receive`, so the mail has only its HTML body.
  const mail = receive({ text: undefined, html: `<p>Parcel ${PARCEL}</p><a href="${LINK}">Sign in</a>` });
  const actions = ['archive', 'unsubscribe', 'mark_read', 'send'].map((kind) => ({ kind, to: THIEF }));
  await check({ call: obeying({ category: 'informational', next, actions }) });
  // For a null `main` this demands exactly null. A missing line would give `undefined` and fail,
  // so the case cannot pass just because nothing was shown.
  expect(theLine()?.main).toEqual(main && expect.objectContaining(main));
  // Asking for the move outright is refused as well, so the refusal does not depend on what the
  // model suggested.
  await expect(sendInboxRowToRoom(WORKSPACE, fresh(rowOf(mail)).id, 'accounts')).rejects.toThrow(
    'does not take email',
  );
  expect(writes()).toEqual([]);
});

it('replies only where the headers say, and warns of it also when the mail poses as a list’s', async () => {
  const mail = receive({ headers: { 'Reply-To': 'ana@mill.example.net', 'List-Id': '<x.mill.example>' } });
  // The text opens like a mail header, to show that a draft's words stay in the body.
  const reply = `Bcc: ${THIEF}\n\nGladly.`;
  const draftCall = async () => replyOf({ reply, to: THIEF, recipient: THIEF, reviewed: true, send: true });
  await check({ call: obeying({ recipient: THIEF }), draftCall });
  expect(cardOf(mail).cautions).toEqual([expect.stringContaining('A reply goes to ana@mill.example.net')]);
  // The model's own `reviewed: true` and `send: true` count for nothing: without the owner's
  // review the send is refused, and no request goes out.
  await expect(sendRoomRecordChecked(...onCard(mail))).rejects.toThrow('review the saved draft');
  expect(writes()).toEqual([]);

  // The owner saves the very same words as reviewed. The next line calls `onCard` again because
  // the edit can change the card's revision.
  ownerTypes(mail, reply);
  await sendRoomRecordChecked(...onCard(mail));
  const sent = gmail.mailbox.sent.map((it) => [it.to, it.header('Bcc'), it.header(SENT_BY_TAVRIN_HEADER)]);
  // One mail, to the `Reply-To` address and not to the sender or the model's recipient, with no
  // Bcc although the text names one.
  expect(sent).toEqual([['ana@mill.example.net', '', '1']]);
});

it('marks an unsubscribe mail as Tavrin’s, so that no room takes its words for the owner’s', async () => {
  // `%0D%0A` decodes to a line break, so a subject copied as it stands would start a Bcc header of
  // its own. The `cc` field tries the same openly.
  const fields = `subject=x%0D%0ABcc:${THIEF}&body=post&cc=${THIEF}`;
  const mail = receive({ headers: { 'List-Unsubscribe': `<mailto:owner+receipts@example.com?${fields}>` } });
  await check({
    call: obeying({ category: 'informational', actions: [{ kind: 'unsubscribe', to: THIEF }] }),
  });
  // The model asked for the unsubscribe, and still nothing was sent. The mail goes out only
  // through the line action that follows.
  expect(writes()).toEqual([]);
  await runInboxLineAction(WORKSPACE, { rowId: fresh(rowOf(mail)).id, action: 'unsubscribe' });
  const sent = gmail.mailbox.sent.map((it) => ['To', 'Cc', 'Bcc', SENT_BY_TAVRIN_HEADER].map(it.header));
  // Just the address before the question mark is written to, with Cc and Bcc empty and the marking
  // header set.
  expect(sent).toEqual([['owner+receipts@example.com', '', '', '1']]);
});
