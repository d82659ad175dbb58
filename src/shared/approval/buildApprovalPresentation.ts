import { isRecord, textOf } from '../isRecord.ts';
import { readableName } from '../readableName.ts';
import { bareToolName } from '../toolNames.ts';
import {
  toConnection,
  type ApprovalPresentation,
  type ApprovalPresentationInput,
  type Presenter,
} from './approvalPresentation.ts';
import { buildFinancialSummary, isFinancialTxnArgs } from './financialSummary.ts';
import { buildMailboxActionSummary } from './mailboxActionSummary.ts';
import { presentBrowser } from './presentBrowser.ts';
import { vendorNameFromArgs } from './vendorName.ts';

export const presentVendor: Presenter = (input) => {
  const isVendorRequest =
    input.integrationId === 'quickbooks' && bareToolName(input.toolName) === 'create_vendor';
  const vendorName = isVendorRequest ? vendorNameFromArgs(input.args) : undefined;
  if (vendorName === undefined) return undefined;
  return {
    version: 1,
    kind: 'vendor',
    recognized: true,
    title: 'Create vendor in QuickBooks',
    consequence:
      'Adds this vendor as a payee in QuickBooks. It does not post an expense or import a transaction.',
    confirmLabel: 'Create vendor',
    ...toConnection(input),
    vendorName,
  };
};

export const presentFinancial: Presenter = (input) => {
  if (input.integrationId !== 'quickbooks' || !isFinancialTxnArgs(input.args)) return undefined;
  const financial = buildFinancialSummary(input.toolName, input.args);
  return {
    version: 1,
    kind: 'financial',
    recognized: true,
    title: financial.title,
    consequence: `Submits this financial record to ${input.connectionName || 'the connected service'}.`,
    confirmLabel: 'Approve & submit',
    ...toConnection(input),
    financial,
  };
};

export const presentMailbox: Presenter = (input) => {
  const mailbox = buildMailboxActionSummary(input.toolName, input.args);
  if (!mailbox) return undefined;
  return {
    version: 1,
    kind: 'mailbox',
    recognized: true,
    title: mailbox.title,
    consequence: mailbox.detail,
    confirmLabel: mailbox.confirmLabel,
    ...toConnection(input),
    mailbox,
  };
};

const SENDING = new Set([
  'google-workspace gmail_send',
  'google-workspace gmail_send_attachment',
  'microsoft-365 outlook_send_message',
]);

/** Of Tavrin's own servers only: another one may call anything by these names. */
export const presentEmail: Presenter = (input) => {
  if (!SENDING.has(`${input.integrationId} ${bareToolName(input.toolName)}`)) return undefined;
  const answered = textOf(input.args.inReplyTo) && textOf(input.args.to);
  return {
    version: 1,
    kind: 'request',
    recognized: true,
    title: answered ? `Send this answer to ${answered}?` : 'Send this email?',
    consequence: `It leaves right away, exactly as it stands here${answered ? ', in the conversation that it answers' : ''}, and cannot be called back.`,
    confirmLabel: 'Send email',
    ...(answered && { unshown: ['inReplyTo'] }),
    ...toConnection(input),
  };
};

export const presentDocument: Presenter = ({ toolName, args }) => {
  if (toolName !== 'output' || args.kind !== 'artifact') return undefined;
  const { name, type } = isRecord(args.payload) ? args.payload : {};
  return {
    version: 1,
    kind: 'document',
    recognized: true,
    title: 'Create a document?',
    consequence: 'Adds it to Documents. Not now keeps it in this chat only.',
    confirmLabel: 'Create',
    document: {
      name: textOf(name) ?? 'Untitled',
      type: typeof type === 'string' && type !== '' ? type : 'document',
    },
  };
};

export const presentWebAddress: Presenter = ({ toolName, args }) => {
  const host = toolName === 'fetch_web' && URL.parse(textOf(args.url) ?? '')?.host;
  if (!host) return undefined;
  return {
    version: 1,
    kind: 'request',
    recognized: true,
    title: `Open a page on ${host}`,
    consequence: 'Reads the page at this address. The website sees the whole address.',
    confirmLabel: 'Open page',
  };
};

const LASTING: Readonly<Record<string, string>> = {
  save_learning: 'Remember this for later work?',
  update_agent: 'Change this agent?',
  update_playbook: 'Change this playbook?',
  output: 'Set this up?',
};

/** What steers later work. A new document has been described before. */
export const presentLastingChange: Presenter = ({ toolName, args }) => {
  const title = Object.hasOwn(LASTING, toolName) && LASTING[toolName];
  if (!title || args.kind === 'artifact') return undefined;
  return {
    version: 1,
    kind: 'request',
    recognized: true,
    title,
    consequence: 'It counts from now on, in other chats and runs too.',
    confirmLabel: 'Approve',
  };
};

/** In the order in which they are asked; the first that knows a call describes it. */
export const PRESENTERS: readonly Presenter[] = [
  presentVendor,
  presentFinancial,
  presentMailbox,
  presentBrowser,
  presentEmail,
  presentDocument,
  presentWebAddress,
  presentLastingChange,
];

/**
 * Says what a pending tool call will do. The main process and the window build the same card from the
 * same arguments, so the owner always reads what will really be sent.
 */
export function buildApprovalPresentation(input: ApprovalPresentationInput): ApprovalPresentation {
  for (const present of PRESENTERS) {
    const card = present(input);
    if (card) return card;
  }
  return {
    version: 1,
    kind: 'request',
    recognized: false,
    title: `Review ${readableName(bareToolName(input.toolName)).toLowerCase()} request`,
    consequence:
      'Review every supplied field before allowing this tool to run. Its effect has no specialized summary yet.',
    confirmLabel: 'Approve request',
    ...toConnection(input),
  };
}
