/*
 * Sends a reply to a reviewed Gmail thread, and can later look for one whose delivery stayed
 * unclear. replyToCheckedGmail reads the thread anew, compares it with the reviewed snapshot and
 * sends only when they agree. Its result separates failures before the send from doubt after it,
 * and findCheckedReply settles that doubt by searching the thread, without sending anything.
 */
import { isOneLine } from '#shared/emailAddresses.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { toEncodedWord } from '#shared/email/encodedWords.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { conversationOf, ME, type Gmail } from './messages.ts';
import { readGmailSnapshot } from './readGmailSnapshot.ts';
import { sendPlainText } from './sendPlainText.ts';
import { fromAddress } from './threadFacts.ts';

/**
 * 'not_sent' is answered only before the send is tried. 'unconfirmed' means the message may have
 * gone out, so it must not be treated as leave to send again.
 */
export type CheckedReply =
  | { status: 'sent'; messageId: string; threadId: string }
  | { status: 'not_sent' | 'unconfirmed'; error: string };

const notSent = (error: string): CheckedReply => ({ status: 'not_sent', error });
const unconfirmed = (error: string): CheckedReply => ({ status: 'unconfirmed', error });

const NEEDS_REVIEW = "This sender's reply address needs manual review in Gmail.";
const COMPARED = ['account', 'threadId', 'messageId', 'recipient', 'subject', 'rfcMessageId'] as const;

/** Answers a thread only while it is what the owner reviewed. Whatever happens, nothing is sent twice. */
export async function replyToCheckedGmail(
  gmail: Gmail,
  expected: GmailSnapshot,
  body: string,
): Promise<CheckedReply> {
  if (!expected.recipient) return notSent(NEEDS_REVIEW);
  // A failed read becomes null and ends as 'not_sent', since nothing has gone out yet.
  const current = await readGmailSnapshot(gmail, expected.messageId).catch(() => null);
  if (!current) {
    return notSent('Could not verify the current account and thread. Reconnect or refresh before sending.');
  }
  // A snapshot without a contentVersion skips this one comparison. The fields in COMPARED are
  // still checked, and a newer message in the thread shows there as another messageId.
  const isNewContent = expected.contentVersion && expected.contentVersion !== current.contentVersion;
  if (isNewContent || COMPARED.some((field) => expected[field] !== current[field])) {
    return notSent('The account or thread changed. Refresh the result and review a new draft.');
  }
  const { recipient, subject, rfcMessageId, threadId } = current;
  if (!recipient) return notSent(NEEDS_REVIEW);
  // Both values go into header lines, where a line break would begin a new header. Joining them
  // lets one test cover both.
  if (!body.trim() || !isOneLine(subject + rfcMessageId)) {
    return notSent('Invalid reply body or subject.');
  }

  // "Lunch" becomes "Re: Lunch", while "RE: Lunch" stays as it is. An empty rfcMessageId spreads
  // to nothing, so the two threading headers are left out.
  const headers = {
    To: recipient,
    Subject: toEncodedWord(/^re:/i.test(subject) ? subject : `Re: ${subject}`),
    ...(rfcMessageId && { 'In-Reply-To': rfcMessageId, References: rfcMessageId }),
  };
  // From here on no path may answer 'not_sent': an error can arrive after Gmail accepted the
  // message.
  try {
    const sent = await sendPlainText(gmail, headers, body, { threadId });
    if (sent.id && sent.threadId === threadId) return { status: 'sent', messageId: sent.id, threadId };
  } catch {
    return unconfirmed(
      'Delivery could not be confirmed. Check Sent in Gmail; this result will not retry automatically.',
    );
  }
  return unconfirmed(
    'Gmail did not return a matching delivery receipt. Check Sent in Gmail before taking another action.',
  );
}

export type FoundReply = { status: 'found'; messageId: string; threadId: string } | { status: 'not_found' };

/** Looks for the answer to a reviewed thread whose delivery was never confirmed. */
export async function findCheckedReply(gmail: Gmail, expected: GmailSnapshot): Promise<FoundReply> {
  const { account, threadId, messageId, rfcMessageId } = expected;
  const { data: profile } = await gmail.users.getProfile(ME);
  const owner = account.toLowerCase();
  if (profile.emailAddress?.toLowerCase() !== owner) throw new Error('The connected Gmail account changed.');
  // Without a Message-ID no reply can be tied to the reviewed message.
  if (!rfcMessageId.trim()) return { status: 'not_found' };

  const { data: thread } = await gmail.users.threads.get({
    ...ME,
    id: threadId,
    format: 'metadata',
    metadataHeaders: ['From', 'In-Reply-To', 'References'],
  });
  // The header text is split into whole ids, so an id that merely contains the wanted one does not
  // match. Drafts are already left out by conversationOf, and the oldest match wins.
  const reply = conversationOf(thread).find(
    ({ id, payload }) =>
      id !== messageId &&
      fromAddress(headerOf(payload, 'From')) === owner &&
      `${headerOf(payload, 'In-Reply-To')} ${headerOf(payload, 'References')}`
        .split(/\s+/)
        .includes(rfcMessageId),
  );
  return reply?.id ? { status: 'found', messageId: reply.id, threadId } : { status: 'not_found' };
}
