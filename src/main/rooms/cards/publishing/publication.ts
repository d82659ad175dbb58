/*
 * Defines the input of a published card as zod schemas and turns what a model sends into one
 * predictable shape. Small text rules at the top either shorten a value or refuse it, and the
 * schemas for source, question, proposal and expense are built from them. These meet in one object
 * schema, where the helpers from leftOut.ts drop nulls and empty texts before the inner schemas
 * see them. Left-out texts and lists then become '' or [], so the code that writes the card need
 * not test for them.
 */
import { z } from 'zod';
import { anyObject, partlyShown, requiredText } from '#main/tools/index.ts';
import {
  expenseCandidateStatusSchema,
  expensePaymentTypeSchema,
  expenseReadingSchema,
  MAX_SOURCE_EVIDENCE,
} from '#shared/expenses/expenseCandidate.ts';
import {
  actionProposalSchema,
  MAX_CARD_DRAFT,
  MAX_CARD_FINDING,
  MAX_CARD_SOURCE_LABEL,
  MAX_CARD_TITLE,
  MAX_QUESTION_CHOICES,
  roomWorkTypeSchema,
  type CardQuestion,
} from '#shared/rooms/index.ts';
import { leftOut, parts } from './leftOut.ts';

// What an agent says when it publishes a card. It is shown flat pieces, without unions or nulls, so that every vendor
// takes them.

const MAX_QUESTIONS = 8;
/**
 * A ninth caution is refused, while one that is too long is merely cut. writeRoomCard may still
 * add a caution of its own on top of these.
 */
const MAX_CAUTIONS = 8;
const MAX_PROPOSALS = 4;
/**
 * Serves two opposite rules: labels, reasons and cautions are cut to this length, but an id that
 * exceeds it is refused.
 */
const MAX_LINE = 500;
/**
 * The excerpt is cut here without an ellipsis, because writeRoomCard checks whether the quoted
 * passage was observed and an added mark would be no part of it.
 */
const MAX_EXCERPT = 20_000;

const text = (description: string) => z.string().optional().describe(description);
/**
 * The ellipsis counts towards the limit: with a max of 500, a text of 600 keeps 499 characters and
 * gets "…". The slice may split an emoji, and toWellFormed replaces the half that is left, so no
 * broken surrogate is stored.
 */
const clip = (value: string, max: number): string =>
  value.length > max ? `${value.slice(0, max - 1).toWellFormed()}…` : value;
/**
 * Trims before it measures, so surrounding spaces use up none of the limit.
 */
const clipped = (max: number) =>
  z
    .string()
    .trim()
    .transform((value) => clip(value, max));
const required = (max: number) => requiredText.transform((value) => clip(value, max));
/**
 * Refused and not clipped, because a shortened id would name another item or none.
 */
const id = requiredText.refine(({ length }) => length <= MAX_LINE, 'is too long');
/**
 * Keys "day" and "day" give a set of 1 for 2 items and fail; an empty list passes.
 */
const hasOwnKeys = (items: readonly { key: string }[]) =>
  new Set(items.map(({ key }) => key)).size === items.length;

/**
 * The first shape is flat, with everything but the kind optional; the union after it holds the
 * real rule, that gmail needs a messageId and provided needs a reference. Fields of the other kind
 * are stripped by the union, so a label on a gmail source does not reach the card.
 */
const source = partlyShown(
  {
    kind: z
      .enum(['gmail', 'provided'])
      .describe('"gmail" for a message in the room\'s Gmail, else "provided"'),
    messageId: text('gmail: the message that you read'),
    reference: text(
      'provided: names this one item, the same each time: an invoice number, a URL, "weekly-report-2025-03-10"',
    ),
    label: text('provided: what the owner calls it, such as "Invoice 1042 from Acme"'),
    excerpt: text('provided: the passage that the card rests on, word for word'),
  },
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('gmail'), messageId: id }),
    z.object({
      kind: z.literal('provided'),
      reference: id,
      label: clipped(MAX_CARD_SOURCE_LABEL).optional(),
      excerpt: z
        .string()
        .trim()
        .transform((value) => value.slice(0, MAX_EXCERPT))
        .default(''),
    }),
  ]),
);

/** Without a `ref`: what a choice does in the application is never a model's to say. */
const choice = z.preprocess(
  (given) => (typeof given === 'string' ? { label: given } : given),
  z.object({ value: id.optional(), label: required(MAX_LINE) }),
);

/**
 * Blank choices are gone before this runs: ['Friday', ''] arrives as one option and is refused,
 * since a single option is no choice. An empty list passes here even without `open`; the tool puts
 * the questions to questionChoicesRefusal afterwards.
 */
const question = z
  .object({
    key: id
      .refine((key) => key !== '__proto__', 'choose another key')
      .describe('Short and stable, such as "delivery_day"'),
    label: required(MAX_LINE).describe('The question'),
    options: z
      .array(choice)
      .max(MAX_QUESTION_CHOICES)
      .refine((options) => options.length !== 1, 'give at least 2 options')
      .default([])
      .describe('2 or more real choices. Required unless open is true.'),
    suggested: text('The value of your best guess'),
    why: clipped(MAX_LINE).optional().describe('Why you guess that'),
    open: z.boolean().optional().describe('The answer is not one of a few: a name, an amount'),
  })
  .transform(({ key, label, options: given, suggested, why, open }): CardQuestion => {
    // Without options a suggestion has nothing to point at, so `suggested` and `why` are dropped.
    if (given.length === 0) return { key, label, ...(open && { open }) };
    // A bare "Friday" becomes value and label alike, so each option has a value to be matched and
    // stored.
    const options = given.map((one) => ({ value: one.value ?? one.label, label: one.label }));
    // Models often give the label where the value is meant. With { value: 'mon', label: 'Monday'
    // }, "Monday" matches no value, is found by its label and is stored as 'mon'. Values are tried
    // first, across all options, so a label cannot win over an exact value.
    const guess =
      options.find(({ value }) => value === suggested?.trim()) ??
      options.find((one) => one.label === suggested?.trim());
    // A guess that matches no option is dropped, and its reason with it. `open` is dropped too
    // once there are options.
    return { key, label, options, ...(guess && { suggested: guess.value, ...(why && { why }) }) };
  });

/**
 * The key outlives this call: on republication, a new proposal gives way to a stored one of the
 * same key that is no longer available. The `input` of a fast path keeps its nulls and empty
 * texts, because withoutBlanks passes over that key.
 */
const proposal = partlyShown(
  {
    key: z.string(),
    label: z.string().describe('The button, in two to four words'),
    objective: z.string().describe('What the room is to do when it is pressed'),
    summary: text('One line'),
    primary: z.boolean().optional().describe('Doing this finishes the card'),
    fastPath: z
      .object({ tool: z.string().describe('Its bare name'), input: anyObject })
      .optional()
      .describe("When one call of the room's source does it. Never one that sends or deletes."),
  },
  actionProposalSchema,
);

const quickBooksRef = z.object({ id: z.string(), name: z.string() }).optional();
/**
 * The wording of possibleDuplicateOf matters: when a republished card words the doubt differently,
 * the owner's earlier duplicate review is not carried over.
 */
const expense = partlyShown(
  {
    vendor: z.string(),
    vendorRef: quickBooksRef,
    amount: z.number().optional().describe('The total that was paid'),
    currency: text('USD'),
    transactionDate: text('YYYY-MM-DD'),
    paymentType: expensePaymentTypeSchema.optional(),
    category: z.string().optional(),
    categoryAccountRef: quickBooksRef,
    destinationAccount: text('The card or account that paid'),
    sourceAccountRef: quickBooksRef,
    sourceEvidence: text('The lines of the receipt'),
    status: expenseCandidateStatusSchema,
    possibleDuplicateOf: text('In words for the owner'),
  },
  expenseReadingSchema.extend({ sourceEvidence: clipped(MAX_SOURCE_EVIDENCE).default('') }),
);

/**
 * `parts` cleans the inside of the source but still demands one, whereas `leftOut` also accepts a
 * field that is missing, null or empty. The transforms that supply '' and [] must stand after
 * `leftOut`, which yields undefined for such a field. The last refinement compares two fields, so
 * it sits on the whole object and names expenseCandidate as the path of its message.
 */
export const publicationSchema = z
  .object({
    source: parts(source),
    workType: leftOut(roomWorkTypeSchema).describe(
      'draft: a text to review and send. decision: the owner must choose. action: the owner must do something. expense_candidate: a receipt to book.',
    ),
    title: required(MAX_CARD_TITLE).describe('Names the item and what it needs, in under 80 characters'),
    finding: required(MAX_CARD_FINDING).describe(
      'What you found and why it matters, in one to three plain sentences',
    ),
    // Never cut: the owner would send half a letter.
    draft: leftOut(
      z
        .string()
        .trim()
        .refine(({ length }) => length <= MAX_CARD_DRAFT, 'is too long'),
    )
      .transform((draft) => draft ?? '')
      .describe(
        'The text that would be sent or used, complete and without a subject line. No placeholder, no attachment, no promise that the owner has not made. Empty while it depends on an open question.',
      ),
    missing: leftOut(z.array(question).max(MAX_QUESTIONS).refine(hasOwnKeys, 'each needs its own key'))
      .transform((questions) => questions ?? [])
      .describe('Open questions that only the owner can answer'),
    cautions: leftOut(z.array(clipped(MAX_LINE)).max(MAX_CAUTIONS))
      .transform((cautions) => cautions ?? [])
      .describe('What the owner should check before acting. Usually none.'),
    priority: leftOut(z.enum(['normal', 'high'])).describe('"high" only for what cannot wait a day'),
    sourceItemId: leftOut(id).describe('In a source review: the id of the item'),
    proposedActions: leftOut(
      z.array(proposal).max(MAX_PROPOSALS).refine(hasOwnKeys, 'each needs its own key'),
    )
      .transform((proposals) => proposals ?? [])
      .describe("Follow-ups that this room's tools can carry out. Usually none."),
    expenseCandidate: leftOut(expense).describe(
      'Only for expense_candidate. Leave out what you do not know. Refs only as a QuickBooks tool gave them.',
    ),
  })
  .refine(({ workType, expenseCandidate }) => workType !== 'expense_candidate' || expenseCandidate, {
    path: ['expenseCandidate'],
    message: 'is required for the work type expense_candidate',
  })
  // A model is asked for the work type, and a card without one is none the less kept.
  .meta({ required: ['source', 'workType', 'title', 'finding'] });
export type Publication = z.infer<typeof publicationSchema>;
