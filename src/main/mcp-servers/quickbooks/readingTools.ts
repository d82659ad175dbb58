import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { defineTool, type ServerTool } from '../common/serverTool.ts';
import type { Books } from './books.ts';

/** The most that the service gives at once. */
const PAGE_ROWS = 1000;

const scalar = z.union([z.string(), z.number(), z.boolean()]);
const day = z.iso.date().describe('YYYY-MM-DD');

/** Always quoted, so that no value can end its criterion. */
const quoted = (value: z.output<typeof scalar>) => `'${String(value).replaceAll(/['\\]/g, String.raw`\$&`)}'`;

function searchTool(name: string, entity: string, fields: [string, ...string[]]): ServerTool<Books> {
  const criterion = z.object({
    field: z.enum(fields),
    value: z
      .union([scalar, z.array(scalar).min(1)])
      .describe('A list for IN; % stands for any text with LIKE'),
    operator: z.enum(['=', '<', '>', '<=', '>=', 'LIKE', 'IN']).optional().describe('= when left out'),
  });
  const params = z.object({
    criteria: z.array(criterion).optional().describe('All must hold'),
    limit: z.int().min(1).optional().describe('All rows when left out'),
  });
  const things = name.replace('search_', '');
  return defineTool({
    name,
    description: `Find ${things} of the QuickBooks company by ${fields.join(', ')}.`,
    input: z.object({ params: params.optional() }),
    isReadOnly: true,
    async run({ params: { criteria = [], limit = Infinity } = {} }, books: Books) {
      const conditions = criteria.map(({ field, value, operator = '=' }) => {
        const values = [value]
          .flat()
          .map((one) => (field === 'AccountType' && one === 'CreditCard' ? 'Credit Card' : one));
        const list = values.map(quoted).join(', ');
        return operator === 'IN' || Array.isArray(value)
          ? `${field} IN (${list})`
          : `${field} ${operator} ${list}`;
      });
      const where = conditions.length > 0 ? ` where ${conditions.join(' and ')}` : '';
      const rows: unknown[] = [];
      for (let isFull = true; isFull && rows.length < limit;) {
        const size = Math.min(PAGE_ROWS, limit - rows.length);
        const query = `select * from ${entity}${where} startposition ${rows.length + 1} maxresults ${size}`;
        const { QueryResponse } = await books.ask({
          doing: `searching ${things}`,
          path: 'query',
          query: { query },
          answers: 'QueryResponse',
        });
        const page: unknown[] = [(isRecord(QueryResponse) && QueryResponse[entity]) || []].flat();
        rows.push(...page);
        isFull = page.length >= size;
      }
      return { QueryResponse: { [entity]: rows } };
    },
  });
}

const overPeriod = z.object({
  start_date: day.optional(),
  end_date: day.optional(),
  summarize_column_by: z.enum(['Total', 'Days', 'Week', 'Month', 'Quarter', 'Year']).optional(),
});
const onDay = z.object({ report_date: day.optional() });

const reportTool = (name: string, report: string, what: string, params: typeof overPeriod | typeof onDay) =>
  defineTool({
    name,
    description: `The QuickBooks report of ${what}.`,
    input: z.object({ params: params.optional() }),
    isReadOnly: true,
    run: (input, books: Books) =>
      books.ask({
        doing: `reading ${what}`,
        path: `reports/${report}`,
        query: { ...input.params },
        answers: 'Header',
      }),
  });

export const readingTools: ServerTool<Books>[] = [
  defineTool({
    name: 'get_company_info',
    description: 'The name and details of the QuickBooks company that is connected.',
    input: z.object({ params: z.object({}).optional() }),
    isReadOnly: true,
    async run(_, books: Books) {
      const path = `companyinfo/${encodeURIComponent(books.realmId)}`;
      const { CompanyInfo } = await books.ask({ doing: 'reading the company', path, answers: 'CompanyInfo' });
      return { CompanyInfo };
    },
  }),
  searchTool('search_accounts', 'Account', ['Name', 'AccountType', 'Classification']),
  searchTool('search_vendors', 'Vendor', ['DisplayName']),
  searchTool('search_purchases', 'Purchase', ['DocNumber', 'TxnDate', 'TotalAmt']),
  searchTool('search_invoices', 'Invoice', ['Balance', 'DueDate', 'TxnDate', 'DocNumber']),
  reportTool('get_profit_and_loss', 'ProfitAndLoss', 'profit and loss', overPeriod),
  reportTool('get_cash_flow', 'CashFlow', 'the cash flow', overPeriod),
  reportTool('get_balance_sheet', 'BalanceSheet', 'the balance sheet', overPeriod),
  reportTool('get_general_ledger', 'GeneralLedger', 'the general ledger', overPeriod),
  reportTool('get_aged_receivables', 'AgedReceivables', 'aged receivables', onDay),
  reportTool('get_aged_payables', 'AgedPayables', 'aged payables', onDay),
];
