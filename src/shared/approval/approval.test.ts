/*
 * Checks how a tool call becomes the card on which the owner decides, and the helpers for money,
 * dates and names beside it. The inputs are a tool name, its arguments and what is known from
 * elsewhere, such as names for ids; the outputs are a title, a consequence and facts. Many facts
 * hold a path into the arguments, not a copy of the value. Several rows pin down the fallback:
 * what cannot be read with certainty gets a plainer title, or undefined.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { ApprovalPresentationInput } from './approvalPresentation.ts';
import {
  buildApprovalPresentation,
  formatFriendlyDate,
  mayMoveMoney,
  moneyOfSmallUnits,
  timeInWords,
  withVendorName,
} from './index.ts';

/**
 * The connection name becomes the card's destination, while the integration id is what puts
 * QuickBooks into the title.
 */
const quickbooks = { integrationId: 'quickbooks', connectionName: 'Lindqvist Books' };
/**
 * No total is given, so the card has to add up the lines: 12.5, plus 3 times the text '2', makes
 * 18.5. The empty third line adds nothing but is still listed, as “Line item”.
 */
const purchase = {
  params: {
    Purchase: {
      EntityRef: { value: '7', name: 'Tallowgate Metals' },
      AccountRef: { name: 'Checking' },
      TxnDate: '2025-03-05',
      PaymentType: 'Cash',
      CurrencyRef: { value: 'EUR', name: 'Euro' },
      Line: [
        { Amount: 12.5, AccountBasedExpenseLineDetail: { AccountRef: { name: 'Materials' } } },
        { description: 'Bolts', qty: 3, unit_price: '2' },
        {},
      ],
    },
  },
};

it('sums up a transaction', () => {
  // The prefix mcp_1-2_ has to be passed over before create_purchase is recognized.
  const card = buildApprovalPresentation({
    ...quickbooks,
    toolName: 'mcp_1-2_create_purchase',
    args: purchase,
  });
  // The first two lines have a fact each, with a path to the amount or to the description; the
  // empty one has none. toEqual passes over keys that are undefined, so the strict comparison
  // after the JSON round trip is needed to catch those.
  expect(card).toEqual({
    version: 1,
    kind: 'financial',
    recognized: true,
    title: 'Enter this expense in QuickBooks?',
    consequence:
      'It then stands in your books as it does here. It records what was paid already, and no money moves.',
    confirmLabel: 'Enter expense',
    destination: 'Lindqvist Books',
    facts: [
      { label: 'Amount', path: ['params', 'Purchase', 'Line', 0, 'Amount'] },
      { label: 'Line 2', path: ['params', 'Purchase', 'Line', 1, 'description'] },
      { label: 'Date', path: ['params', 'Purchase', 'TxnDate'] },
    ],
    financial: {
      title: 'Expense',
      amount: 18.5,
      currency: 'EUR',
      counterpartyLabel: 'Payee',
      counterpartyName: 'Tallowgate Metals',
      date: '2025-03-05',
      paymentMethod: 'Cash',
      account: 'Checking',
      lines: [
        { description: 'Materials', amount: 12.5, account: 'Materials' },
        { description: 'Bolts', amount: 6 },
        { description: 'Line item' },
      ],
    },
  });
  // The card travels as JSON and is compared with the one that the window builds.
  expect(JSON.parse(JSON.stringify(card))).toStrictEqual(card);
});

// Each row holds a title, the input that matters and the part of the card to compare; the tool
// name and arguments are empty unless a row sets them. toMatchObject passes over card keys that a
// row leaves out, but an array must have exactly as many entries as listed. So the answer to an
// email has four facts, and a fifth would fail. A fact has a text where a value is put into words:
// '0 9 * * 1' becomes “Mondays at 9:00 AM”.
it.each<[string, Partial<ApprovalPresentationInput>, object]>([
  [
    'a journal entry to nowhere known',
    {
      toolName: 'create_journal_entry',
      integrationId: 'quickbooks',
      args: { line_items: [{}], vendor_ref: '9' },
    },
    {
      title: 'Enter this journal entry in QuickBooks?',
      consequence: 'Submits this financial record to the connected service.',
      financial: { amount: 0, counterpartyLabel: 'Vendor' },
    },
  ],
  [
    'a vendor',
    { ...quickbooks, toolName: 'create_vendor', args: { params: { vendor: { DisplayName: ' Ines ' } } } },
    { kind: 'vendor', vendorName: 'Ines' },
  ],
  [
    'a vendor without a name',
    { ...quickbooks, toolName: 'create_vendor', args: { vendor: { DisplayName: ' ' } } },
    { kind: 'request', recognized: false, title: 'Create vendor?' },
  ],
  [
    'one email',
    { toolName: 'mcp_1_gmail_mark_read', args: { messageIds: ['a'] } },
    { kind: 'mailbox', title: 'Mark 1 email as read' },
  ],
  [
    'emails by their names',
    {
      toolName: 'mcp_1_gmail_archive',
      args: { messageIds: ['a', 'b'] },
      known: { names: { a: '“Hi” from Ann', b: '“Yes” from Jo' } },
    },
    { title: 'Archive 2 emails', facts: [{ label: 'Emails', text: '“Hi” from Ann\n“Yes” from Jo' }] },
  ],
  ['no email', { toolName: 'gmail_mark_read', args: { messageIds: [] } }, { kind: 'request' }],
  [
    'an email that leaves',
    { toolName: 'mcp_1_gmail_send', integrationId: 'google-workspace' },
    { title: 'Send this email?', confirmLabel: 'Send email' },
  ],
  [
    'an answer to an email',
    {
      toolName: 'mcp_1_gmail_send',
      integrationId: 'google-workspace',
      args: { to: 'ann@b.example', inReplyTo: '18c', body: 'Yes', bcc: 'jo@b.example' },
      known: { names: { '18c': '“When?” from Ann' } },
    },
    {
      title: 'Send this answer to ann@b.example?',
      facts: [
        { label: 'To', path: ['to'] },
        // Nothing that the agent adds leaves unseen.
        { label: 'Bcc', path: ['bcc'] },
        { label: 'Answers', text: '“When?” from Ann' },
        { label: '', path: ['body'] },
      ],
    },
  ],
  [
    "a stranger's tool of the same name",
    {
      toolName: 'mcp_1_gmail_send',
      connectionName: 'Gmail',
      known: { effect: 'external_send', description: 'Send a mail.\n\nExamples follow.' },
    },
    {
      recognized: false,
      title: 'Send?',
      consequence: 'It goes out to others and cannot be called back. Gmail says of it: “Send a mail.”',
    },
  ],
  [
    'a workflow by what it does, not by its id',
    {
      toolName: 'run_playbook',
      args: { playbookId: 'p', inputs: { month: 'May' } },
      known: { names: { p: 'Late payers' }, about: [{ label: 'Cost', text: 'About $0.31' }] },
    },
    {
      title: 'Start the workflow “Late payers”?',
      facts: [
        { label: 'Month', path: ['inputs', 'month'] },
        { label: 'Cost', text: 'About $0.31' },
      ],
    },
  ],
  [
    'what a changed workflow did before',
    {
      toolName: 'update_playbook',
      args: { id: 'p', trigger: { type: 'schedule', schedule: '0 9 * * 1', enabled: true } },
      known: { current: { trigger: 'When you start it' } },
    },
    { facts: [{ label: 'When it runs', before: 'When you start it', text: 'Mondays at 9:00 AM' }] },
  ],
  [
    'an automation whose payload is a text',
    {
      toolName: 'output',
      args: { kind: 'hook', payload: '{"name":"Watch","type":"event","triggerEvent":"todo.created"}' },
    },
    {
      title: 'Let “Watch” start by itself from now on?',
      consequence: expect.stringContaining('under Workflows › Automations.'),
      facts: [{ label: 'Starts', text: 'A to-do is created' }],
    },
  ],
  [
    'where a job with a time of its own is turned off',
    {
      toolName: 'output',
      args: {
        kind: 'hook',
        payload: { name: 'List', type: 'schedule', cron: '0 18 * * 1-5', savesDocument: true },
      },
    },
    {
      consequence: expect.stringContaining('under Workflows, in its schedule.'),
      facts: [
        { label: 'Starts', text: 'Weekdays at 6:00 PM' },
        { label: 'Results', text: 'Also saved under Documents' },
      ],
    },
  ],
  [
    'a changed file as before and after',
    {
      toolName: 'mcp_1_edit_file',
      integrationId: 'filesystem',
      args: { path: '/home/a/prices.csv', edits: [{ oldText: '140', newText: '155' }] },
    },
    {
      title: 'Change the file “prices.csv”?',
      facts: [{ label: 'File' }, { before: '140', path: ['edits', 0, 'newText'] }],
    },
  ],
  [
    'a call that holds only ids',
    { toolName: 'mcp_1_delete_page', args: { page_id: '0f1e2d3c4b5a69788796a5b4c3d2e1f0' } },
    { title: 'Delete page?', facts: [{ label: 'Page', path: ['page_id'] }] },
  ],
  [
    'where a payment goes, and that it is one',
    {
      toolName: 'mcp_1_create_payment',
      args: { amount: 26840, currency: 'usd', iban: 'DE89370400440532013000' },
      known: { effect: 'external_write' },
    },
    {
      confirmLabel: 'Create payment',
      consequence: 'It changes something outside Tavrin, and may move money.',
      facts: [{ path: ['amount'] }, { path: ['currency'] }, { label: 'Iban', path: ['iban'] }],
    },
  ],
  [
    'a new account of a supplier',
    {
      toolName: 'mcp_1_update_supplier',
      args: { id: 'mill', iban: 'DE89370400440532013000' },
      known: { effect: 'external_write' },
    },
    { consequence: expect.stringContaining('says to which account money goes') },
  ],
  [
    'whom a payment names by an id alone',
    {
      toolName: 'mcp_1_create_payment',
      args: { amount: 900, payee: '0f1e2d3c4b5a69788796a5b4c3d2e1f0' },
    },
    { facts: [{ path: ['amount'] }, { label: 'Payee', path: ['payee'] }] },
  ],
  [
    'a document without a payload',
    { toolName: 'output', args: { kind: 'artifact' } },
    { kind: 'document', document: { name: 'Untitled', type: 'document' } },
  ],
  [
    'anything else',
    { toolName: 'mcp_1_send-invoice', connectionName: 'Books', args: {} },
    { kind: 'request', recognized: false, title: 'Send invoice?', destination: 'Books' },
  ],
])('describes %s', (_, input, card) =>
  expect(buildApprovalPresentation({ toolName: '', args: {}, ...input })).toMatchObject(card),
);

// Only the name and the arguments are given here. Names count by their words, also in camel case:
// payInvoice pays, while paypal_create_webhook does not. An unclear verb needs its object or a
// sum: approve_bill against approve_time_off, or transfer with amount_cents against transfer_call.
// A currency deep inside the lines is enough for create_order, but asking a customer for money
// with create_invoice is no payment.
it.each([
  ['mcp_bank_create_payout', { payout: { amount: 900 } }, true],
  ['payInvoice', { id: 7 }, true],
  ['refund_order', {}, true],
  ['transfer', { to: 'mill', amount_cents: 900 }, true],
  ['transfer_call', { to: 'Dana' }, false],
  ['create_order', { lines: [{ currency: 'usd' }] }, true],
  ['create_invoice', { customer: 'Lee', amount: 90 }, false],
  ['display_message', { text: 'Pay now' }, false],
  ['paypal_create_webhook', {}, false],
  ['shop_refund_order', {}, true],
  ['send_payment_reminder', { to: 'lee@a.example' }, false],
  ['createPaymentOrder', {}, true],
  ['bank_transfer', { iban: 'DE89', value: 900 }, true],
  ['approve_bill', { id: 7 }, true],
  ['approve_time_off', { id: 7 }, false],
])('tells whether %s with %j may move money', (tool, args, moves) =>
  expect(mayMoveMoney(tool, args)).toBe(moves),
);

// The name settle_up stays the same, so the description makes the difference. What counts is that
// the tool itself pays; a customer who can pay, a reminder or an invoice marked as paid does not.
// Rows that expect true also get a value of 900, and spreading false adds nothing to the others.
it.each([
  ['Sends money from your balance to a recipient.', true],
  ['This tool pays a bill', true],
  ['Execute a bank transfer', true],
  ['Place an order and pay for it', true],
  ['Create an invoice that the customer can pay', false],
  ['Send a payment reminder', false],
  ['Mark an invoice as paid', false],
  ['Create a task. Payments stay as they are.', false],
  ['Transfer a call', false],
])('goes by what a server says of its tool: %s', (description, moves) =>
  expect(mayMoveMoney('settle_up', { to: 'mill', ...(moves && { value: 900 }) }, { description })).toBe(
    moves,
  ),
);

// The last argument names the service's other tools. The same send with a value of 900 is a
// payment beside list_payments and none beside list_readings. A text in place of the sum, or a
// tool that creates a customer, stays harmless even beside list_payments.
it.each([
  ['send', { to: 'mill', value: 900 }, ['get_balance', 'list_payments'], true],
  ['send', { to: 'mill', text: 'Hello' }, ['list_payments'], false],
  ['send', { to: 'mill', value: 900 }, ['list_readings'], false],
  ['create_customer', { name: 'Lee', visits: 9 }, ['list_payments'], false],
])('takes %s with %j for a payment only where its service pays: %j', (tool, args, besides, moves) =>
  expect(mayMoveMoney(tool, args, { besides })).toBe(moves),
);

// 26840 cents are 268.4 dollars, but the yen has no smaller unit, so there the number stays. The
// currency may stand deeper in the arguments and comes out in capitals. “Not cents” or two
// different currencies leave the amount open, and the result is undefined.
it.each([
  [26840, 'In cents', { currency: 'usd' }, { amount: 268.4, currency: 'USD' }],
  [
    26840,
    'In the smallest currency unit',
    { price: { currency_code: 'JPY' } },
    { amount: 26840, currency: 'JPY' },
  ],
  [268, 'In dollars, not cents', { currency: 'usd' }, undefined],
  [26840, 'In cents', { from: { currency: 'usd' }, to: { currency: 'eur' } }, undefined],
])('reads %d, told as “%s”, only where that is certain', (value, told, args, money) =>
  expect(moneyOfSmallUnits(value, told, args)).toEqual(money),
);

// A time without an offset is already that of the named zone. One that ends in Z is converted:
// 14:00 UTC in January is 9:00 in New York. The order of the keys does not matter. A slash alone
// makes no zone, as 'Hall/2' shows, and a bare date has no time to tell.
it.each([
  [{ dateTime: '2027-01-06T09:00:00', timeZone: 'America/New_York' }, 'at 9:00 AM (America/New York)'],
  [{ timeZone: 'America/New_York', dateTime: '2027-01-06T14:00:00Z' }, 'at 9:00 AM (America/New York)'],
  [{ dateTime: '2027-01-06T09:00:00', room: 'Hall/2' }, undefined],
  ['2027-01-06', undefined],
])('says the time of %j as its place has it', (value, words) => {
  const told = timeInWords(value);
  // Only the part with the time and place is compared, whatever stands before it.
  if (words === undefined) expect(told).toBeUndefined();
  else expect(told).toContain(words);
});

describe('browser actions', () => {
  // Later keys win, so a test can replace any of these defaults through its last argument.
  const present = (
    tool: string,
    args: Record<string, unknown>,
    more: Partial<ApprovalPresentationInput> = {},
  ) => buildApprovalPresentation({ toolName: `mcp_1-2_${tool}`, integrationId: 'browser', args, ...more });

  // A web address is cut down to its host in small letters. A file address has no host to name,
  // and an empty choice has nothing to show, so both fall back to a question made from the tool's
  // name. An empty text is different: typing it empties the field, and the title has to say so.
  it.each<[string, Record<string, unknown>, string]>([
    ['browser_navigate', { url: 'https://Shop.example/a' }, 'Open shop.example'],
    ['browser_navigate', { url: 'file:///etc/passwd' }, 'Navigate?'],
    ['browser_click', { element: ' Buy ' }, 'Click "Buy"'],
    ['browser_fill_form', { fields: [{}] }, 'Fill in 1 field'],
    ['browser_select_option', { element: 'Size', values: ['S', 'M'] }, 'Choose "S, M" in "Size"'],
    ['browser_select_option', { element: 'Size', values: [] }, 'Select option?'],
    ['browser_press_key', { key: 'Enter' }, 'Press Enter'],
    ['browser_file_upload', {}, 'Upload a file'],
    ['browser_drag', { startElement: 'Card', endElement: 'Bin' }, 'Drag "Card" to "Bin"'],
    ['browser_type', { element: 'Note', text: '' }, 'Empty the field "Note"'],
    ['browser_tabs', { action: 'close' }, 'Close a tab'],
    ['browser_handle_dialog', { accept: true }, 'Say yes to the page’s question'],
  ])('%s with %j', (tool, args, title) => expect(present(tool, args).title).toBe(title));

  it('never shows a saved password', () => {
    const card = present('browser_type', { element: 'Password', text: '{{credential:shop.password}}' });
    expect(card).toMatchObject({ browser: { text: 'A saved password' } });
    // The whole card is searched as text, since the placeholder could also turn up in its title or
    // facts.
    expect(JSON.stringify(card)).not.toContain('credential:');
  });

  it('shows what is filled in, under the names that the page gives its fields', () => {
    const fields = [
      { name: 'Search', target: 'e1', value: '$900' },
      { name: 'Password', target: 'e2', value: '{{credential:shop.password}}' },
    ];
    // The page's name for e1 replaces the agent's “Search”. Nothing is known of e2, so it keeps
    // the name from the call.
    const { facts } = present('browser_fill_form', { fields }, { known: { names: { e1: 'Amount' } } });
    // The password has a text and no path, because a path would lead to the placeholder.
    expect(facts).toEqual([
      { label: 'Amount', path: ['fields', 0, 'value'] },
      { label: 'Password', text: 'A saved password' },
    ]);
  });

  it('goes by the page, not by what the agent calls an element', () => {
    const site = { allowedHosts: ['a.example', 'b.example'], offSiteHost: 'c.example' };
    // The page's name stands in the title and again as realElement, since the agent called it
    // something else.
    expect(present('browser_click', { element: 'Next' }, { ...site, elementName: 'Pay now' })).toMatchObject({
      title: 'Click "Pay now"',
      destination: "Tavrin's browser · allowed: a.example, b.example",
      browser: { realElement: 'Pay now', offSite: 'c.example' },
    });
    // Both names agree here, so there is nothing to set right, and no websites are given to list.
    const same = present('browser_click', { element: 'Next' }, { elementName: 'Next' });
    expect(same).toMatchObject({ destination: "Tavrin's browser · no allowed websites set" });
    // toMatchObject would let an extra key pass, so its absence needs a check of its own.
    expect(same).not.toHaveProperty('browser.realElement');
  });
});

describe('dates', () => {
  // Without this the last stubbed zone would stay in force for the tests that follow.
  afterEach(() => vi.unstubAllEnvs());

  // A bare date is parsed as midnight in UTC, which in Honolulu is still the afternoon of 4 March.
  // These zones lie on both sides of UTC, so a shift in either direction would show.
  it.each(['Pacific/Honolulu', 'Pacific/Auckland'])('are the same day in %s', (zone) => {
    vi.stubEnv('TZ', zone);
    expect(formatFriendlyDate('2025-03-05')).toBe('Mar 5, 2025');
  });

  // Words that are no date come back unchanged; an empty text counts as no date at all.
  it.each([
    ['soon', 'soon'],
    ['', undefined],
    [undefined, undefined],
  ])('%s stays as it is', (text, shown) => expect(formatFriendlyDate(text)).toBe(shown));
});

it('renames the vendor of a request and leaves the rest alone', () => {
  // dryRun, Notes and x stand at three different depths, and each has to survive the change of
  // name.
  const args = { dryRun: false, params: { vendor: { DisplayName: 'Old', Notes: 'n' }, x: 1 } };
  expect(withVendorName(args, ' New ')).toEqual({
    dryRun: false,
    params: { vendor: { DisplayName: 'New', Notes: 'n' }, x: 1 },
  });
  // The name is trimmed before it is judged, so a single space counts as none. Arguments without a
  // vendor fail with the same message.
  expect(() => withVendorName(args, ' ')).toThrow('A vendor name is required');
  expect(() => withVendorName({}, 'New')).toThrow('A vendor name is required');
});
