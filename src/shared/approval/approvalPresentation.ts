import type { FinancialSummary } from './financialSummary.ts';
import type { MailboxActionSummary } from './mailboxActionSummary.ts';

export interface ApprovalPresentationInput {
  toolName: string;
  /** As they will be sent, with what the owner edited. */
  args: Record<string, unknown>;
  connectionName?: string;
  integrationId?: string;
  /** The websites that the owner lets the browser act on. */
  allowedHosts?: string[];
  /** The website that is not on that list, when it is the reason for asking. */
  offSiteHost?: string;
  /** What the page itself calls the element that a browser action targets. */
  elementName?: string;
}

/** What every card says. It travels with the question and is stored with it. */
interface Card {
  version: 1;
  /** False for the card of a call that nothing here knows better. */
  recognized: boolean;
  title: string;
  /** What approving does. */
  consequence: string;
  confirmLabel: string;
  /** Where the action goes. */
  destination?: string;
}

export interface BrowserDetail {
  action: BrowserActionName;
  host?: string;
  /** What is typed, chosen or pressed, as the owner may see it. */
  text?: string;
  allowedHosts: string[];
  offSite?: string;
  /** The page's own name of the element, where the agent called it something else. */
  realElement?: string;
}

export type BrowserActionName =
  | 'Open a page'
  | 'Click'
  | 'Type'
  | 'Fill in a form'
  | 'Choose an option'
  | 'Press a key'
  | 'Upload a file';

/** A pending tool call in plain words. */
export type ApprovalPresentation = Card &
  (
    | { kind: 'vendor'; vendorName: string }
    | { kind: 'financial'; financial: FinancialSummary }
    | { kind: 'mailbox'; mailbox: MailboxActionSummary }
    | { kind: 'browser'; browser: BrowserDetail }
    | { kind: 'document'; document: { name: string; type: string } }
    /** `unshown`: arguments that are no matter of the owner's. The raw request has them. */
    | { kind: 'request'; unshown?: string[] }
  );

/** Describes the calls of one kind; undefined for all others. */
export type Presenter = (input: ApprovalPresentationInput) => ApprovalPresentation | undefined;

/** The member `destination`, left out where no connection is known. */
export const toConnection = ({ connectionName }: ApprovalPresentationInput): { destination?: string } =>
  connectionName ? { destination: connectionName } : {};
