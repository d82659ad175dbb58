/*
 * Derives plain facts about a Gmail thread from its headers and labels, without any request.
 * plainReplyAddress is strict and answers empty on doubt, whereas fromAddress takes what it finds,
 * for comparing senders. deriveFacts uses that comparison to split the owner's messages from the
 * others, and describes the newest one from somebody else.
 */
import { isEmailAddress, isOneLine } from '#shared/emailAddresses.ts';
import type { CalendarInvite } from '#shared/email/calendarInvite.ts';
import type { GmailFacts } from '#shared/email/gmailSnapshot.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';
import { receivedIso, type GmailMessage } from './messages.ts';

export const CATEGORY_LABELS: Readonly<Record<string, string>> = {
  CATEGORY_PROMOTIONS: 'promotions',
  CATEGORY_SOCIAL: 'social',
  CATEGORY_FORUMS: 'forums',
  CATEGORY_UPDATES: 'updates',
  CATEGORY_PERSONAL: 'personal',
};

/** The address of a From header in lower case, taken as it stands. */
export const fromAddress = (from: string): string =>
  (/<([^<>]*)>/.exec(from)?.[1] ?? from).trim().toLowerCase();

/** Where an answer may go by itself; empty when the header leaves any doubt. */
export function plainReplyAddress(header: string): string {
  if (!isOneLine(header)) return '';
  const written = /^[^<>]*<([^<>]*)>$/.exec(header) ?? /^([^\s<>]+)$/.exec(header);
  const address = written?.[1] ?? '';
  return isEmailAddress(address) ? address : '';
}

/** What the headers of a thread tell; its messages stand oldest first. */
export function deriveFacts(
  messages: GmailMessage[],
  account: string,
  calendarInvite: CalendarInvite | null,
): GmailFacts {
  // The account must come in lower case, because fromAddress lowers only its own side.
  const isOwn = ({ payload }: GmailMessage) => fromAddress(headerOf(payload, 'From')) === account;
  // Relies on oldest-first order. With messages from Anna, Ben and then the owner, this is Ben's,
  // though the latest is the owner's.
  const inbound = messages.findLast((message) => !isOwn(message));
  const latest = messages.at(-1);
  const header = (name: string) => headerOf(inbound?.payload, name).trim();
  // An explicit "no" marks mail written by a person, so it counts the same as a missing header.
  const autoSubmitted = header('Auto-Submitted').toLowerCase();
  // The cut of the name at 200 units below can split a surrogate pair; toWellFormed replaces the
  // half that is left.
  const { address, name } = parseFromHeader(header('From'));
  return {
    listUnsubscribe: Boolean(header('List-Unsubscribe') || header('List-Id')),
    precedenceBulk: /^(?:bulk|list|junk)$/i.test(header('Precedence')),
    autoSubmitted: autoSubmitted !== '' && autoSubmitted !== 'no',
    categories: [...new Set(inbound?.labelIds?.flatMap((label) => CATEGORY_LABELS[label] ?? []))],
    latestFromUser: latest !== undefined && isOwn(latest),
    userRepliedAt: receivedIso(messages.findLast(isOwn)),
    latestInboundAt: receivedIso(inbound),
    calendarInvite: inbound ? calendarInvite : null,
    fromAddress: address?.slice(0, 320) ?? null,
    fromName: name?.slice(0, 200).toWellFormed() ?? null,
  };
}
