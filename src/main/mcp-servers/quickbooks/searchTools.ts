/*
 * Builds one search tool for each kind of record from a `Search` description. Criteria become a
 * where clause with quoted values, `read` fetches the matching rows page by page, and the answer
 * holds them in brief, or whole if there is just one. Where amounts are named, a count and sums
 * per currency are added. Rows stay `unknown` throughout and are read through `memberOf`, so a
 * missing field gives undefined instead of an exception.
 */
import { z } from 'zod';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { defineTool, type ServerTool } from '../common/serverTool.ts';
import type { Books } from './books.ts';

type Row = Record<string, unknown>;

interface Search {
  entity: string;
  finds: string;
  fields: [string, ...string[]];
  /** What tells one row from the others. A whole one is up to ten times as long. */
  inBrief(row: Row): Row;
  /** Amounts to add up over all that was found. */
  sums?: string[];
  /** The day by which the first rows are the most urgent ones. */
  order?: string;
}

/** The most that the service gives at once. */
const PAGE_ROWS = 1000;

const scalar = z.union([z.string(), z.number(), z.boolean()]);
/**
 * A lone value becomes a list of one, so the rest deals with lists only. A missing value and an
 * empty list are both refused. The input is `unknown`, so `meta` has to name the types for the
 * tool's schema.
 */
const values = z
  .unknown()
  .transform((given) => [given].flat())
  .pipe(z.array(scalar).min(1))
  .meta({ type: ['string', 'number', 'array'] });

/** Always quoted, so that no value can end its criterion. */
const quoted = (value: z.output<typeof scalar>) => `'${String(value).replaceAll(/['\\]/g, String.raw`\$&`)}'`;

const memberOf = (thing: unknown, name: string): unknown => (isRecord(thing) ? thing[name] : undefined);

function searchTool({ entity, finds, fields, inBrief, sums = [], order }: Search): ServerTool<Books> {
  const criterion = z.strictObject({
    field: z.enum(fields),
    operator: z.enum(['=', '<', '>', '<=', '>=', 'LIKE', 'IN']).optional(),
    value: values,
  });
  const params = z.strictObject({
    criteria: z.array(criterion).optional().describe('All must hold. In LIKE, % is any text'),
    limit: z.int().min(1).optional(),
  });
  const things = `${entity.toLowerCase()}s`;

  // Reads until `most` rows are there or the service has no more. For a limit of 1500 it asks for
  // 1000 rows from position 1, then for 500 from position 1001.
  async function read(books: Books, where: string, most: number): Promise<unknown[]> {
    // What is entered while the pages are read moves the others on, and one of them comes again.
    const rows = new Map<unknown, unknown>();
    let start = 1;
    for (let isFull = true; isFull && rows.size < most;) {
      const size = Math.min(PAGE_ROWS, most - rows.size);
      const query = `select * from ${entity}${where} startposition ${start} maxresults ${size}`;
      const { QueryResponse } = await books.ask({
        doing: `searching ${things}`,
        path: 'query',
        query: { query },
        answers: 'QueryResponse',
      });
      // No match leaves the entity out of the answer, which then counts as an empty page.
      const page = [memberOf(QueryResponse, entity) ?? []].flat();
      const known = rows.size;
      // A row that comes again replaces the first one under its Id and keeps its place. A row
      // without an Id is its own key, so it is not lost.
      for (const row of page) rows.set(memberOf(row, 'Id') ?? row, row);
      // Moves on by the rows received, repeated ones included, since positions count rows of the
      // service and not those kept here.
      start += page.length;
      // A page that is not full is the last. A full page with nothing new also ends the loop,
      // which could otherwise go on for ever when no limit is given.
      isFull = page.length >= size && rows.size > known;
    }
    return [...rows.values()];
  }

  return defineTool({
    name: `search_${things}`,
    description: `Find ${finds} in QuickBooks. A single match comes whole.`,
    input: z.object({ params: params.optional() }),
    isReadOnly: true,
    async run({ params: { criteria = [], limit = Infinity } = {} }, books: Books) {
      const conditions = criteria.map(({ field, value, operator = '=' }) => {
        // Purchases write `CreditCard` as their payment type, but the account type has a space in
        // it, so either spelling is accepted here.
        const list = value
          .map((one) => quoted(field === 'AccountType' && one === 'CreditCard' ? 'Credit Card' : one))
          .join(', ');
        // `Bank` and `CreditCard` for AccountType give `AccountType IN ('Bank', 'Credit Card')`. A
        // single value with `IN` needs the brackets too.
        return operator === 'IN' || value.length > 1
          ? `${field} IN (${list})`
          : `${field} ${operator} ${list}`;
      });
      const where = conditions.length > 0 ? ` where ${conditions.join(' and ')}` : '';
      // Which rows come first is known only once all are there.
      const found = await read(books, where, order ? Infinity : limit);
      // Days written as year, month and day sort correctly as text. A row without one reads
      // "undefined", and letters come after digits, so it goes last.
      const dayOf = (row: unknown) => String(memberOf(row, order ?? ''));
      const rows = order ? found.toSorted((a, b) => dayOf(a).localeCompare(dayOf(b))).slice(0, limit) : found;
      return {
        ...(sums.length > 0 && {
          count: found.length,
          Currency: homeCurrency(found),
          ...sumsOf(found, sums),
        }),
        QueryResponse: {
          [entity]: rows.length > 1 ? rows.map((row) => (isRecord(row) ? inBrief(row) : row)) : rows,
        },
      };
    },
  });
}

/**
 * A row without a rate counts as being in the currency of the books.
 */
const isForeign = (row: unknown): boolean => (memberOf(row, 'ExchangeRate') ?? 1) !== 1;
const currencyOf = (row: unknown) => textOf(memberOf(memberOf(row, 'CurrencyRef'), 'value'));

/** Undefined for the currency in which the books are kept. */
const foreignCurrency = (row: unknown) => (isForeign(row) ? currencyOf(row) : undefined);

/** The one in which the books are kept, where a row tells it. */
const homeCurrency = (rows: readonly unknown[]) =>
  currencyOf(rows.find((row) => !isForeign(row) && currencyOf(row)));

/** Amounts of different currencies are no sum. */
function sumsOf(rows: unknown[], fields: string[]): Record<string, number> {
  // Added up in whole cents, so that fractions do not drift: 0.1 and 0.2 are 10 + 20 = 30 cents,
  // thus 0.3. A purchase marked as a credit is money that came back and is subtracted.
  const amountIn = (row: unknown, field: string) =>
    Math.round(Number(memberOf(row, field) ?? 0) * 100) * (memberOf(row, 'Credit') ? -1 : 1);
  const sumOf = (some: unknown[], field: string) =>
    some.reduce<number>((total, row) => total + amountIn(row, field), 0) / 100;
  // The group of the home currency is there from the start, so its sum is 0 and not missing when
  // nothing is found or all rows are foreign.
  const byCurrency = new Map<string | undefined, unknown[]>([
    [undefined, []],
    ...Map.groupBy(rows, foreignCurrency),
  ]);
  // Balances in dollars and euros, with books kept in dollars, give `sumOfBalance` and
  // `sumOfBalanceInEUR`.
  return Object.fromEntries(
    [...byCurrency].flatMap(([currency, some]) =>
      fields.map((field) => [`sumOf${field}${currency ? `In${currency}` : ''}`, sumOf(some, field)]),
    ),
  );
}

/**
 * Gives the names of the expense accounts. Lines of another kind, or without a name, fall out,
 * because `flatMap` dissolves the empty list.
 */
const categoriesIn = (lines: unknown): unknown[] =>
  [lines].flat().flatMap((line) => {
    const account = memberOf(memberOf(line, 'AccountBasedExpenseLineDetail'), 'AccountRef');
    return memberOf(account, 'name') ?? [];
  });

export const searchTools: ServerTool<Books>[] = [
  searchTool({
    entity: 'Account',
    finds: 'accounts',
    fields: ['Id', 'Name', 'AccountType', 'Classification'],
    // Undefined fields vanish when the answer becomes JSON, so a zero balance or a path that only
    // repeats the name takes no room.
    inBrief: ({ Id, Name, FullyQualifiedName: path, CurrencyRef, CurrentBalance, ...account }) => ({
      Id,
      Name,
      FullyQualifiedName: path === Name ? undefined : path,
      AccountType: account.AccountType,
      Classification: account.Classification,
      // Of those that can pay.
      Currency: account.Classification === 'Expense' ? undefined : memberOf(CurrencyRef, 'value'),
      CurrentBalance: CurrentBalance || undefined,
    }),
  }),
  searchTool({
    entity: 'Vendor',
    finds: 'vendors',
    fields: ['Id', 'DisplayName'],
    inBrief: ({ Id, DisplayName, Balance, PrimaryEmailAddr }) => ({
      Id,
      DisplayName,
      Balance: Balance || undefined,
      Email: memberOf(PrimaryEmailAddr, 'Address'),
    }),
  }),
  searchTool({
    entity: 'Purchase',
    finds: 'purchases, with their sum,',
    fields: ['Id', 'DocNumber', 'TxnDate', 'TotalAmt'],
    // The currency is given only on foreign rows; the home currency stands once beside the count.
    inBrief: (row) => {
      const { Id, DocNumber, TxnDate, TotalAmt, Credit, PaymentType, EntityRef, AccountRef, Line } = row;
      return {
        Id,
        DocNumber,
        TxnDate,
        TotalAmt,
        Currency: foreignCurrency(row),
        Credit: Credit || undefined,
        PaymentType,
        EntityRef,
        AccountRef,
        Categories: categoriesIn(Line),
      };
    },
    sums: ['TotalAmt'],
  }),
  searchTool({
    entity: 'Invoice',
    finds: 'invoices, the earliest due first, with their sums,',
    fields: ['Id', 'Balance', 'DueDate', 'TxnDate', 'DocNumber'],
    // The lines are left out here, so a caller who needs them has to narrow the search to one
    // invoice. Unlike for vendors, a zero balance stays, since it tells that the invoice is paid.
    inBrief: (row) => {
      const { Id, DocNumber, TxnDate, DueDate, TotalAmt, Balance, CustomerRef, BillEmail } = row;
      const [Customer, Email] = [memberOf(CustomerRef, 'name'), memberOf(BillEmail, 'Address')];
      return {
        Id,
        DocNumber,
        TxnDate,
        DueDate,
        TotalAmt,
        Balance,
        Currency: foreignCurrency(row),
        Customer,
        Email,
      };
    },
    sums: ['TotalAmt', 'Balance'],
    order: 'DueDate',
  }),
];
