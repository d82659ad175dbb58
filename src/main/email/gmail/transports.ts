/**
 * Gmail as typed operations over the tools of a Google Workspace connection. Each is one call, which the
 * bridge ends at its time limit; none is tried again here.
 */
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import type { EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import { callGmail, fetchGmailAttachmentText } from './gmailCalls.ts';
import {
  attachmentImageSchema,
  attachmentsSchema,
  historyPageSchema,
  hitPageSchema,
  messageSchema,
  pilotMessageSchema,
  profileSchema,
  receiptSchema,
  type PilotMessage,
} from './records.ts';

/** The largest attachment or linked file that is read. */
export const MAX_ATTACHMENT_BYTES = 10_000_000;

export class GmailThreadMissing extends Error {
  override readonly name = 'GmailThreadMissing';

  constructor() {
    super('A tracked conversation was removed from Gmail. Restore it or begin a new digest.');
  }
}

const receiptsSchema = z.object({ messages: z.array(receiptSchema) }).transform(({ messages }) => messages);
const missing = z.boolean().optional();
const foundMessageSchema = z
  .object({ missing, message: messageSchema.optional(), attachments: attachmentsSchema })
  .transform(({ missing: isGone, message, attachments }) =>
    isGone || !message ? null : { message, attachments },
  );
const threadSchema = z.object({ missing, messages: z.array(pilotMessageSchema) });
const sendAsSchema = z.object({ addresses: z.array(emailAddressSchema.toLowerCase()) });

type MessageFormat = 'headers' | 'full';

const page = (pageToken: string | undefined) => (pageToken ? { pageToken } : {});

const commonOperations = (signal: AbortSignal | undefined) => ({
  ready: async (connectionId: string) => mcpBridge.isConnected(connectionId),

  profile: (connectionId: string) =>
    callGmail(connectionId, 'gmail_pilot_profile', {}, profileSchema, signal),

  /** The messages that were added since the cursor, oldest first. */
  history: (connectionId: string, cursor: string, pageToken?: string) =>
    callGmail(connectionId, 'gmail_pilot_history', { cursor, ...page(pageToken) }, historyPageSchema, signal),

  /** Null when Gmail no longer has it. */
  message: (connectionId: string, messageId: string, format: MessageFormat) =>
    callGmail(connectionId, 'gmail_channel_message', { messageId, format }, foundMessageSchema, signal),

  attachmentText: (connectionId: string, messageId: string, filename: string, occurrence = 1) =>
    fetchGmailAttachmentText(connectionId, { messageId, filename, occurrence }, signal),

  /** A failure does not mean that nothing left. */
  send: (connectionId: string, envelope: EmailEnvelope) =>
    callGmail(connectionId, 'gmail_send_attachment', envelope, receiptSchema, signal),

  /** Sent mail by the header that its outbox wrote, which Gmail leaves alone. */
  sentByHeader: (connectionId: string, query: { to: string; afterEpochSeconds: number; outboxId: string }) =>
    callGmail(connectionId, 'gmail_pilot_sent_header', query, receiptsSchema, signal),

  /** Sent mail by its Message-ID. Gmail may have replaced the one that was submitted. */
  sent: (connectionId: string, messageId: string) =>
    callGmail(connectionId, 'gmail_pilot_sent', { messageId }, receiptsSchema, signal),
});

/** The transport of a room's channel, whose calls all end with the signal. */
export function createGmailTransport(signal?: AbortSignal) {
  const searchPage = (connectionId: string, query: string, pageToken?: string) =>
    callGmail(connectionId, 'gmail_channel_search', { query, ...page(pageToken) }, hitPageSchema, signal);
  return {
    ...commonOperations(signal),

    /** The newest hundred. Whoever needs them all goes through `searchPage`. */
    search: async (connectionId: string, query: string) => (await searchPage(connectionId, query)).messages,
    searchPage,

    /** What others wrote to a plus-address. */
    inbound(connectionId: string, alias: string, afterEpochSeconds: number, pageToken?: string) {
      const input = { alias, afterEpochSeconds, ...page(pageToken) };
      return callGmail(connectionId, 'gmail_channel_inbound', input, hitPageSchema, signal);
    },

    attachmentImage(connectionId: string, messageId: string, filename: string, occurrence = 1) {
      const input = { messageId, filename, occurrence };
      return callGmail(connectionId, 'gmail_channel_attachment', input, attachmentImageSchema, signal);
    },
  };
}
export type GmailTransport = ReturnType<typeof createGmailTransport>;
export const gmailTransport = createGmailTransport();

/** The transport of the RFP e-mail pilot, whose calls to Gmail all end with the signal. */
export function createGmailPilotTransport(signal?: AbortSignal) {
  const common = commonOperations(signal);
  return {
    ...common,

    async message(
      connectionId: string,
      messageId: string,
      format: MessageFormat,
    ): Promise<PilotMessage | null> {
      const found = await common.message(connectionId, messageId, format);
      return found && { ...found.message, attachments: found.attachments };
    },

    /** In no particular order. */
    async thread(connectionId: string, threadId: string): Promise<PilotMessage[]> {
      const thread = await callGmail(connectionId, 'gmail_pilot_thread', { threadId }, threadSchema, signal);
      if (thread.missing) throw new GmailThreadMissing();
      return thread.messages;
    },

    sendAs: async (connectionId: string) =>
      (await callGmail(connectionId, 'gmail_pilot_send_as', {}, sendAsSchema, signal)).addresses,

    inbound: (connectionId: string, from: string, afterEpochSeconds: number) =>
      callGmail(connectionId, 'gmail_pilot_inbound', { from, afterEpochSeconds }, receiptsSchema, signal),
  };
}
export type GmailPilotTransport = ReturnType<typeof createGmailPilotTransport>;
export const gmailPilotTransport = createGmailPilotTransport();
