import type { RoomRequiredReview } from './roomRequest.ts';

/** Prepared work that one click starts in a room: from its slash menu, or from a to-do's card on Home. */
export interface DecisionCommand {
  id: string;
  programId: string;
  /** What the room is asked. */
  message: string;
  /** The room's run must put this to the owner before it ends. */
  requiredReview?: RoomRequiredReview;
  slashCommand: string;
  menuLabel: string;
  menuDescription: string;
  cardTitle: string;
  actionLabel: string;
  openLabel: string;
  openHref: string;
}

const inRoom = (programId: string, roomName: string) => ({
  programId,
  openLabel: `Open ${roomName}`,
  openHref: `/programs/${programId}`,
});

export const DECISION_COMMANDS: readonly DecisionCommand[] = [
  {
    ...inRoom('kv-shipments', 'Shipment Watch'),
    id: 'kv-shipments.delays',
    slashCommand: '/delays',
    menuLabel: 'Delayed shipments',
    menuDescription: 'What is late or held, and a notice for the customer',
    cardTitle: 'A delayed shipment needs a notice',
    actionLabel: 'Draft the notice',
    message:
      'Find the shipments that are late or held, the costliest first. For the most urgent one, draft a notice to its customer from what the records show.',
    requiredReview: { question: 'Is this notice right for the customer?' },
  },
  {
    ...inRoom('kv-quotes', 'Quote Desk'),
    id: 'kv-quotes.quote',
    slashCommand: '/quote',
    menuLabel: 'Price a request',
    menuDescription: 'A quote for the request that has waited longest',
    cardTitle: 'A request for a quote is waiting',
    actionLabel: 'Prepare the quote',
    message:
      'Price the open request for a quote that has waited longest, from the rate sheets. Show each charge and the margin, and draft the answer.',
    requiredReview: { question: 'Do you approve this quote?' },
  },
  {
    ...inRoom('kv-messages', 'Message Triage'),
    id: 'kv-messages.overnight',
    slashCommand: '/overnight',
    menuLabel: 'Overnight messages',
    menuDescription: 'What came in, and what needs a reply first',
    cardTitle: 'Messages came in overnight',
    actionLabel: 'Sort them',
    message:
      'Sort the messages that came in overnight. Tell me which need a reply first and why, and which need nothing.',
  },
  {
    ...inRoom('kv-books', 'Freight Bookkeeping'),
    id: 'kv-books.invoices',
    slashCommand: '/invoices',
    menuLabel: 'Match carrier invoices',
    menuDescription: 'Invoices against their shipments, with what does not agree',
    cardTitle: 'Carrier invoices are ready to be matched',
    actionLabel: 'Match them',
    message:
      'Match the open carrier invoices to their shipments and propose an account for each. List those that do not agree, with the difference.',
    requiredReview: { question: 'Do you agree with how these invoices are coded?' },
  },
];

/** An id that two commands share names neither. */
export function getDecisionCommand(commandId: string): DecisionCommand | undefined {
  const [command, second] = DECISION_COMMANDS.filter(({ id }) => id === commandId);
  return second ? undefined : command;
}

export interface DecisionCommandRef {
  commandId: string;
  /** Names the decision, so that it shows as one card however many to-dos stand for it. */
  decisionKey: string;
}

/** As a to-do keeps it in its suggestion context. */
export const formatDecisionCommandRef = ({ commandId, decisionKey }: DecisionCommandRef): string =>
  `decision-command:${commandId}:${decisionKey}`;

/** The command need not be registered. */
export function parseDecisionCommandRef(text: string | null | undefined): DecisionCommandRef | undefined {
  const [, commandId, decisionKey] = /^decision-command:([^\s:]+):(\S.*)$/.exec(text?.trim() ?? '') ?? [];
  return commandId && decisionKey ? { commandId, decisionKey } : undefined;
}
