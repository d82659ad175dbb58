import { hash, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { daySchema, defineTool, filledText, type ServerTool } from '../common/serverTool.ts';
import type { Books } from './books.ts';

// All of an input is strict. With an `Id` and a `SyncToken` the same request would change what is in the books, and
// beside a record another one could stand, for the owner to read when they approve the call.

const MAX_DOC_NUMBER = 21;
const MAX_REQUEST_ID = 50;

const reference = z.strictObject({ value: filledText, name: z.string().optional() });

const cents = (amount: number) => Math.round(amount * 100);

const PurchaseSchema = z
  .strictObject({
    AccountRef: reference.describe('The bank or credit card account that paid'),
    PaymentType: z.enum(['Cash', 'Check', 'CreditCard']),
    Line: z
      .array(
        z.strictObject({
          Amount: z.number(),
          Description: z.string().optional(),
          DetailType: z.literal('AccountBasedExpenseLineDetail'),
          AccountBasedExpenseLineDetail: z.strictObject({
            AccountRef: reference.describe('The expense category'),
          }),
        }),
      )
      .min(1),
    EntityRef: reference
      .extend({ type: z.literal('Vendor').optional() })
      .optional()
      .describe('The vendor'),
    TxnDate: daySchema.optional(),
    TotalAmt: z.number().optional(),
    CurrencyRef: reference.optional(),
    DocNumber: filledText.max(MAX_DOC_NUMBER).optional(),
    PrivateNote: z.string().optional(),
  })
  // QuickBooks books the lines and ignores the total, which is what the owner has read.
  .refine(
    ({ TotalAmt, Line }) =>
      TotalAmt === undefined || cents(TotalAmt) === cents(Line.reduce((sum, { Amount }) => sum + Amount, 0)),
    { path: ['TotalAmt'], message: 'must be the sum of the lines' },
  );

const VendorSchema = z.strictObject({ DisplayName: z.string().trim().pipe(filledText) });

const AttachableSchema = z.strictObject({
  Note: filledText,
  AttachableRef: z
    .array(z.strictObject({ EntityRef: z.strictObject({ type: z.string(), value: z.string() }) }))
    .min(1),
});

/** The service answers a request id that it knows with its first answer, and saves nothing again. */
async function create(books: Books, entity: string, body: object, requestid: string = randomUUID()) {
  const path = entity.toLowerCase();
  const answer = await books.ask({
    doing: `creating ${path}`,
    path,
    query: { requestid },
    body,
    answers: entity,
  });
  return { [entity]: answer[entity] };
}

export const writingTools: ServerTool<Books>[] = [
  defineTool({
    name: 'create_purchase',
    description:
      'Post one expense to QuickBooks, with ids from search_accounts and search_vendors. With a DocNumber it is saved only once.',
    input: z.strictObject({ params: z.strictObject({ purchase: PurchaseSchema }) }),
    isReadOnly: false,
    run({ params: { purchase } }, books: Books) {
      // Without a number, two equal purchases may both be meant.
      const digest = purchase.DocNumber && hash('sha256', JSON.stringify(purchase)).slice(0, MAX_REQUEST_ID);
      return create(books, 'Purchase', purchase, digest);
    },
  }),
  defineTool({
    name: 'create_vendor',
    description: 'Add a vendor to QuickBooks, once search_vendors finds none.',
    input: z.strictObject({ params: z.strictObject({ vendor: VendorSchema }) }),
    isReadOnly: false,
    run: ({ params }, books: Books) => create(books, 'Vendor', params.vendor),
  }),
  defineTool({
    name: 'create_attachable',
    description: 'Add a note to a record in QuickBooks, such as a Purchase.',
    input: z.strictObject({ params: z.strictObject({ attachable: AttachableSchema }) }),
    isReadOnly: false,
    run: ({ params }, books: Books) => create(books, 'Attachable', params.attachable),
  }),
];
