/** Whether a message may enter a room's channel, and as what. Decided by its headers alone. */
import { SENT_BY_TAVRIN_HEADER } from '#shared/email/emailEnvelope.ts';
import type { ChannelMessage } from '../gmail/records.ts';
import {
  emailAddress,
  emailAddresses,
  emailHeader,
  hasHeader,
  isAutomatedMail,
  labelPrefilter,
  messageIdsIn,
  senderAuthenticated,
} from './headers.ts';

type Message = Pick<ChannelMessage, 'headers' | 'labels' | 'internalDate'>;

export interface ChannelRule {
  account: string;
  /** From which the owner writes too, in lower case. */
  otherAddresses?: readonly string[];
  intakeAddress: string;
  /** Nothing that arrived before this time is admitted. */
  admitFrom: string;
}

export interface ListedSender {
  /** In lower case. */
  address: string;
  state: 'invited' | 'active' | 'removed';
  inviteMessageIds: readonly string[];
  inviteExpiresAt?: string | null;
}

export type SkipReason =
  | 'not_sent_by_account'
  | 'other_sender'
  | 'not_to_intake'
  | 'own_message'
  | 'automated'
  | 'before_setup'
  | 'not_listed'
  | 'removed'
  | 'unverified'
  | 'not_confirmed'
  | 'invite_expired';

export type OwnMailVerdict =
  | { kind: 'skip'; reason: SkipReason }
  | { kind: 'reply'; repliesTo: string }
  | { kind: 'intake' };

export type InboundMailVerdict =
  | { kind: 'account' }
  | ((OwnMailVerdict | { kind: 'confirm' }) & { sender: string });

const skip = (reason: SkipReason) => ({ kind: 'skip', reason }) as const;

/** What the owner wrote or forwarded to the intake address of their own mailbox. */
export function classifyOwnMailboxMessage(
  message: Message,
  rule: ChannelRule,
  sentMessageIds: Iterable<string>,
): OwnMailVerdict {
  if (!labelPrefilter(message.labels)) return skip('not_sent_by_account');
  const sender = emailAddress(emailHeader(message, 'From'));
  if (sender !== rule.account.toLowerCase() && !rule.otherAddresses?.includes(sender)) {
    return skip('other_sender');
  }
  const recipients = ['To', 'Cc'].flatMap((name) => emailAddresses(emailHeader(message, name)));
  if (!recipients.includes(rule.intakeAddress.toLowerCase())) return skip('not_to_intake');
  // An agent wrote it, or a stranger did, as the text of an unsubscribe address.
  if (hasHeader(message, SENT_BY_TAVRIN_HEADER)) return skip('own_message');
  return skipFromAnybody(message, rule) ?? replyOrIntake(message, sentMessageIds);
}

/** What came to the intake address from outside. */
export function classifyInboundMessage(
  message: Message,
  rule: ChannelRule,
  senders: readonly ListedSender[],
  sentMessageIds: Iterable<string>,
  now = new Date(),
): InboundMailVerdict {
  const sender = emailAddress(emailHeader(message, 'From'));
  if (sender === rule.account.toLowerCase()) return { kind: 'account' };
  const listed = rule.otherAddresses?.includes(sender)
    ? ({ address: sender, state: 'active', inviteMessageIds: [] } as const)
    : senders.find(({ address }) => address === sender);
  const verdict =
    skipFromAnybody(message, rule) ??
    judgeSender(message, listed, now) ??
    replyOrIntake(message, sentMessageIds);
  return { ...verdict, sender };
}

function skipFromAnybody(message: Message, { admitFrom }: ChannelRule) {
  if (hasHeader(message, 'X-Tavrin-Channel')) return skip('own_message');
  if (isAutomatedMail(message)) return skip('automated');
  const isInTime =
    /^\d+$/.test(message.internalDate) && Number(message.internalDate) >= Date.parse(admitFrom);
  return isInTime ? null : skip('before_setup');
}

/** Null for an active sender whose mail is proven to be theirs. */
function judgeSender(message: Message, listed: ListedSender | undefined, now: Date) {
  if (!listed) return skip('not_listed');
  if (listed.state === 'removed') return skip('removed');
  if (!senderAuthenticated(message, listed.address)) return skip('unverified');
  if (listed.state === 'active') return null;
  if (!firstReferenced(message, listed.inviteMessageIds)) return skip('not_confirmed');
  const isOpen = Date.parse(listed.inviteExpiresAt ?? '') >= now.getTime();
  return isOpen ? ({ kind: 'confirm' } as const) : skip('invite_expired');
}

function replyOrIntake(message: Message, sentMessageIds: Iterable<string>): OwnMailVerdict {
  const repliesTo = firstReferenced(message, sentMessageIds);
  return repliesTo ? { kind: 'reply', repliesTo } : { kind: 'intake' };
}

function firstReferenced(message: Message, ids: Iterable<string>): string | undefined {
  const referenced = new Set(
    ['In-Reply-To', 'References'].flatMap((name) => messageIdsIn(emailHeader(message, name))),
  );
  return referenced.size > 0 ? Iterator.from(ids).find((id) => referenced.has(id)) : undefined;
}
