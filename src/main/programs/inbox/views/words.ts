/** Small pieces of the sentences that the owner reads. */
import { INBOX_CATEGORY_WORDS, INBOX_TRIAGE_CATEGORIES, type UnsubscribeDone } from '#shared/inbox/index.ts';
import type { InboxRow } from '../ledger/rows.ts';

export const count = (number: number): string => number.toLocaleString('en-US');

/**
 * Makes the plural by adding an s, so it suits nouns with a regular plural only: 1 gives "1
 * sender", 0 gives "0 senders".
 */
export const counted = (number: number, noun: string): string =>
  `${count(number)} ${noun}${number === 1 ? '' : 's'}`;

export const needYouPhrase = (number: number): string =>
  `${count(number)} ${number === 1 ? 'needs' : 'need'} you`;

/**
 * Three items give "A, B and C", two give "A and B", one is returned as it is, and an empty list
 * gives an empty string.
 */
export const list = (items: readonly string[]): string =>
  items.length > 1 ? `${items.slice(0, -1).join(', ')} and ${items.at(-1)}` : (items[0] ?? '');

export function shortDate(time: string): string {
  const date = new Date(time);
  // An undefined year is left out of the text, so a date in the current year reads "May 4" and an
  // older one also names its year.
  const year = date.getFullYear() === new Date().getFullYear() ? undefined : 'numeric';
  return date.toLocaleDateString('en-US', { month: 'short', day: 'numeric', year });
}

export const senderText = ({ senderName, senderAddress }: Pick<InboxRow, 'senderName' | 'senderAddress'>) =>
  senderName && senderAddress ? `${senderName} <${senderAddress}>` : senderAddress || senderName || null;

/**
 * Takes any value, since the lookup by a known key happens after the match; anything else gives
 * null.
 */
export function categoryLabel(category: unknown): string | null {
  const known = INBOX_TRIAGE_CATEGORIES.find((key) => key === category);
  return known ? INBOX_CATEGORY_WORDS[known].label : null;
}

export function inboxUnsubscribeConfirmation(sender: string, outcome: UnsubscribeDone | undefined): string {
  if (outcome?.method === 'one_click') return `Unsubscribed from ${sender} (one-click link accepted).`;
  return outcome
    ? `Unsubscribe email sent to ${outcome.to ?? sender}. Senders can take a few days.`
    : `Unsubscribed from ${sender}.`;
}
