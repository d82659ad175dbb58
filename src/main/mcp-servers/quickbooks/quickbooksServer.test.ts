import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openInvoices } from '#tests/support/standIns/openInvoices.ts';
import { quickbooksFault, startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import { startProgram, type Program } from '../common/serverProgram.fixture.ts';

let intuit: Awaited<ReturnType<typeof startQuickbooksStandIn>>;
let server: Program;

beforeAll(async () => {
  intuit = await startQuickbooksStandIn();
  // Two of the three writing tools are allowed. `create_attachable` is left out on purpose: a
  // later test expects it to be missing.
  server = await startProgram('quickbooks', {
    ...intuit.env,
    ...intuit.signedIn(),
    QUICKBOOKS_WRITE_ALLOWLIST: 'create_purchase, create_vendor',
  });
});
afterAll(async () => {
  await server.client.close();
  intuit.stop();
});

/**
 * An error answer becomes a thrown Error with the same text, so that tests can match it with
 * `rejects`.
 */
async function call(tool: string, params?: object): Promise<unknown> {
  const { text, isError } = await server.call(tool, { params });
  if (isError) throw new Error(text);
  return JSON.parse(text);
}

const purchase = (DocNumber: string, account = '35') => ({
  AccountRef: { value: account },
  PaymentType: 'Cash',
  DocNumber,
  Line: [
    {
      Amount: 12.5,
      DetailType: 'AccountBasedExpenseLineDetail',
      AccountBasedExpenseLineDetail: { AccountRef: { value: '15' } },
    },
  ],
});

// The second case tries to end its own criterion with a backslash and a quote; both are escaped,
// so it is one odd name that no vendor has. The third gives a list without an operator, which
// becomes `IN`, and its `CreditCard` is sent as `Credit Card`.
test.each([
  [
    'search_vendors',
    { field: 'DisplayName', value: "O'Brien%", operator: 'LIKE' },
    { Vendor: [{ Id: '7' }] },
  ],
  ['search_vendors', { field: 'DisplayName', value: String.raw`x\' and Id > '0` }, { Vendor: [] }],
  [
    'search_accounts',
    { field: 'AccountType', value: ['Bank', 'CreditCard'] },
    { Account: [{ Id: '35' }, { Id: '41' }] },
  ],
  ['search_invoices', { field: 'Balance', value: 0, operator: '>' }, { Invoice: [{ Id: '9' }] }],
])('%s with %j', async (tool, criterion, QueryResponse) => {
  expect(await call(tool, { criteria: [criterion] })).toMatchObject({ QueryResponse });
});

test('a search without a limit reads every page', async () => {
  // With 1200 more vendors one page of 1000 rows is not enough, so the answer is whole only if a
  // second page is read.
  intuit.books.Vendor.push(
    ...Array.from({ length: 1200 }, (_, n) => ({ Id: `v${n}`, DisplayName: `Vendor ${n}` })),
  );
  expect(await call('search_vendors')).toEqual({ QueryResponse: { Vendor: intuit.books.Vendor } });
  expect(await call('search_vendors', { limit: 2 })).toHaveProperty('QueryResponse.Vendor.length', 2);
});

test('a purchase that comes again on the next page is counted once', async () => {
  const purchases = Array.from({ length: 1000 }, (_, n) => ({ Id: `p${n}`, TotalAmt: 1 }));
  // The second page repeats p999 and adds one new row: 1000 + 2 rows, but 1001 different ids.
  // Having fewer than 1000 rows, it also ends the reading.
  const next = [purchases.at(-1)!, { Id: 'last', TotalAmt: 1 }];
  for (const Purchase of [purchases, next]) intuit.troubleNext({ body: { QueryResponse: { Purchase } } });
  expect(await call('search_purchases')).toMatchObject({ count: 1001, sumOfTotalAmt: 1001 });
});

test('all unpaid invoices and their sum fit what a model reads at once, and one comes whole', async () => {
  const [first, abroad, ...more] = openInvoices(26);
  const inEuro = { CurrencyRef: { value: 'EUR' }, ExchangeRate: 1.1, Balance: 90 };
  // Of the 26 new invoices one is paid and drops out, which leaves 25. With the unpaid one that
  // was in the books before, the count is 26.
  intuit.books.Invoice.unshift(...more, { ...first, Balance: 0 }, { ...abroad, ...inEuro });
  const unpaid = { criteria: [{ field: 'Balance', operator: '>', value: 0 }] };
  const answer = (await call('search_invoices', unpaid)) as { QueryResponse: { Invoice: object[] } };
  // The sum starts at -90 to take out the euro invoice, which has a sum of its own.
  const owed = intuit.books.Invoice.reduce((sum, { Balance }) => sum + Number(Balance), -90);
  expect(answer).toMatchObject({ count: 26, Currency: 'USD', sumOfBalance: owed, sumOfBalanceInEUR: 90 });
  expect(answer.QueryResponse.Invoice[0]).toEqual({
    Id: '201',
    DocNumber: '1101',
    TxnDate: '2025-10-10',
    DueDate: '2025-11-09',
    TotalAmt: 2425.5,
    Balance: 90,
    Currency: 'EUR',
    Customer: 'Hale Cycles',
    Email: 'halecycles@mail.example',
  });
  expect(JSON.stringify(answer).length).toBeLessThan(6000);
  // The limit cuts the rows only after all are read and sorted, so the count stays 26.
  expect(await call('search_invoices', { ...unpaid, limit: 1 })).toMatchObject({ count: 26 });
  // A single match is not shortened, so it still has the `Line` that the brief form drops.
  const named = { criteria: [{ field: 'DocNumber', value: '1101' }] };
  expect(await call('search_invoices', named)).toHaveProperty('QueryResponse.Invoice[0].Line');
});

test('a report comes as a table', async () => {
  intuit.books.Invoice = openInvoices(10);
  expect(await call('get_aged_receivables', { report_date: '2026-01-01' })).toEqual({
    ReportName: 'AgedReceivables',
    EndPeriod: '2026-01-01',
    Currency: 'USD',
    columns: ['', 'Current', '1 - 30', '31 - 60', '61 - 90', '91 and over', 'Total'],
    rows: expect.arrayContaining([
      ['Riverton Café', 1852.5, '', 420, '', '', 2272.5],
      ['TOTAL', expect.any(Number), expect.any(Number), expect.any(Number), '', '', expect.any(Number)],
    ]),
  });
});

test('a purchase whose answer was lost is in doubt, and saved once when it is sent again', async () => {
  intuit.troubleNext('saveThenDrop');
  await expect(call('create_purchase', { purchase: purchase('tvr-1') })).rejects.toThrow(
    /^Error creating purchase: .*may have been saved/,
  );
  expect(await call('create_purchase', { purchase: purchase('tvr-1') })).toMatchObject({
    Purchase: { DocNumber: 'tvr-1' },
  });
  expect(intuit.books.Purchase).toHaveLength(1);
});

// Only a clear refusal may say that nothing was saved. The patterns for the 504 and the unreadable
// body want a colon right after "purchase", which rules those words out.
test.each([
  [{ purchase: { ...purchase('tvr-2'), Id: '101', SyncToken: '0' } }, undefined, /^Invalid input: /],
  [
    { purchase: purchase('tvr-2', '99') },
    undefined,
    /^Error creating purchase, nothing was saved: HTTP 400, fault 2500, Invalid Reference Id: /,
  ],
  [
    { purchase: purchase('tvr-2') },
    quickbooksFault(6190, 'Invalid Company Status', 'Ended', 200),
    /nothing was saved: HTTP 200, fault 6190/,
  ],
  [{ purchase: purchase('tvr-2') }, { status: 429 }, /HTTP 429/],
  [{ purchase: purchase('tvr-2') }, { status: 504 }, /^Error creating purchase: HTTP 504/],
  [{ purchase: purchase('tvr-2') }, { body: '<html>' }, /^Error creating purchase: .*not understood/],
])('a purchase that is not saved is an error, and is not sent again (%#)', async (params, trouble, error) => {
  if (trouble) intuit.troubleNext(trouble);
  await expect(call('create_purchase', params)).rejects.toThrow(error);
  // The trouble meets one request only. Had the server tried again, the second request would have
  // been saved and found here.
  expect(intuit.books.Purchase.filter(({ DocNumber }) => DocNumber === 'tvr-2')).toEqual([]);
});

test.each([
  ['a total that its lines do not have', { purchase: { ...purchase('tvr-3'), TotalAmt: 1 } }, {}],
  ['another purchase beside it', { purchase: purchase('tvr-3') }, { total_amt: 1, vendor_ref: 'Elm' }],
])('a purchase is refused with %s, which the owner would read instead', async (_what, params, beside) => {
  // Called directly, because `call` can send nothing beside `params`. In the first case the total
  // is 100 cents and the lines are 1250.
  const { text, isError } = await server.call('create_purchase', { params, ...beside });
  expect([isError, text]).toEqual([true, expect.stringContaining('Invalid input')]);
  expect(intuit.books.Purchase.filter(({ DocNumber }) => DocNumber === 'tvr-3')).toEqual([]);
});

test('a write that is not allowed is not there', async () => {
  await expect(call('create_attachable', {})).rejects.toThrow('no tool named');
});

test('calls with an expired token share one renewal, until the sign-in is withdrawn', async () => {
  intuit.tokens.access = 'another';
  await Promise.all([
    call('get_company_info'),
    call('get_cash_flow'),
    call('create_vendor', { vendor: { DisplayName: 'Elm' } }),
  ]);
  expect(intuit.tokens.renewals).toBe(1);
  // The new refresh token is announced on stderr, which may arrive later than the answers.
  await vi.waitUntil(() => server.stderr().includes('__REFRESH_TOKEN_ROTATED__:refresh-1'));

  // Now the refresh token is refused as well, and only the owner can sign in again.
  Object.assign(intuit.tokens, { access: 'another', refresh: 'another' });
  await expect(call('get_company_info')).rejects.toThrow('QuickBooks needs sign-in (invalid_grant)');
});
