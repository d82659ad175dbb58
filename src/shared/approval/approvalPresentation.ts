import type { SideEffectType } from '../schemas/toolContract.ts';
import type { ArgPath } from './approvalArgs.ts';
import type { FinancialSummary } from './financialSummary.ts';
import type { MailboxActionSummary } from './mailboxActionSummary.ts';

/** What the owner has to know of a call, one thing at a time. */
export interface ApprovalFact {
  /** Empty where the value explains itself, as the words of a letter do. */
  label: string;
  /** Where it stands in the arguments. The owner may change it there. */
  path?: ArgPath;
  /** In place of the value, or without one. */
  text?: string;
  /** What stands there now, where the call replaces it. */
  before?: string;
  /** A program or a file, and nothing that is written to somebody. */
  isCode?: true;
  /** The value names documents that can be opened: their ids, in the order of the lines. */
  documents?: string[];
}

/** A passage of a document as it stands now and as it would stand. */
export interface EditChange {
  label: string;
  before?: string;
  after?: string;
  /** The block of the document where it shows. */
  blockId?: string;
}

/** What the main process has found out about a call. The window cannot, and gets it with the question. */
export interface KnownOfCall {
  /** What the ids in the arguments stand for, in words. */
  names?: Record<string, string>;
  /** Which of those ids are documents that the owner can open, each with the version that the call takes along. */
  documents?: Record<string, string>;
  /** What the arguments would replace, by their names. */
  current?: Record<string, string>;
  /** What the call will set off. */
  about?: ApprovalFact[];
  /** Other acts that the same answer is for, each with all that it says. */
  together?: ApprovalFact[];
  /** Those who would get a message from here for the first time, by their addresses. */
  newPeople?: string[];
  /** Of a tool that somebody else wrote: what its server says about it, and what it does as far as can be told. */
  description?: string;
  /** What it says of the numbers in the arguments, by the names that lead to them. Most have their unit only there. */
  numbers?: Record<string, string>;
  effect?: SideEffectType;
}

export interface ApprovalPresentationInput {
  toolName: string;
  /** As they will be sent, with what the owner edited. */
  args: Record<string, unknown>;
  connectionName?: string;
  integrationId?: string;
  known?: KnownOfCall;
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
  /** Where it happens, for one that leaves through no service. */
  place?: string;
  /** In the order in which they are read. What is not among them stands only in the raw request. */
  facts: ApprovalFact[];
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
  | 'Upload a file'
  | 'Go back'
  | 'Point at an element'
  | 'Drag'
  | 'Answer the page'
  | 'Change the window';

/** A pending tool call in plain words. */
export type ApprovalPresentation = Card &
  (
    | { kind: 'vendor'; vendorName: string }
    | { kind: 'financial'; financial: FinancialSummary }
    | { kind: 'mailbox'; mailbox: MailboxActionSummary }
    | { kind: 'browser'; browser: BrowserDetail }
    | { kind: 'document'; document: { name: string; type: string } }
    | { kind: 'request' }
  );

/** Describes the calls of one kind; undefined for all others. */
export type Presenter = (input: ApprovalPresentationInput) => ApprovalPresentation | undefined;

type Written = Pick<Card, 'title' | 'consequence' | 'confirmLabel'> & Partial<Card>;

/** A card about a call that is known, with the connection that it goes through. */
export const requestCard = (
  { connectionName }: ApprovalPresentationInput,
  card: Written,
): ApprovalPresentation => ({
  version: 1,
  kind: 'request',
  recognized: true,
  facts: [],
  ...(connectionName && { destination: connectionName }),
  ...card,
});
