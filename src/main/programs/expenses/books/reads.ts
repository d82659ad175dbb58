/** The calls to QuickBooks, except for the purchase itself. None fails: each says what became of it. */
import { mcpBridge } from '#main/connections/index.ts';
import { companyIn } from '#main/rooms/setup/index.ts';
import { cents } from '#shared/expenses/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  accountRecord,
  blocksOf,
  foundRecords,
  idOf,
  isMcpArgumentRejection,
  jsonBlocks,
  mcpTextContent,
  purchaseRows,
  quickBooksSaid,
  SIGN_IN,
  textOrNull,
  textsOf,
  vendorRecord,
  type QuickBooksVendor,
} from './answers.ts';

/**
 * `rejected_before_send` means that the arguments were refused, `provider_error` that the tool
 * reported an error, and `unreadable` that an answer came but could not be parsed.
 */
export type QuickBooksReadFailure =
  | { kind: 'transport_error' | 'rejected_before_send' | 'unreadable'; text: string }
  | { kind: 'provider_error'; text: string; signIn: boolean };

export type QuickBooksReadResult<Value> = { kind: 'ok'; value: Value } | QuickBooksReadFailure;

export interface NearPurchase {
  Id: string;
  DocNumber: string | null;
  TotalAmt: number;
  TxnDate: string | null;
  vendorId: string | null;
  vendorName: string | null;
}

export type VendorOutcome =
  | { kind: 'ok'; vendor: QuickBooksVendor; created: boolean }
  | { kind: 'ambiguous'; count: number }
  | { kind: 'failed'; text: string; signIn: boolean };

/**
 * Catches an error told in plain text without the error flag, such as "Error creating purchase:
 * HTTP 400". The colon must follow within 60 characters.
 */
const ERROR_TEXT = /^\s*Error\b[^:]{0,60}:/i;
const NEAR_DAYS = 3;
const DAY_MS = 86_400_000;

export const quickBooksToolArgs = (params: object) => ({ params });

export const needsSignIn = (failure: QuickBooksReadFailure): boolean =>
  failure.kind === 'provider_error' && failure.signIn;

/**
 * The one way to the bridge for all calls here. A thrown error, a refusal and an unreadable answer
 * become results, so callers branch on `kind` and need no catch around the call.
 */
async function read<Value>(
  connectionId: string,
  tool: string,
  args: object,
  parse: (blocks: readonly unknown[]) => Value | null,
): Promise<QuickBooksReadResult<Value>> {
  let answer;
  try {
    answer = await mcpBridge.callToolDetailed(connectionId, tool, quickBooksToolArgs(args));
  } catch (error) {
    return { kind: 'transport_error', text: quickBooksSaid(error) };
  }
  const whole = mcpTextContent(answer.content);
  const text = quickBooksSaid(whole);
  // Tested before the error flag, because a refusal can carry that flag too and would otherwise
  // pass for a provider error.
  if (isMcpArgumentRejection(whole)) return { kind: 'rejected_before_send', text };
  if (answer.isError || ERROR_TEXT.test(whole)) {
    return { kind: 'provider_error', text, signIn: SIGN_IN.test(whole) };
  }
  // Null stands for an answer not understood. An empty list is a value, so "nothing found" stays
  // distinct from "could not tell".
  const value = parse(blocksOf(answer.content));
  return value === null ? { kind: 'unreadable', text } : { kind: 'ok', value };
}

/** @public */
export const companyInfo = (connectionId: string) =>
  read(connectionId, 'get_company_info', {}, (blocks) => companyIn(textsOf(blocks)));

export const listAccounts = (connectionId: string) =>
  read(connectionId, 'search_accounts', {}, (blocks) => foundRecords(blocks, 'account', accountRecord));

const searchVendors = (connectionId: string, args: object) =>
  read(connectionId, 'search_vendors', args, (blocks) => foundRecords(blocks, 'vendor', vendorRecord));

export const listVendors = (connectionId: string) => searchVendors(connectionId, {});

export const findVendorsByName = (connectionId: string, name: string) =>
  searchVendors(connectionId, { criteria: [{ field: 'DisplayName', value: name }] });

export function findPurchasesByReference(connectionId: string, DocNumber: string) {
  const criteria = [{ field: 'DocNumber', value: DocNumber }];
  return read(connectionId, 'search_purchases', { criteria }, (blocks) => {
    // Keeps exact matches only, so the result does not depend on how the search itself compares
    // references.
    const rows = purchaseRows(blocks)?.filter((row) => row.DocNumber === DocNumber);
    const found = rows?.flatMap(({ Id: id, TotalAmt: total, TxnDate: date }) => {
      const Id = idOf(id);
      // A missing total is kept as null instead of dropping the row, since the reference alone
      // shows that the purchase exists.
      const TotalAmt = typeof total === 'number' ? total : null;
      return Id ? [{ Id, DocNumber, TotalAmt, TxnDate: textOrNull(date) }] : [];
    });
    // A row with the reference and without an id must not pass for "nothing found".
    return found && (found.length > 0 || rows?.length === 0) ? found : null;
  });
}

/**
 * Finds purchases of the same amount within `days` before and after the date, both ends included.
 * `date` must be a real day as YYYY-MM-DD, because `toISOString` throws on an invalid one.
 */
export function findPurchasesNear(
  connectionId: string,
  { amount, date, days = NEAR_DAYS }: { amount: number; date: string; days?: number },
): Promise<QuickBooksReadResult<NearPurchase[]>> {
  // Counted in UTC, where each day has the same length: 3 days around 2026-03-02 run from
  // 2026-02-27 to 2026-03-05.
  const day = (offset: number) =>
    new Date(Date.parse(`${date}T00:00:00Z`) + offset * DAY_MS).toISOString().slice(0, 10);
  const criteria = [
    { field: 'TxnDate', value: day(-days), operator: '>=' },
    { field: 'TxnDate', value: day(days), operator: '<=' },
  ];
  const nearPurchase = ({ Id: id, TotalAmt, DocNumber, TxnDate, EntityRef }: Record<string, unknown>) => {
    const Id = idOf(id);
    // The search is by date alone, so the amount is compared here, through `cents` on both sides.
    // The empty array makes `flatMap` leave the row out.
    if (!Id || typeof TotalAmt !== 'number' || cents(TotalAmt) !== cents(amount)) return [];
    const vendor = isRecord(EntityRef) ? EntityRef : {};
    return {
      Id,
      TotalAmt,
      DocNumber: textOrNull(DocNumber),
      TxnDate: textOrNull(TxnDate),
      vendorId: textOrNull(vendor.value),
      vendorName: textOrNull(vendor.name),
    };
  };
  return read(
    connectionId,
    'search_purchases',
    { criteria },
    (blocks) => purchaseRows(blocks)?.flatMap(nearPurchase) ?? null,
  );
}

/** Looks before and after it creates, so that a vendor is never added twice. */
export async function ensureQuickBooksVendor(
  connectionId: string,
  name: string,
  beforeCreating?: () => void,
): Promise<VendorOutcome> {
  const failed = (failure: QuickBooksReadFailure): VendorOutcome => ({
    kind: 'failed',
    text: failure.text,
    signIn: needsSignIn(failure),
  });
  const before = await findVendorsByName(connectionId, name);
  if (before.kind !== 'ok') return failed(before);
  // Several vendors of the name are left to the caller: picking one would be a guess, and creating
  // another would add to them.
  if (before.value.length > 1) return { kind: 'ambiguous', count: before.value.length };
  if (before.value[0]) return { kind: 'ok', vendor: before.value[0], created: false };

  // Runs only when a vendor is about to be created. If it throws, the request is not made and the
  // error reaches the caller.
  beforeCreating?.();
  const made = await read(
    connectionId,
    'create_vendor',
    { vendor: { DisplayName: name } },
    (blocks) => jsonBlocks(blocks).map(vendorRecord).find(Boolean) ?? null,
  );
  if (made.kind === 'ok') return { kind: 'ok', vendor: made.value, created: true };
  // A failed or unreadable answer does not prove that nothing was created, so the name is looked
  // up again. A vendor found now is reported with `created` false, even if this call may have made
  // it.
  const after = await findVendorsByName(connectionId, name);
  const vendor = after.kind === 'ok' && after.value.length === 1 && after.value[0];
  // Without exactly one match, the failure of the creation is reported, not that of the second
  // lookup.
  return vendor ? { kind: 'ok', vendor, created: false } : failed(made);
}
