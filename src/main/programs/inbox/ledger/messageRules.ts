/** What labels and headers say about whose mail a message is. */
import { timestamp } from '#main/db/index.ts';
import { emailHeader } from '#main/email/index.ts';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';

export interface MessageRef {
  id: string;
  threadId: string;
  labels: string[];
}

export interface MessageMetadata extends MessageRef {
  /** When Gmail received it, in ms, as text. */
  internalDate: string;
  headers: { name: string; value: string }[];
}

// These two look at labels alone, to spare reads. The headers decide.

export const messageGetsRow = (labels: readonly string[]): boolean =>
  labels.includes('INBOX') && !labels.includes('DRAFT');

export const mightBeNoteToSelf = (labels: readonly string[]): boolean =>
  labels.includes('SENT') && labels.includes('INBOX');

export const senderOf = (meta: MessageMetadata) => parseFromHeader(emailHeader(meta, 'From'));

/** Whatever looks like an address in these headers, in lower case. */
export const addressesIn = ({ headers }: MessageMetadata, names: readonly string[]): string[] =>
  headers
    .filter(({ name }) => names.includes(name.toLowerCase()))
    .flatMap(({ value }) => value.toLowerCase().split(/[\s<>,;"'()]+/))
    .filter((word) => word.slice(1, -1).includes('@'));

const recipientsOf = (meta: MessageMetadata) => addressesIn(meta, ['to', 'cc']);

export function isNoteToSelf(meta: MessageMetadata, account: string): boolean {
  if (!mightBeNoteToSelf(meta.labels) || senderOf(meta).address !== account) return false;
  const recipients = recipientsOf(meta);
  return recipients.length > 0 && recipients.every((address) => address === account);
}

/** All mail gets a row but drafts and the owner's own mail to someone else. */
export function rowWorthy(meta: MessageMetadata, account: string): boolean {
  if (meta.labels.includes('DRAFT')) return false;
  if (senderOf(meta).address !== account || isNoteToSelf(meta, account)) return true;
  // A website's contact form often writes to the owner in the owner's own name.
  return !meta.labels.includes('SENT') && recipientsOf(meta).includes(account);
}

/** Null when Gmail names no time. */
export function receivedAtOf({ internalDate }: MessageMetadata): string | null {
  const received = new Date(Number(internalDate));
  return received.getTime() > 0 ? timestamp(received) : null;
}
