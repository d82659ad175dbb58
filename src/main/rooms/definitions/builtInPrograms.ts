/*
 * Holds the program definitions that ship with the app, as plain data built once when the module
 * loads. Small builders fill in the repeated parts, each constant describes one program, and the
 * list at the end puts them together. Packs and programs meet through strings: a program lists
 * pack ids, and its faces list agent names, so a rename on one side has to be made on the other
 * too. The definitions also hold regular expressions as strings, which are compiled elsewhere.
 */
import { RFP_PACK_IDS } from '#shared/packs/packIds.ts';
import {
  INBOX_PROGRAM_ID,
  RFP_PROGRAM_ID,
  type Persona,
  type ProgramDefinition,
} from '#shared/rooms/index.ts';
import { INBOX_WORK_CONTRACT } from './inboxWorkContract.ts';

/**
 * Derives the id and the route from one value so that they cannot drift apart: at('stock-watch')
 * gives the route /programs/stock-watch.
 */
const at = (id: string) => ({ id, route: `/programs/${id}` });

/**
 * Attribution is what connects a face with work or agents, by a label pattern or by agent names.
 * Left out, it is an empty object, and the face claims neither.
 */
const face = (
  name: string,
  role: string,
  iconKey: string,
  colorKey: string,
  attribution: Persona['attribution'] = {},
): Persona => ({
  name,
  role,
  iconKey,
  colorKey,
  attribution,
});

/**
 * A constant because the RFP program uses the same object twice, among its personas and as the
 * gate persona of its room. The stem "qualif" covers qualify, qualified and qualification alike.
 */
const ODILE = face('Odile', 'Brings you the bids that need a yes or a no', 'scale', 'amber', {
  labelPattern: 'qualif|bid decision',
});

/**
 * Tamsin has agent names but no label pattern, while the other two have patterns and no agent
 * names. The double backslash matters: in a string, a single \b would be a backspace and not a
 * word boundary. So "proposal" has to stand as a whole word, whereas "draft" also matches inside
 * "drafted". In the gate pattern the caret binds only the first alternative: "Draft a proposal for
 * a bridge" has to begin the title, but "RFP" may stand anywhere in it as a word of its own.
 */
const RFP: ProgramDefinition = {
  ...at(RFP_PROGRAM_ID),
  name: 'Government RFP Scout',
  roomHandle: '#rfp',
  description:
    'Finds the open federal, state and local solicitations that fit what you sell, tells you which are worth a bid, and drafts the proposal when you say go.',
  contributingPackIds: RFP_PACK_IDS,
  usesCompanyState: true,
  personas: [
    // Without a pattern: all work that is not the others' is hers.
    face('Tamsin', 'Sweeps the sources for bids that fit', 'telescope', 'teal', {
      agentTemplateNames: ['Federal RFP Scout', 'State and Local RFP Scout'],
    }),
    ODILE,
    face('Emrys', 'Drafts your proposals', 'pen-line', 'indigo', {
      labelPattern: 'draft|tailor|\\bproposal\\b',
    }),
  ],
  room: { oneFace: true, faceRole: 'Finds bids, weighs them and drafts your proposals', gatePersona: ODILE },
  actionGuidance: {
    useful: [
      'Check the requirements of the solicitation against what the company can show.',
      'List what is still missing for a bid, with the dates by which it is needed.',
      'Draft questions for the contracting officer, or a short bid or no-bid note.',
    ],
    never: [
      'Submitting a bid, or contacting the agency, for the owner.',
      'Claiming a certification, a past contract or a price that the owner has not confirmed.',
    ],
  },
  outcomeSources: ['rfp_pipeline'],
  gateTaskTitlePattern: '^Draft a proposal for |\\bRFP\\b',
};

/**
 * The background routine names a workflow of the same pack that the program lists, by its display
 * name. The work contract has to pass its schema without being altered, which the definition tests
 * check. Those tests also match older chats titled "[Room] #inbox" to this program, so a changed
 * handle would no longer fit such chats.
 */
const INBOX: ProgramDefinition = {
  ...at(INBOX_PROGRAM_ID),
  name: 'Inbox Triage',
  roomHandle: '#inbox',
  description:
    'Reads your new Gmail messages, puts the few that need a reply or a decision in front of you with a draft, and sums up the rest. Nothing is sent until you send it.',
  contributingPackIds: ['email-triage'],
  backgroundRoutine: { packId: 'email-triage', workflowName: 'Inbox Watch' },
  usesCompanyState: false,
  personas: [
    face('Ivo', 'Reads your mail and drafts your replies', 'mail', 'sky', {
      agentTemplateNames: ['Inbox Assistant'],
    }),
  ],
  workContract: INBOX_WORK_CONTRACT,
  actionGuidance: {
    useful: [
      'Draft the reply that the sender is waiting for, or a polite no.',
      'Look up the earlier emails with this sender that bear on the question.',
      'Put a date or a deadline that the email names on the calendar.',
    ],
    never: [
      'Following a link, opening an attachment or paying something because the email asks for it.',
      'Deleting mail, unsubscribing, or forwarding it to an address that the owner has not named.',
      'Promising a price, a date or a refund that the owner has not confirmed.',
    ],
  },
};

/**
 * The agent name under Hollis happens to equal the name of the program, but it stands for the
 * agent that the pack installs. Change it with the pack, not with the program's title.
 */
const BOOKS: ProgramDefinition = {
  ...at('quickbooks'),
  name: 'QuickBooks Accountant',
  roomHandle: '#quickbooks',
  description:
    'Answers questions from your QuickBooks Online books in plain words, keeps an eye on cash and overdue invoices, and logs an expense once you approve it.',
  contributingPackIds: ['quickbooks-accountant'],
  usesCompanyState: false,
  personas: [
    face('Hollis', 'Keeps your books and explains them', 'scale', 'amber', {
      agentTemplateNames: ['QuickBooks Accountant'],
    }),
  ],
  actionGuidance: {
    useful: [
      'Show the transactions behind a figure, or compare it with the period before.',
      'Check whether an expense is in the books already.',
      'Draft a friendly reminder for an overdue invoice.',
    ],
    never: ['Paying a bill, or changing or deleting an entry in the books.', 'Giving tax or legal advice.'],
  },
};

/**
 * Here the program id and the pack id are the same string, yet they are looked up separately: the
 * first is the key of the room, the second the key of the installed pack.
 */
const STOCKS: ProgramDefinition = {
  ...at('stock-watch'),
  name: 'Stock Watch',
  roomHandle: '#stock-watch',
  description:
    'Gathers prices, analyst consensus and news for the stocks you hold into one morning brief. It reports; it never advises.',
  contributingPackIds: ['stock-watch'],
  usesCompanyState: false,
  personas: [
    face('Linus', 'Follows your stocks and the news about them', 'telescope', 'indigo', {
      agentTemplateNames: ['Portfolio Watch Analyst'],
    }),
  ],
  actionGuidance: {
    useful: [
      'Find the news behind a move in price.',
      'Sum up what analysts changed, with dates and sources.',
    ],
    never: ['Advising to buy, hold or sell.', 'Predicting a price.'],
  },
};

/**
 * The prefix goes into the id, the route and the handle: the key "quotes" becomes kv-quotes,
 * /programs/kv-quotes and #kv-quotes. With no packs, and a lead without agent names, such a
 * program gets no crew from an installed pack.
 */
const demo = (key: string, name: string, description: string, lead: Persona): ProgramDefinition => ({
  ...at(`kv-${key}`),
  name,
  roomHandle: `#kv-${key}`,
  description,
  contributingPackIds: [],
  usesCompanyState: false,
  personas: [lead],
  demo: true,
});

/** The desks of Kel Vane, the freight company of the demo workspace. */
const DEMO_PROGRAMS = [
  demo(
    'shipments',
    'Shipment Watch',
    'Follows every shipment under way and raises the ones that are late, held or about to cost money.',
    face('Marlow', 'Watches the shipments', 'telescope', 'teal'),
  ),
  demo(
    'quotes',
    'Quote Desk',
    'Takes in requests for quotes, prices them from the rate sheets and drafts the answer for your approval.',
    face('Ines', 'Answers requests for quotes', 'pen-line', 'indigo'),
  ),
  demo(
    'messages',
    'Message Triage',
    'Sorts what customers, carriers and brokers wrote overnight and shows what needs a reply first.',
    face('Corin', 'Sorts the messages', 'mail', 'sky'),
  ),
  demo(
    'books',
    'Freight Bookkeeping',
    'Matches carrier invoices to shipments, codes them and holds back the ones that do not agree.',
    face('Bea', 'Codes the invoices', 'scale', 'amber'),
  ),
];

/**
 * A face names the agents of its pack, which is how a room finds its crew. Receipts have no program of their own:
 * any room that is bound to QuickBooks can take them.
 */
export const PROGRAMS: readonly ProgramDefinition[] = [RFP, INBOX, BOOKS, STOCKS, ...DEMO_PROGRAMS];
