import { z } from 'zod';
import { expenseReadingSchema, MAX_SOURCE_EVIDENCE } from '#shared/expenses/expenseCandidate.ts';
import { isRecord } from '#shared/isRecord.ts';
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

// What an agent says when it publishes a card: the schema that it is shown, and the reading of what it sent.

const MAX_QUESTIONS = 8;
const MAX_CAUTIONS = 8;
const MAX_PROPOSALS = 4;
const MAX_LINE = 500;
const MAX_EXCERPT = 20_000;

const text = (description?: string) => ({ type: 'string', ...(description && { description }) });
const oneOf = (values: readonly string[], description: string) => ({ ...text(description), enum: values });
const list = (items: object, description: string) => ({ type: 'array', items, description });
const object = (properties: object, required: string[], description?: string) => ({
  type: 'object',
  ...(description && { description }),
  properties,
  required,
});
const quickBooksRef = object({ id: text(), name: text() }, ['id', 'name']);

/** Flat, without unions or nulls, so that every vendor takes it. */
export const PUBLICATION_JSON_SCHEMA = object(
  {
    source: object(
      {
        kind: oneOf(['gmail', 'provided'], '"gmail" for a message in the room\'s Gmail, else "provided"'),
        messageId: text('gmail: the message that you read'),
        reference: text(
          'provided: names this one item, the same each time: an invoice number, a URL, "weekly-report-2025-03-10"',
        ),
        label: text('provided: what the owner calls it, such as "Invoice 1042 from Acme"'),
        excerpt: text('provided: the passage that the card rests on, word for word'),
      },
      ['kind'],
    ),
    workType: oneOf(
      roomWorkTypeSchema.options,
      'draft: a text to review and send. decision: the owner must choose. action: the owner must do something. expense_candidate: a receipt to book.',
    ),
    title: text('Names the item and what it needs, in under 80 characters'),
    finding: text('What you found and why it matters, in one to three plain sentences'),
    draft: text(
      'The text that would be sent or used, complete and without a subject line. No placeholder, no attachment, no promise that the owner has not made. Empty while it depends on an open question.',
    ),
    missing: list(
      object(
        {
          key: text('Short and stable, such as "delivery_day"'),
          label: text('The question'),
          options: list(
            object({ value: text(), label: text() }, ['value', 'label']),
            `2 to ${MAX_QUESTION_CHOICES} real choices. Required unless open is true.`,
          ),
          suggested: text('The value of your best guess'),
          why: text('Why you guess that'),
          open: { type: 'boolean', description: 'The answer is not one of a few: a name, an amount' },
        },
        ['key', 'label'],
      ),
      'Open questions that only the owner can answer',
    ),
    cautions: list(text(), 'What the owner should check before acting. Usually none.'),
    priority: oneOf(['normal', 'high'], '"high" only for what cannot wait a day'),
    sourceItemId: text('In a source review: the id of the item'),
    proposedActions: list(
      object(
        {
          key: text(),
          label: text('The button, in two to four words'),
          objective: text('What the room is to do when it is pressed'),
          summary: text('One line'),
          primary: { type: 'boolean', description: 'Doing this finishes the card' },
          fastPath: object(
            { tool: text('Its bare name'), input: { type: 'object' } },
            ['tool', 'input'],
            "When one call of the room's source does it. Never one that sends or deletes.",
          ),
        },
        ['key', 'label', 'objective'],
      ),
      `Up to ${MAX_PROPOSALS} follow-ups that this room's tools can carry out. Usually none.`,
    ),
    expenseCandidate: object(
      {
        vendor: text(),
        vendorRef: quickBooksRef,
        amount: { type: 'number', description: 'The total that was paid' },
        currency: text('USD'),
        transactionDate: text('YYYY-MM-DD'),
        paymentType: { ...text(), enum: ['Cash', 'Check', 'CreditCard'] },
        category: text(),
        categoryAccountRef: quickBooksRef,
        destinationAccount: text('The card or account that paid'),
        sourceAccountRef: quickBooksRef,
        sourceEvidence: text('The lines of the receipt'),
        status: { ...text(), enum: ['missing_info', 'ready_for_review', 'possible_duplicate'] },
        possibleDuplicateOf: text('In words for the owner'),
      },
      ['vendor', 'status'],
      'Only for expense_candidate. Leave out what you do not know. Refs only as a QuickBooks tool gave them.',
    ),
  },
  ['source', 'workType', 'title', 'finding'],
);

const clip = (value: string, max: number): string =>
  value.length > max ? `${value.slice(0, max - 1).toWellFormed()}…` : value;
const clipped = (max: number) =>
  z
    .string()
    .trim()
    .transform((value) => clip(value, max));
const required = (max: number) =>
  z
    .string()
    .trim()
    .min(1)
    .transform((value) => clip(value, max));
const id = z.string().trim().min(1).max(MAX_LINE);

/** Without a `ref`: what a choice does in the application is never a model's to say. */
const choiceSchema = z.union([
  z.object({ value: id.optional(), label: required(MAX_LINE) }),
  required(MAX_LINE).transform((label) => ({ value: undefined, label })),
]);

const questionSchema = z
  .object({
    key: id.refine((key) => key !== '__proto__', 'choose another key'),
    label: required(MAX_LINE),
    options: z
      .array(choiceSchema)
      .max(MAX_QUESTION_CHOICES)
      .refine((options) => options.length !== 1, 'give at least 2 options')
      .default([]),
    suggested: z.string().trim().optional(),
    why: clipped(MAX_LINE).optional(),
    open: z.boolean().optional(),
  })
  .transform(({ key, label, options: given, suggested, why, open }): CardQuestion => {
    if (given.length === 0) return { key, label, ...(open && { open }) };
    const options = given.map((choice) => ({ value: choice.value ?? choice.label, label: choice.label }));
    const guess =
      options.find(({ value }) => value === suggested) ?? options.find((one) => one.label === suggested);
    return { key, label, options, ...(guess && { suggested: guess.value, ...(why && { why }) }) };
  });

const hasOwnKeys = (items: readonly { key: string }[]) =>
  new Set(items.map(({ key }) => key)).size === items.length;

const sourceSchema = z.discriminatedUnion('kind', [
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
]);

/** Models write null or nothing at all for what they mean to leave out. A tool's arguments stay as they are. */
function withoutBlanks(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(isGiven).map(withoutBlanks);
  if (!isRecord(value)) return value;
  const given = Object.entries(value).filter(([, member]) => isGiven(member));
  return Object.fromEntries(
    given.map(([key, member]) => [key, key === 'input' ? member : withoutBlanks(member)]),
  );
}
const isGiven = (value: unknown) => value !== null && value !== '';

export const publicationSchema = z.preprocess(
  withoutBlanks,
  z
    .object({
      source: sourceSchema,
      sourceItemId: id.optional(),
      workType: roomWorkTypeSchema.optional(),
      priority: z.enum(['normal', 'high']).optional(),
      title: required(MAX_CARD_TITLE),
      finding: required(MAX_CARD_FINDING),
      // Never cut: the owner would send half a letter.
      draft: z.string().trim().max(MAX_CARD_DRAFT).default(''),
      missing: z
        .array(questionSchema)
        .max(MAX_QUESTIONS)
        .refine(hasOwnKeys, 'each needs its own key')
        .default([]),
      cautions: z.array(clipped(MAX_LINE)).max(MAX_CAUTIONS).default([]),
      proposedActions: z
        .array(actionProposalSchema)
        .max(MAX_PROPOSALS)
        .refine(hasOwnKeys, 'each needs its own key')
        .default([]),
      expenseCandidate: expenseReadingSchema
        .extend({ sourceEvidence: clipped(MAX_SOURCE_EVIDENCE).default('') })
        .optional(),
    })
    .refine(({ workType, expenseCandidate }) => workType !== 'expense_candidate' || expenseCandidate, {
      path: ['expenseCandidate'],
      message: 'is required for the work type expense_candidate',
    }),
);
export type Publication = z.infer<typeof publicationSchema>;
