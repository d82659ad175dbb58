export {
  blockingClaim,
  claimOwnerName,
  claimSourceItem,
  findClaim,
  normalizeAccount,
  recordSourceClaim,
  releaseProgramClaims,
} from './claims/sourceClaims.ts';
export { callGmailText } from './gmail/gmailCalls.ts';
export { historyPageSchema, messageSchema, profileSchema, receiptSchema } from './gmail/records.ts';
export type {
  ChannelMessage,
  GmailAttachment,
  GmailProfile,
  GmailReceipt,
  PilotMessage,
  TextReading,
} from './gmail/records.ts';
export {
  gmailPilotTransport,
  GmailThreadMissing,
  gmailTransport,
  MAX_ATTACHMENT_BYTES,
  type GmailPilotTransport,
} from './gmail/transports.ts';
export {
  emailAddress,
  emailAddresses,
  emailHeader,
  isAutomatedMail,
  senderAuthenticated,
  GMAIL_AUTHSERV_ID,
  withoutFreeText,
} from './inbound/headers.ts';
export { readReply, replyWords, type MoreThanCommand } from './inbound/readReply.ts';
export type { ReplyCommand } from './inbound/replyCommand.ts';
export { splitOwnerEmail } from './inbound/replyText.ts';
export {
  formatColleagueEmail,
  formatColleagueMarkdownEmail,
  type ColleagueMarkdownOptions,
  type FormattedEmail,
} from './render/colleagueEmail.ts';
export type { EmailIdentity } from './render/emailDocument.ts';
export { renderEmailMarkdown } from './render/renderEmailMarkdown.ts';
export {
  enqueueChannelEmail,
  sentChannelMailById,
  type ChannelMail,
  type ChannelMailInput,
} from './channel/channelMail.ts';
export {
  clearEmailChannelHistory,
  deleteEmailChannel,
  emailChannelIdentity,
  getEmailChannel,
  isStillOn,
  requireEmailChannel,
  updateEmailChannel,
  type EmailChannel,
} from './channel/channels.ts';
export { registerChannelPurpose, roomTakesEmail } from './channel/purposes.ts';
export {
  activeChannelSender,
  inviteChannelSender,
  removeChannelSender,
  resendChannelInvite,
  setChannelSenderRole,
} from './channel/senders.ts';
export {
  configureEmailChannel,
  emailChannelConfigSchema,
  relinkEmailChannel,
  sendersChannel,
  setEmailChannelEnabled,
} from './channel/setUp.ts';
export {
  emailChannelLink,
  emailChannelStatus,
  emailIntakeSendersView,
  googleConnectionRows,
  isLiveConnection,
  probeEmailChannel,
} from './channel/status.ts';
export { MAX_ATTACHMENT_TEXT_CHARS, MAX_ATTACHMENTS, PARTIAL_NOTE, plainText } from './intake/attachments.ts';
export { runEmailChannelCycle, startEmailChannelWorker, wakeEmailChannel } from './intake/channelWorker.ts';
export { ingestChannelMessage, MAX_INTAKE_BODY_CHARS } from './intake/ingest.ts';
export {
  flushOutbox,
  OUTBOX_MAX_SEND_ATTEMPTS,
  outboxMessageId,
  rowIdOfMessageId,
  reconcileOutbox,
  type Outbox,
  type OutboxMail,
} from './outbox/outbox.ts';
