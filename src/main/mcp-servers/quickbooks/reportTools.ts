/*
 * Offers QuickBooks reports as compact tables. `reportTool` makes each tool from a name, a report
 * path and the parameters that the report takes; its run asks Books once, keeps the header fields
 * that are filled and flattens the nested rows through `tableOf`. Columns and cells of an
 * unexpected shape become blanks or empty lists, so they do not fail the report.
 */
import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { daySchema, defineTool, type ServerTool } from '../common/serverTool.ts';
import type { Books } from './books.ts';

type Cell = string | number;

const text = z.string().catch('');
const cells = z.array(z.object({ value: text })).catch([]);
/**
 * A single row that is not in a list is wrapped in one, and a container without rows gives an
 * empty list.
 */
const rowsIn = (container: unknown): unknown[] => (isRecord(container) && [container.Row ?? []].flat()) || [];

/** A report's rows as a table: the service nests them, each cell an object of its own. */
function tableOf(row: unknown, depth = 0): Cell[][] {
  if (!isRecord(row)) return [];
  const line = (part: unknown): Cell[][] => {
    const [name = '', ...amounts] = cells.parse(isRecord(part) ? part.ColData : undefined).map(asCell);
    // Blanks at the end are cut, those in between stay so that amounts keep their column: 5, '',
    // 7, '' becomes 5, '', 7.
    const filled = amounts.slice(0, amounts.findLastIndex((cell) => cell !== '') + 1);
    return name === '' && filled.length === 0 ? [] : [[`${'  '.repeat(depth)}${name}`, ...filled]];
  };
  // A group's header comes before its inner rows and its summary after them. Inner rows are
  // indented by two more spaces, the summary is level with the header.
  return [
    ...line(row),
    ...line(row.Header),
    ...rowsIn(row.Rows).flatMap((inner) => tableOf(inner, depth + 1)),
    ...line(row.Summary),
  ];
}

/**
 * The first column stays text even if it looks like a number, since it is the row's name.
 * Elsewhere "-12.50" becomes -12.5, while "1,200" or "8%" stays as it is.
 */
const asCell = ({ value }: { value: string }, column: number): Cell =>
  column > 0 && /^-?\d+(?:\.\d+)?$/.test(value) ? Number(value) : value;

const HeaderSchema = z.object({
  ReportName: text,
  ReportBasis: text,
  StartPeriod: text,
  EndPeriod: text,
  Currency: text,
});

const columnsIn = (columns: unknown): string[] =>
  z
    .object({ Column: z.array(z.object({ ColTitle: text })) })
    .transform(({ Column }) => Column.map(({ ColTitle }) => ColTitle))
    .catch([])
    .parse(columns);

const inDays = z.strictObject({ start_date: daySchema.optional(), end_date: daySchema.optional() });
const overPeriod = inDays.extend({
  summarize_column_by: z.enum(['Total', 'Days', 'Week', 'Month', 'Quarter', 'Year']).optional(),
});
const onDay = z.strictObject({ report_date: daySchema.optional() });

const reportTool = (name: string, report: string, what: string, params: z.ZodObject) =>
  defineTool({
    name,
    description: `QuickBooks report: ${what}.`,
    input: z.object({ params: params.optional() }),
    isReadOnly: true,
    async run(input, books: Books) {
      const { Header, Columns, Rows } = await books.ask({
        doing: `reading ${what}`,
        path: `reports/${report}`,
        query: input.params as Record<string, string> | undefined,
        answers: 'Header',
      });
      const said = Object.entries(HeaderSchema.parse(Header)).filter(([, value]) => value !== '');
      return {
        ...Object.fromEntries(said),
        columns: columnsIn(Columns),
        rows: rowsIn(Rows).flatMap((row) => tableOf(row)),
      };
    },
  });

export const reportTools: ServerTool<Books>[] = [
  reportTool('get_profit_and_loss', 'ProfitAndLoss', 'profit and loss', overPeriod),
  reportTool('get_cash_flow', 'CashFlow', 'the cash flow', overPeriod),
  reportTool('get_balance_sheet', 'BalanceSheet', 'the balance sheet', overPeriod),
  reportTool('get_general_ledger', 'GeneralLedger', 'the general ledger', inDays),
  reportTool(
    'get_aged_receivables',
    'AgedReceivables',
    'what each customer owes, by how long it is overdue, with totals',
    onDay,
  ),
  reportTool(
    'get_aged_payables',
    'AgedPayables',
    'what is owed to each vendor, by how long it is overdue, with totals',
    onDay,
  ),
];
