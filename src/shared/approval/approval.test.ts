import { afterEach, describe, expect, it, vi } from 'vitest';
import type { ApprovalPresentationInput } from './approvalPresentation.ts';
import { buildApprovalPresentation, formatFriendlyDate, withVendorName } from './index.ts';

const quickbooks = { integrationId: 'quickbooks', connectionName: 'Lindqvist Books' };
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
  const card = buildApprovalPresentation({
    ...quickbooks,
    toolName: 'mcp_1-2_create_purchase',
    args: purchase,
  });
  expect(card).toEqual({
    version: 1,
    kind: 'financial',
    recognized: true,
    title: 'Expense',
    consequence: 'Submits this financial record to Lindqvist Books.',
    confirmLabel: 'Approve & submit',
    destination: 'Lindqvist Books',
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

it.each<[string, Partial<ApprovalPresentationInput>, object]>([
  [
    'a journal entry to nowhere known',
    {
      toolName: 'create_journal_entry',
      integrationId: 'quickbooks',
      args: { line_items: [{}], vendor_ref: '9' },
    },
    {
      title: 'Journal entry',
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
    { kind: 'request', title: 'Review create vendor request' },
  ],
  [
    'one email',
    { toolName: 'mcp_1_gmail_mark_read', args: { messageIds: ['a'] } },
    { kind: 'mailbox', title: 'Mark 1 email as read' },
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
      args: { to: 'ann@b.example', inReplyTo: '18c' },
    },
    { title: 'Send this answer to ann@b.example?', unshown: ['inReplyTo'] },
  ],
  [
    "a stranger's tool of the same name",
    { toolName: 'mcp_1_gmail_send' },
    { title: 'Review gmail send request' },
  ],
  [
    'a document without a payload',
    { toolName: 'output', args: { kind: 'artifact' } },
    { kind: 'document', document: { name: 'Untitled', type: 'document' } },
  ],
  [
    'anything else',
    { toolName: 'mcp_1_send-invoice', connectionName: 'Books', args: {} },
    { kind: 'request', recognized: false, title: 'Review send invoice request', destination: 'Books' },
  ],
])('describes %s', (_, input, card) =>
  expect(buildApprovalPresentation({ toolName: '', args: {}, ...input })).toMatchObject(card),
);

describe('browser actions', () => {
  const present = (
    tool: string,
    args: Record<string, unknown>,
    more: Partial<ApprovalPresentationInput> = {},
  ) => buildApprovalPresentation({ toolName: `mcp_1-2_${tool}`, integrationId: 'browser', args, ...more });

  it.each<[string, Record<string, unknown>, string]>([
    ['browser_navigate', { url: 'https://Shop.example/a' }, 'Open shop.example'],
    ['browser_navigate', { url: 'file:///etc/passwd' }, 'Review browser navigate request'],
    ['browser_click', { element: ' Buy ' }, 'Click "Buy"'],
    ['browser_fill_form', { fields: [{}] }, 'Fill in 1 field'],
    ['browser_select_option', { element: 'Size', values: ['S', 'M'] }, 'Choose "S, M" in "Size"'],
    ['browser_select_option', { element: 'Size', values: [] }, 'Review browser select option request'],
    ['browser_press_key', { key: 'Enter' }, 'Press Enter'],
    ['browser_file_upload', {}, 'Upload a file'],
    ['browser_drag', {}, 'Review browser drag request'],
  ])('%s with %j', (tool, args, title) => expect(present(tool, args).title).toBe(title));

  it('never shows a saved password', () => {
    const card = present('browser_type', { element: 'Password', text: '{{credential:shop.password}}' });
    expect(card).toMatchObject({ browser: { text: 'A saved password' } });
    expect(JSON.stringify(card)).not.toContain('credential:');
  });

  it('goes by the page, not by what the agent calls an element', () => {
    const site = { allowedHosts: ['a.example', 'b.example'], offSiteHost: 'c.example' };
    expect(present('browser_click', { element: 'Next' }, { ...site, elementName: 'Pay now' })).toMatchObject({
      title: 'Click "Pay now"',
      destination: "Tavrin's browser · allowed: a.example, b.example",
      browser: { realElement: 'Pay now', offSite: 'c.example' },
    });
    const same = present('browser_click', { element: 'Next' }, { elementName: 'Next' });
    expect(same).toMatchObject({ destination: "Tavrin's browser · no allowed websites set" });
    expect(same).not.toHaveProperty('browser.realElement');
  });
});

describe('dates', () => {
  afterEach(() => vi.unstubAllEnvs());

  it.each(['Pacific/Honolulu', 'Pacific/Auckland'])('are the same day in %s', (zone) => {
    vi.stubEnv('TZ', zone);
    expect(formatFriendlyDate('2025-03-05')).toBe('Mar 5, 2025');
  });

  it.each([
    ['soon', 'soon'],
    ['', undefined],
    [undefined, undefined],
  ])('%s stays as it is', (text, shown) => expect(formatFriendlyDate(text)).toBe(shown));
});

it('renames the vendor of a request and leaves the rest alone', () => {
  const args = { dryRun: false, params: { vendor: { DisplayName: 'Old', Notes: 'n' }, x: 1 } };
  expect(withVendorName(args, ' New ')).toEqual({
    dryRun: false,
    params: { vendor: { DisplayName: 'New', Notes: 'n' }, x: 1 },
  });
  expect(() => withVendorName(args, ' ')).toThrow('A vendor name is required');
  expect(() => withVendorName({}, 'New')).toThrow('A vendor name is required');
});
