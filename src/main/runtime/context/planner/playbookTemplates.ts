/**
 * Keeps a fixed catalogue of example playbooks as plain data, together with the shape that each
 * entry has. Nothing runs here: templateMatch.ts compares the words of a request with `name` and
 * `templateSearchKeys`, then renders the one best entry as text for the planner. The search keys
 * therefore decide whether an entry is found but are not shown, while `description`,
 * `instructions` and `steps` are shown but do not count towards the score. The order of the array
 * matters for ties only: of two entries with the same score, the earlier one wins.
 */
export interface PlaybookTemplate {
  /**
   * Comes back as `templateId` when this entry wins, so that a caller can tell which template was
   * used. It is neither scored nor printed in the section, so its wording has no effect on
   * matching. Each entry needs an id of its own, since two entries with the same one could not be
   * told apart in the result.
   */
  id: string;
  /**
   * Has two uses: it is printed in the heading of the section, and its words are scored together
   * with the search keys. Renaming an entry can therefore change which requests find it. 'Public
   * tenders that fit' adds `public` and `fit` to the words of its keys: `tenders` is among them
   * already, and `that` is a stop word.
   */
  name: string;
  /**
   * Is printed after `Description:` and not scored. A word that owners are likely to use must also
   * stand in `name` or in a search key, or it does not help to find the entry. For the competitor
   * watch, `websites` counts because of the key 'monitor websites changes', not because the
   * description has it too.
   */
  description: string;
  /**
   * Goes into the section word for word, line breaks included, below the line `Instructions:`.
   * That is why the later lines of the template literals below start at the left margin: any
   * indentation would become part of the text. To this module and the matcher the content is mere
   * text, so a rule such as asking for approval has its effect through whoever reads the section.
   */
  instructions: string;
  /**
   * The order counts, because the section numbers the steps from 1: the first entry below gives
   * `1. Read open invoices`. An empty list is allowed and also drops the line `Reference steps:`.
   * Each step is an object since the renderer reads `step.name`. `readonly` keeps callers from
   * changing the shared list by type only; nothing is frozen at run time.
   */
  steps: readonly { name: string }[];
  /** What owners say when they mean it. */
  templateSearchKeys?: readonly string[];
}

/**
 * Wraps each name in an object and keeps the order, so that the entries below can list plain
 * strings: `steps('Read new reviews', 'Draft answers')` gives `[{ name: 'Read new reviews' }, {
 * name: 'Draft answers' }]`. It must stand above the catalogue, which calls it while the module
 * loads: a `const` function cannot be used before its line has run. In `steps: steps(…)` the first
 * word is the field and the second this function.
 */
const steps = (...names: string[]) => names.map((name) => ({ name }));

/** Playbooks that small businesses ask for again and again, as examples of good plans. */
export const PLAYBOOK_TEMPLATES: readonly PlaybookTemplate[] = [
  {
    id: 'invoice-reminders',
    name: 'Invoice reminders',
    description: 'Finds unpaid invoices and prepares a friendly reminder for each customer.',
    instructions: `Read the open invoices from the accounting connection and keep those past their due date.
Leave out customers who were reminded in the last seven days and those with an open dispute.
Write one reminder for each customer with the invoice numbers, amounts and due dates as they stand in the books. The first reminder is friendly, the second names a date, the third asks for a call.
Show the reminders to the owner for approval before any is sent. Record what was sent.`,
    steps: steps(
      'Read open invoices',
      'Keep the overdue ones that need a reminder',
      'Write the reminders',
      'Get approval and send',
    ),
    templateSearchKeys: [
      'invoice reminder',
      'unpaid invoices',
      'overdue payments',
      'chase late customers',
      'remind customers to pay',
    ],
  },
  {
    id: 'inbox-digest',
    name: 'Morning inbox digest',
    description: 'Sums up the e-mails of the last day and drafts answers to those that wait for one.',
    instructions: `Read the e-mails that came in since the last run. Sort them into: needs an answer, needs a decision, good to know, noise.
For each that needs an answer, write a draft in the owner's style from what the conversation and the workspace say. Never send a draft.
Deliver one short digest: decisions first, then drafts, then the rest in one line each. When nothing needs attention, say so in one sentence.`,
    steps: steps('Read new e-mails', 'Sort by what they need', 'Draft answers', 'Deliver the digest'),
    templateSearchKeys: [
      'inbox summary',
      'summarize emails',
      'email triage',
      'daily email digest',
      'draft replies',
    ],
  },
  {
    id: 'competitor-watch',
    name: 'Competitor watch',
    description: 'Checks the websites of competitors and reports what has changed.',
    instructions: `Read the pages the owner listed for each competitor: prices, offers, news.
Compare them with what the last run saved, and keep only real changes, not new wording or layout.
Report each change with the old and the new value, the link and what it could mean for the owner. Save today's state for the next run. When nothing has changed, stay silent.`,
    steps: steps('Read the pages', 'Compare with the last run', 'Report the changes'),
    templateSearchKeys: [
      'competitor prices',
      'track competitors',
      'monitor websites changes',
      'price monitoring',
      'market watch',
    ],
  },
  {
    id: 'lead-research',
    name: 'New lead research',
    description: 'Finds companies that fit the ideal customer and prepares a first contact.',
    instructions: `Search for companies that match the owner's description of a good customer: field, size, region.
Leave out everyone found in an earlier run and everyone who is a customer already.
For each, note what they do, why they fit, a named contact with the source of it, and a reason to write now. Rate the fit from 0 to 100 and keep the best ten.
Write a first message for each of these as a draft. Do not send anything.`,
    steps: steps(
      'Search for companies',
      'Remove known ones',
      'Research and rate each lead',
      'Draft first messages',
    ),
    templateSearchKeys: [
      'find leads',
      'prospect research',
      'new customers',
      'sales outreach list',
      'lead generation',
    ],
  },
  {
    id: 'weekly-business-report',
    name: 'Weekly business report',
    description: 'Collects the figures of the week and explains what stands out.',
    instructions: `Read the week's sales, spending and open orders from the connected accounts, and the same figures of the week before.
Calculate totals and changes from the records themselves. Never estimate a missing figure: name it as missing.
Write one page: the three things that matter, a table with this week, last week and the change, and what needs a decision. Save it as a document and send the owner the link.`,
    steps: steps('Collect the figures', 'Compare with last week', 'Write the report', 'Deliver it'),
    templateSearchKeys: [
      'weekly report',
      'business summary',
      'sales report',
      'revenue dashboard metrics',
      'monthly numbers',
    ],
  },
  {
    id: 'meeting-preparation',
    name: 'Meeting preparation',
    description: "Prepares a short briefing for each of the day's meetings.",
    instructions: `Read the calendar of the next working day and keep the meetings with people from outside.
For each, gather the last e-mails with them, open tasks and documents, and what is new about their company.
Write half a page for each meeting: who, why, what was agreed last time, what is open, three good questions. Deliver all of them in one message the evening before.`,
    steps: steps("Read tomorrow's calendar", 'Gather what is known', 'Write the briefings', 'Deliver them'),
    templateSearchKeys: [
      'meeting prep',
      'meeting briefing',
      'calendar agenda',
      'prepare calls',
      'tomorrow meetings',
    ],
  },
  {
    id: 'receipts-to-books',
    name: 'Receipts to bookkeeping',
    description: 'Collects receipts and prepares them as expenses.',
    instructions: `Find new receipts and invoices in the mailbox and in the folder the owner named.
Read vendor, date, amount, tax and currency from each. What cannot be read with certainty is left open and marked.
Leave out receipts that were handled before. Propose an account for each from how earlier expenses of that vendor were booked.
Show the list to the owner. Write to the books only what they approve.`,
    steps: steps('Find new receipts', 'Read the details', 'Propose accounts', 'Get approval and record'),
    templateSearchKeys: [
      'receipts',
      'expenses',
      'bookkeeping',
      'categorize spending',
      'scan bills accounting',
    ],
  },
  {
    id: 'public-tenders',
    name: 'Public tenders that fit',
    description: 'Searches procurement sources for new requests for proposals and ranks them.',
    instructions: `Search every connected procurement source for notices that match what the company offers, published since the last run.
Bring the results of all sources together and remove duplicates and notices from earlier runs.
Rate each against the company's profile: what is asked for, region, size, deadline, conditions. Give the reason for each rating with a quote from the notice.
Deliver the best matches with agency, deadline and link, nearest deadline first.`,
    steps: steps(
      'Search all sources',
      'Merge and remove known notices',
      'Rate against the profile',
      'Deliver the best matches',
    ),
    templateSearchKeys: [
      'rfp',
      'tenders',
      'government contracts',
      'request for proposals',
      'bids procurement opportunities',
    ],
  },
  {
    id: 'review-replies',
    name: 'Customer review replies',
    description: 'Watches new customer reviews and drafts an answer to each.',
    instructions: `Read new reviews on the pages the owner listed.
Draft an answer to each in the owner's tone: thank for what was praised, take complaints seriously, offer a way to talk, admit nothing that is not known.
Tell the owner at once about reviews with one or two stars. Collect the others in a weekly overview with what customers praise and criticise most.
Publish nothing without approval.`,
    steps: steps('Read new reviews', 'Draft answers', 'Alert or collect'),
    templateSearchKeys: [
      'customer reviews',
      'reply to reviews',
      'google reviews',
      'feedback monitoring',
      'reputation',
    ],
  },
  {
    id: 'content-calendar',
    name: 'Social media posts',
    description: 'Plans and drafts the posts of the coming week.',
    instructions: `Look at what is new in the business: products, projects, events, documents of the last two weeks. Take the owner's guidelines for tone and topics into account.
Propose a post for each day the owner wants one, each about one thing, with a text that fits the platform and an idea for a picture.
Do not repeat what was posted in the last month. Deliver the week as one document for approval. Publish nothing by yourself.`,
    steps: steps('Gather what is new', 'Plan the week', 'Write the posts', 'Deliver for approval'),
    templateSearchKeys: [
      'social media posts',
      'content calendar',
      'linkedin instagram',
      'newsletter ideas',
      'marketing posts',
    ],
  },
];
