/** Writes a mail of the pilot and stores it for the outbox. */
import { and, eq, ne } from 'drizzle-orm';
import { getDb, rfpEmailMessages as messages, rfpEmailOutbox as outbox, timestamp } from '#main/db/index.ts';
import {
  formatColleagueMarkdownEmail,
  outboxMessageId,
  type ColleagueMarkdownOptions,
  type FormattedEmail,
} from '#main/email/index.ts';
import { emailEnvelopeSchema, type EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import { generateId } from '#shared/ids.ts';
import { unreadAttachmentsNote, unreadMaterials } from '../inbound/materials.ts';
import {
  conversationRecipient,
  dateFormat,
  findConversation,
  pilotIdentity,
  pilotPersona,
  recipientView,
  requirePilot,
  type Pilot,
} from '../pilotRows.ts';
import { listMail, mailByKey, type PilotMail } from './mailRows.ts';

const DELAYED_REPLY_MS = 30 * 60_000;
const PILOT_FOOTER =
  'Sent by an AI coordinator in Tavrin. Reply to this email to ask a question or request a draft.';

interface Addressing {
  /** A key is queued once, ever. */
  key: string;
  kind: PilotMail['kind'];
  subject: string;
  to?: string;
  conversationId?: string;
  taskId?: string;
  replyToMessageId?: string;
  threadId?: string;
  attachments?: EmailEnvelope['attachments'];
}

/** `text` is a reply that a model may have written; `markdown` a document that code has put together. */
type Content = { footer?: boolean } & (
  | { text: string; sources?: readonly string[] }
  | ({ markdown: string } & Pick<ColleagueMarkdownOptions, 'preheader' | 'header'>)
);

export type PilotMailInput = Addressing & (Content | FormattedEmail);

/** So that it reads as it stands inside markdown. */
export const markdownText = (text: string): string => text.replace(/[!-/:-@[-`{-~]/g, '\\$&');

/** Call it in the transaction that stores the mail's cause. */
export function enqueueEmail({ id: pilotId }: Pick<Pilot, 'id'>, input: PilotMailInput): void {
  if (mailByKey(pilotId, input.key)) return;
  // The caller's copy may be older than a pause or a new sender.
  const pilot = requirePilot(pilotId);
  const { kind, conversationId, taskId } = input;
  const id = generateId();
  const to =
    input.to ?? (conversationId ? conversationRecipient(conversationId) : null) ?? pilot.config.recipient;
  const { body, htmlBody } = 'body' in input ? input : renderPilotEmail(recipientView(pilot, to), input);
  // Subject and answered id often come from a received mail: as they stand, they could make this one unsendable.
  const envelope = emailEnvelopeSchema.parse({
    from: pilot.config.sender,
    fromName: pilotPersona(pilot).fromName,
    to,
    subject: input.subject.replace(/[\s\p{Cc}]+/gu, ' ').trim(),
    body,
    htmlBody,
    messageId: outboxMessageId(id),
    replyToMessageId: emailEnvelopeSchema.shape.messageId.safeParse(input.replyToMessageId).data,
    threadId: input.threadId,
    attachments: input.attachments,
    outboxId: id,
  });
  getDb()
    .insert(outbox)
    .values({
      id,
      pilotId,
      conversationId,
      taskId,
      kind,
      logicalKey: `${pilotId}:${input.key}`,
      grantVersion: pilot.grantVersion,
      // Work that ends during a pause waits with the rest; pending, it would be lost with this grant.
      state: pilot.enabled || kind === 'verification' ? 'pending' : 'paused',
      createdAt: timestamp(),
      recipient: to,
      subject: envelope.subject,
      messageId: envelope.messageId,
      replyToMessageId: envelope.replyToMessageId,
      envelope,
    })
    .run();
}

export function renderPilotEmail(pilot: Pilot, input: Partial<Addressing> & Content): FormattedEmail {
  const answered = unansweredMessage(pilot.id, input.replyToMessageId);
  const isLate = answered && Date.now() - Date.parse(answered.receivedAt) > DELAYED_REPLY_MS;
  const unread = unreadMaterials(answered?.materialsJson);
  const body = [
    isLate && delayedReplyLead(pilot.config.timezone),
    'text' in input ? input.text : input.markdown,
    unread.length > 0 && markdownText(unreadAttachmentsNote(unread)),
  ]
    .filter(Boolean)
    .join('\n\n');
  const footer = (input.footer ?? opensConversation(pilot.id, input.conversationId)) ? [PILOT_FOOTER] : [];

  if ('markdown' in input) {
    const { preheader, header } = input;
    return formatColleagueMarkdownEmail(pilotIdentity(pilot), body, { footer, preheader, header });
  }
  // A page that misled the model must not get a link of its choice into the mail.
  const known = opportunityLinks(pilot.id, input.conversationId);
  return formatColleagueMarkdownEmail(pilotIdentity(pilot), body, {
    footer,
    sources: input.sources,
    breaks: true,
    allowLink: ({ href }) => known.has(href),
  });
}

/** The received mail with this Message-ID, unless something answers it already. */
function unansweredMessage(pilotId: string, messageId: string | undefined) {
  if (!messageId || listMail(pilotId, eq(outbox.replyToMessageId, messageId)).length > 0) return undefined;
  return getDb()
    .select()
    .from(messages)
    .where(and(eq(messages.pilotId, pilotId), eq(messages.messageId, messageId)))
    .get();
}

function delayedReplyLead(timeZone: string): string {
  const time = dateFormat({ timeZone, timeStyle: 'short' }).format(Date.now());
  return `Sorry for the wait. I only got to your email at ${time}.`;
}

const opensConversation = (pilotId: string, conversationId: string | undefined): boolean =>
  conversationId !== undefined &&
  listMail(pilotId, eq(outbox.conversationId, conversationId), ne(outbox.kind, 'verification')).length === 0;

function opportunityLinks(pilotId: string, conversationId: string | undefined): Set<string> {
  const snapshots = (conversationId && findConversation(pilotId, conversationId)?.snapshots) || [];
  const addresses = snapshots.flatMap(({ url, listingUrl }) => [url, listingUrl]);
  return new Set(addresses.flatMap((address) => URL.parse(address ?? '')?.href ?? []));
}
