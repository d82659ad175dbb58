/**
 * Builds bookkeeping data in the form of QuickBooks: a list of unpaid invoices, and the report
 * that sorts what is owed by age. The report reads only the balance, due date and customer name of
 * each invoice, and converts them itself because a row's values are unknown. Nothing depends on
 * the clock or on chance: dates follow from the day passed in and amounts from the index, so equal
 * arguments give equal rows.
 */
type Row = Record<string, unknown>;

const CUSTOMERS = [
  'Riverton Café',
  'Hale Cycles',
  'Okafor Dental',
  'Jade Garden',
  'Lopez & Sons',
  'Harbour Books',
  'Grace Holt Interiors',
  'North Pier Hotel',
  'Maple Street School',
];

/** Unpaid invoices, each as long as QuickBooks writes them. The earlier an invoice, the longer it is overdue. */
export const openInvoices = (count: number, today = '2026-03-02'): Row[] =>
  Array.from({ length: count }, (_, index) => {
    // Customers come round again: index 9 is back at the first name, so longer lists give a
    // customer several invoices.
    const name = CUSTOMERS[index % CUSTOMERS.length] ?? '';
    // The remainder runs from 0 to 28, so totals lie between 420 and 3094. For index 1 it is 21,
    // and the total is 420 + 21 * 95.5 = 2425.5.
    const total = 420 + ((index * 137) % 29) * 95.5;
    // A date without a time is parsed as UTC and toISOString writes UTC, so the machine's time
    // zone cannot shift the day.
    const day = (offset: number) =>
      new Date(Date.parse(today) + offset * 86_400_000).toISOString().slice(0, 10);
    // Invoices are a week apart and fall due 30 days after their date. With the default day, index
    // 0 is dated 2025-10-03 and due 2025-11-02. Index 17 is one day overdue, and index 18 is due
    // in six days.
    const written = `${day(index * 7 - 150)}T09:14:22-08:00`;
    const address = { Id: `${index + 60}`, Line1: '12 Harbour Road', City: 'Riverton', PostalCode: '94043' };
    const item = { value: '11', name: 'Signs:Painted signs' };
    return {
      AllowIPNPayment: false,
      AllowOnlinePayment: false,
      AllowOnlineCreditCardPayment: false,
      AllowOnlineACHPayment: false,
      domain: 'QBO',
      sparse: false,
      Id: `${200 + index}`,
      SyncToken: '0',
      MetaData: { CreateTime: written, LastModifyingRef: { value: '4137' }, LastUpdatedTime: written },
      CustomField: [{ DefinitionId: '1', Name: 'Crew #', Type: 'StringType', StringValue: '102' }],
      DocNumber: `${1100 + index}`,
      TxnDate: day(index * 7 - 150),
      CurrencyRef: { value: 'USD', name: 'United States Dollar' },
      LinkedTxn: [],
      Line: [
        {
          Id: '1',
          LineNum: 1,
          Description: 'Two painted door signs, fitted on site, with brackets and a second coat of varnish',
          Amount: total,
          DetailType: 'SalesItemLineDetail',
          SalesItemLineDetail: { ItemRef: item, UnitPrice: total, Qty: 1, TaxCodeRef: { value: 'NON' } },
        },
        { Amount: total, DetailType: 'SubTotalLineDetail', SubTotalLineDetail: {} },
      ],
      TxnTaxDetail: { TotalTax: 0 },
      CustomerRef: { value: `${index % CUSTOMERS.length}`, name },
      CustomerMemo: { value: 'Thank you for your business and have a great day!' },
      BillAddr: address,
      ShipAddr: address,
      SalesTermRef: { value: '3', name: 'Net 30' },
      DueDate: day(index * 7 - 120),
      TotalAmt: total,
      ApplyTaxAfterDiscount: false,
      PrintStatus: 'NeedToPrint',
      EmailStatus: 'NotSet',
      BillEmail: { Address: `${name.toLowerCase().replaceAll(/[^a-z]+/g, '')}@mail.example` },
      Balance: total,
    };
  });

/**
 * The bounds must ascend, because the first bucket that fits is taken. Infinity lets the last one
 * catch everything older.
 */
const BUCKETS = [
  { title: 'Current', until: 0 },
  { title: '1 - 30', until: 30 },
  { title: '31 - 60', until: 60 },
  { title: '61 - 90', until: 90 },
  { title: '91 and over', until: Infinity },
];

/** What each customer owes, nested as QuickBooks nests its reports. */
export function agedReceivables(invoices: readonly Row[], onDay: string): Row {
  const amounts = (some: readonly Row[]) => {
    const inBucket = BUCKETS.map(() => 0);
    for (const { Balance, DueDate } of some) {
      // Counts whole days past the due date; zero or less means not overdue, which is the first
      // bucket.
      const overdue = (Date.parse(onDay) - Date.parse(String(DueDate))) / 86_400_000;
      // Bounds are inclusive: 30 days fall in "1 - 30", and 31 in "31 - 60".
      const bucket = BUCKETS.findIndex(({ until }) => overdue <= until);
      inBucket[bucket] = (inBucket[bucket] ?? 0) + Number(Balance);
    }
    // The sum comes last, so a line has a name, five buckets and a total, matching the seven
    // column headings below.
    return [...inBucket, inBucket.reduce((sum, amount) => sum + amount, 0)];
  };
  // An empty bucket is written as an empty string, and other amounts with two decimals, so 2425.5
  // becomes "2425.50".
  const line = (name: string, some: readonly Row[]) => ({
    ColData: [
      { value: name },
      ...amounts(some).map((amount) => ({ value: amount === 0 ? '' : amount.toFixed(2) })),
    ],
  });
  // Paid invoices are left out here, before grouping, so the customers' lines and the TOTAL line
  // add up the same set.
  const open = invoices.filter(({ Balance }) => Number(Balance) > 0);
  const byCustomer = Map.groupBy(open, ({ CustomerRef }) => String((CustomerRef as Row | undefined)?.name));
  return {
    Header: { ReportName: 'AgedReceivables', EndPeriod: onDay, Currency: 'USD' },
    Columns: {
      Column: ['', ...BUCKETS.map(({ title }) => title), 'Total'].map((ColTitle) => ({
        ColTitle,
        ColType: ColTitle === '' ? 'Customer' : 'Money',
      })),
    },
    Rows: {
      Row: [
        ...[...byCustomer].map(([name, some]) => line(name, some)),
        { Summary: line('TOTAL', open), type: 'Section', group: 'GrandTotal' },
      ],
    },
  };
}
