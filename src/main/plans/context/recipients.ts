import { and, eq, isNull } from 'drizzle-orm';
import { getSignInStatus } from '#main/connections/index.ts';
import { getDb, getSetting, inboxMailboxes } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { parseAddressList } from '#shared/emailAddresses.ts';
import { mailboxAddresses } from './mailboxAddresses.ts';

const log = createLogger('recipients');

/** Addresses beside the account's that the owner has declared as his own. */
const SELF_ADDRESSES_SETTING = 'self_addresses';
/** Stands in a plan for a recipient that its author left open. */
export const UNSPECIFIED_RECIPIENT = '__unspecified_recipient__';

/** Their mailboxes ignore dots and whatever follows a plus sign. */
const DOT_INSENSITIVE_DOMAINS: ReadonlySet<string> = new Set(['gmail.com', 'googlemail.com']);

/** One form for all ways to write an address; undefined for anything but a single one. */
export function normalizeEmailAddress(value: unknown): string | undefined {
  const text = typeof value === 'string' ? value.trim() : '';
  if (/[,;]/.test(text)) return undefined;
  const address = parseAddressList(text)?.[0]?.address.toLowerCase();
  if (!address) return undefined;
  const at = address.lastIndexOf('@');
  const mailbox = address.slice(0, at);
  const domain = address.slice(at + 1);
  if (!DOT_INSENSITIVE_DOMAINS.has(domain)) return address;
  return `${mailbox.replace(/\+.*$/, '').replaceAll('.', '')}@${domain}`;
}

export type RecipientVerdict =
  | { class: 'self'; reasonCode: 'recipient_is_self' }
  | { class: 'external'; reasonCode: 'recipient_external' | 'recipient_not_an_address' }
  | {
      class: 'unresolved';
      reasonCode: 'recipient_missing' | 'recipient_templated' | 'self_identity_unknown';
    };

/** Whether a message to the recipient stays with the owner. */
export function classifyRecipient(recipient: unknown, ownAddresses: readonly string[]): RecipientVerdict {
  const text = typeof recipient === 'string' ? recipient.trim() : '';
  if (!text) return { class: 'unresolved', reasonCode: 'recipient_missing' };
  if (text.includes('{{') || text === UNSPECIFIED_RECIPIENT) {
    return { class: 'unresolved', reasonCode: 'recipient_templated' };
  }
  const address = normalizeEmailAddress(text);
  if (!address) return { class: 'external', reasonCode: 'recipient_not_an_address' };
  if (ownAddresses.length === 0) return { class: 'unresolved', reasonCode: 'self_identity_unknown' };
  return ownAddresses.some((own) => normalizeEmailAddress(own) === address)
    ? { class: 'self', reasonCode: 'recipient_is_self' }
    : { class: 'external', reasonCode: 'recipient_external' };
}

/** The account's address, those that the owner has declared, and those of the mailboxes that are connected or watched. */
export function ownAddresses(workspaceId: string): string[] {
  const watched = getDb()
    .selectDistinct({ account: inboxMailboxes.account })
    .from(inboxMailboxes)
    .where(and(eq(inboxMailboxes.workspaceId, workspaceId), isNull(inboxMailboxes.retiredAt)))
    .all();
  const addresses = [
    getSignInStatus().user?.email ?? '',
    ...readDeclaredAddresses(workspaceId),
    ...watched.map(({ account }) => account),
    ...mailboxAddresses(),
  ];
  return [
    ...new Map(addresses.map((address) => [address.trim().toLowerCase(), address.trim()])).values(),
  ].filter(Boolean);
}

/** The same, normalised: what goes there stays with the owner. */
export const resolveSelfAddresses = (workspaceId: string): string[] => [
  ...new Set(ownAddresses(workspaceId).flatMap((address) => normalizeEmailAddress(address) ?? [])),
];

function readDeclaredAddresses(workspaceId: string): string[] {
  try {
    const declared: unknown = JSON.parse(getSetting(workspaceId, SELF_ADDRESSES_SETTING) ?? '[]');
    if (Array.isArray(declared)) return declared.filter((address) => typeof address === 'string');
    log.warn({ workspaceId }, `The setting ${SELF_ADDRESSES_SETTING} is not a JSON array — ignoring`);
  } catch (err) {
    log.warn({ err, workspaceId }, `could not read ${SELF_ADDRESSES_SETTING} — treating as empty`);
  }
  return [];
}
