/*
 * Turns a pending tool call into the card that the owner reads before answering. The call is
 * offered to each presenter in the order of PRESENTERS, the first card that comes back is taken,
 * and presentOther stands in where none does. Either way the card passes through withOthers, which
 * adds the further acts that the same answer covers. actAsFact walks the same path and then
 * flattens the card to a single fact, so that one act can be told on the card of another. Nothing
 * is kept between calls.
 */
import { textOf } from '../isRecord.ts';
import { bareToolName } from '../toolNames.ts';
import { approvalArgAt } from './approvalArgs.ts';
import { factsOf, namesOf, valueInWords } from './approvalFacts.ts';
import {
  requestCard,
  type ApprovalFact,
  type ApprovalPresentation,
  type ApprovalPresentationInput,
  type Presenter,
} from './approvalPresentation.ts';
import { buildFinancialSummary, isFinancialTxnArgs, transactionFacts } from './financialSummary.ts';
import { buildMailboxActionSummary } from './mailboxActionSummary.ts';
import { payloadPath } from './outputActs.ts';
import { presentBrowser } from './presentBrowser.ts';
import { presentKnownAct } from './presentKnownAct.ts';
import { presentBuiltIn, presentOther } from './presentOthers.ts';
import { vendorNameFromArgs } from './vendorName.ts';

/**
 * Undefined also for a create_vendor call in which no vendor name is found. The call then goes on
 * to the presenters after this one, so no card appears with an empty vendor.
 */
export const presentVendor: Presenter = (input) => {
  const isVendorRequest =
    input.integrationId === 'quickbooks' && bareToolName(input.toolName) === 'create_vendor';
  const vendorName = isVendorRequest ? vendorNameFromArgs(input.args) : undefined;
  if (vendorName === undefined) return undefined;
  return {
    ...requestCard(input, {
      title: 'Create vendor in QuickBooks',
      consequence:
        'Adds this vendor as a payee in QuickBooks. It does not post an expense or import a transaction.',
      confirmLabel: 'Create vendor',
    }),
    kind: 'vendor',
    vendorName,
  };
};

/**
 * Only the wording hangs on this: the promise that no money moves is made for create_purchase
 * alone, and other records get the neutral sentence.
 */
const isPurchase = ({ toolName }: ApprovalPresentationInput): boolean =>
  bareToolName(toolName) === 'create_purchase';

/**
 * Apart from the integration, the shape of the arguments decides and not the tool's name. The name
 * matters only for the summary and the consequence.
 */
export const presentFinancial: Presenter = (input) => {
  if (input.integrationId !== 'quickbooks' || !isFinancialTxnArgs(input.args)) return undefined;
  const financial = buildFinancialSummary(input.toolName, input.args);
  return {
    ...requestCard(input, {
      title: `Enter this ${financial.title.toLowerCase()} in QuickBooks?`,
      consequence: isPurchase(input)
        ? 'It then stands in your books as it does here. It records what was paid already, and no money moves.'
        : `Submits this financial record to ${input.connectionName || 'the connected service'}.`,
      confirmLabel: `Enter ${financial.title.toLowerCase()}`,
      facts: transactionFacts(input.args),
    }),
    kind: 'financial',
    financial,
  };
};

export const presentMailbox: Presenter = (input) => {
  const mailbox = buildMailboxActionSummary(input.toolName, input.args);
  if (!mailbox) return undefined;
  const { title, detail: consequence, confirmLabel, messageIds } = mailbox;
  // All or nothing: with three ids of which one has no known name, namesOf gives undefined, and
  // the card falls back to what is known about the call instead of showing an incomplete list.
  const emails = namesOf(messageIds, input.known);
  const facts = emails === undefined ? (input.known?.about ?? []) : [{ label: 'Emails', text: emails }];
  return {
    ...requestCard(input, { title, consequence, confirmLabel, facts }),
    kind: 'mailbox',
    mailbox,
  };
};

export const presentDocument: Presenter = (input) => {
  const { toolName, args } = input;
  if (toolName !== 'output' || args.kind !== 'artifact') return undefined;
  // Name, type and facts are all read from this path. factsOf also puts it in front of every
  // fact's path, so that an edit finds its place from the root of the arguments.
  const at = payloadPath(args);
  const type = approvalArgAt(args, [...at, 'type']);
  return {
    ...requestCard(input, {
      title: 'Create a document?',
      consequence: 'Adds it to Documents. Not now keeps it in this chat only.',
      confirmLabel: 'Create',
      facts: factsOf(args, input.known, {
        at,
        labels: { name: 'Name' },
        words: 'content',
        without: ['kind', 'type', 'citations'],
      }),
    }),
    kind: 'document',
    document: {
      name: textOf(approvalArgAt(args, [...at, 'name'])) ?? 'Untitled',
      type: typeof type === 'string' && type !== '' ? type : 'document',
    },
  };
};

/** The titles that name an act ask for it where the owner decides. */
export const questionOf = ({ title }: ApprovalPresentation): string =>
  title.endsWith('?') ? title : `${title}?`;

/** A message that is turned down is not written again: "Not now" would promise that it comes back. */
export const declineLabelOf = ({ writtenAt }: Readonly<Record<string, unknown>>): string =>
  writtenAt === undefined ? 'Not now' : "Don't send";

/** In the order in which they are asked; the first that knows a call describes it. */
export const PRESENTERS: readonly Presenter[] = [
  presentVendor,
  presentFinancial,
  presentMailbox,
  presentBrowser,
  presentDocument,
  presentKnownAct,
  presentBuiltIn,
];

/**
 * Says what a pending tool call will do. The main process and the window build the same card from the
 * same arguments, so the owner always reads what will really be sent.
 */
export function buildApprovalPresentation(input: ApprovalPresentationInput): ApprovalPresentation {
  for (const present of PRESENTERS) {
    const card = present(input);
    if (card) return withOthers(card, input);
  }
  // Needs no check, as presentOther answers for whatever is left. An unfamiliar tool still gets a
  // card.
  return withOthers(presentOther(input), input);
}

/**
 * With two further acts, "Create a document?" becomes "Create a document, and make 2 more
 * changes?" and the button reads "Yes to all 3", because the card's own act counts too. questionOf
 * makes sure of a closing question mark, so the slice cuts off nothing else. Kind and details stay
 * those of the first card.
 */
function withOthers(
  card: ApprovalPresentation,
  { known: { together = [] } = {} }: ApprovalPresentationInput,
): ApprovalPresentation {
  if (together.length === 0) return card;
  const more = together.length === 1 ? '1 more change' : `${together.length} more changes`;
  return {
    ...card,
    title: `${questionOf(card).slice(0, -1)}, and make ${more}?`,
    confirmLabel: together.length === 1 ? 'Yes to both' : `Yes to all ${together.length + 1}`,
    facts: [...card.facts, ...together],
  };
}

/** An act on the card of another one, with all that its own card would say. */
export function actAsFact(input: ApprovalPresentationInput): ApprovalFact {
  const card = buildApprovalPresentation(input);
  // A fact's own text goes before the value at its path. With neither, the line has an empty
  // value. The result carries no path, so these values cannot be edited from the other card.
  const lines = card.facts.map(({ label, path, text }) => {
    const told = text ?? valueInWords(path && approvalArgAt(input.args, path));
    return label ? `${label}: ${told}` : told;
  });
  return { label: questionOf(card).slice(0, -1), text: lines.join('\n') };
}
