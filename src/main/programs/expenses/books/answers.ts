/** Reads what the QuickBooks server answers. A shape that is not understood is never "nothing found". */
import { isRecord } from '#shared/isRecord.ts';

type Blocks = readonly unknown[];

export interface QuickBooksAccount {
  Id: string;
  Name: string;
  AccountType: string;
  Classification: string | null;
  /** What it is kept in. QuickBooks takes no purchase in another currency from it. */
  Currency?: string;
}

export interface QuickBooksVendor {
  Id: string;
  DisplayName: string;
}

export type PurchaseCreation =
  | { kind: 'created'; purchaseId: string; docNumber: string }
  | { kind: 'not_sent' | 'unknown'; text: string };

/**
 * `ok: false` means that the call ended in an error without an answer; `isError` marks an answer
 * that itself reports one.
 */
export type Dispatched = { ok: false; error: unknown } | { ok: true; result: unknown; isError: boolean };

const MAX_SAID = 400;

/**
 * In readPurchaseCreate() this picks the words for the owner and never the kind of outcome.
 */
export const SIGN_IN =
  /needs sign-in|sign in again|invalid_grant|invalid token|token (?:has |is )?(?:expired|revoked)|AuthenticationFailed|unauthori[sz]ed|HTTP 401/i;

/** The only proof in an answer that nothing was sent, so it has to stand at its very start. */
export const isMcpArgumentRejection = (text: string): boolean => text.startsWith('Invalid input: ');

/** Our server's word that QuickBooks itself said no. What follows it may be a stranger's. */
const REFUSED_BY_BOOKS = /^Error creating purchase, nothing was saved: (?:HTTP \d+, fault \d+, )?/;

/** The provider's words as the owner gets them. */
export const quickBooksSaid = (said: unknown): string =>
  (said instanceof Error ? said.message : String(said)).replace(/\s+/g, ' ').trim().slice(0, MAX_SAID);

export const blocksOf = (content: unknown): Blocks => (Array.isArray(content) ? content : []);

export const textsOf = (blocks: Blocks): string[] =>
  blocks.flatMap((block) => (isRecord(block) && typeof block.text === 'string' ? [block.text] : []));

export const mcpTextContent = (content: unknown): string => textsOf(blocksOf(content)).join('\n');

/**
 * Texts that are no JSON, such as a heading above the records, are passed over without a sign.
 * Callers that need a complete list have to count for themselves.
 */
export const jsonBlocks = (blocks: Blocks): unknown[] =>
  textsOf(blocks).flatMap((text) => {
    try {
      return [JSON.parse(text) as unknown];
    } catch {
      return [];
    }
  });

export const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/**
 * `||` and not `??`, because a text of blanks trims to an empty one and has to become null as
 * well.
 */
const filled = (value: unknown): string | null => textOrNull(value)?.trim() || null;

/**
 * The number 15 and the text " 15 " both become "15", so ids can be compared as texts.
 */
export const idOf = (value: unknown): string | null =>
  typeof value === 'number' ? String(value) : filled(value);

export function accountRecord(value: unknown): QuickBooksAccount | null {
  if (!isRecord(value)) return null;
  const Id = idOf(value.Id);
  // The qualified name, such as "Travel:Meals", goes first, and accountNamed() relies on its
  // colons. A record from the cache has that name under `Name` already, so it reads back
  // unchanged.
  const Name = filled(value.FullyQualifiedName) ?? filled(value.Name);
  const AccountType = textOrNull(value.AccountType);
  // An empty type is accepted, a missing one is not.
  if (!Id || !Name || AccountType === null) return null;
  // A search that finds one account gives it whole.
  const Currency = filled(value.Currency) ?? (isRecord(value.CurrencyRef) && filled(value.CurrencyRef.value));
  return {
    Id,
    Name,
    AccountType,
    Classification: textOrNull(value.Classification),
    ...(Currency && { Currency }),
  };
}

export function vendorRecord(value: unknown): QuickBooksVendor | null {
  if (!isRecord(value)) return null;
  // The vendor may come bare or wrapped in a `Vendor` member.
  const vendor = isRecord(value.Vendor) ? value.Vendor : value;
  const Id = idOf(vendor.Id);
  const DisplayName = textOrNull(vendor.DisplayName);
  return Id && DisplayName?.trim() ? { Id, DisplayName } : null;
}

/** The rows of a query's answer; null for anything else. */
function envelopeRows(block: unknown, member: string): unknown[] | null {
  if (!isRecord(block) || !isRecord(block.QueryResponse)) return null;
  // A response without the member means no rows, and a single object becomes a list of one.
  return [block.QueryResponse[member] ?? []].flat();
}

/** All records or none: a list that lacks one would look complete. */
export function foundRecords<Found>(
  blocks: Blocks,
  entity: 'account' | 'vendor',
  record: (value: unknown) => Found | null,
): Found[] | null {
  const json = jsonBlocks(blocks);
  const member = entity.charAt(0).toUpperCase() + entity.slice(1);
  // An empty list is truthy, so a query that found nothing still counts as an answer here.
  const enveloped = json.map((block) => envelopeRows(block, member)).find(Boolean);
  // Without an envelope, the first text has to announce the number: "Found 2 accounts:" gives "2".
  const count = new RegExp(`^\\s*Found (\\d+) ${entity}s?:`, 'i').exec(textsOf(blocks)[0] ?? '')?.[1];
  if (!enveloped && count === undefined) return null;
  const items = enveloped ?? json.flat();
  const records = items.flatMap((item) => record(item) ?? []);
  // "Found 3 accounts:" followed by two readable records gives null, as does one unreadable record
  // among three. "Found 0 accounts:" with no records gives an empty list. Rows from an envelope
  // have no number to be held against.
  return records.length === items.length && (enveloped || records.length === Number(count)) ? records : null;
}

/**
 * Takes the first block that is a plain array or a query's envelope, and gives null if there is
 * none. Unlike foundRecords(), it drops rows that are no records and keeps the rest.
 */
export function purchaseRows(blocks: Blocks): Record<string, unknown>[] | null {
  const rows = jsonBlocks(blocks)
    .map((block): unknown[] | null => (Array.isArray(block) ? block : envelopeRows(block, 'Purchase')))
    .find(Boolean);
  return rows?.filter(isRecord) ?? null;
}

export function purchaseReceipt(
  content: unknown,
  expectedDocNumber: string,
): { purchaseId: string; docNumber: string } | null {
  // The receipt may be the content itself, one of its blocks, or JSON inside a block's text, so
  // all of these are tried in turn.
  const inBlocks = blocksOf(content).flatMap((block) => [block, ...jsonBlocks([block])]);
  for (const candidate of [content, ...inBlocks].filter(isRecord)) {
    const purchase = isRecord(candidate.Purchase) ? candidate.Purchase : candidate;
    const purchaseId = idOf(purchase.Id);
    // A purchase without a number is taken for the expected one. One with another number is passed
    // over: if "A1" is expected, an id beside "A2" proves nothing.
    const docNumber = filled(purchase.DocNumber) ?? expectedDocNumber;
    if (purchaseId && docNumber === expectedDocNumber) return { purchaseId, docNumber };
  }
  return null;
}

/** QuickBooks may have saved a purchase about which a call fails: every doubt is `unknown`. */
export function readPurchaseCreate(
  dispatched: Dispatched,
  expectedDocNumber: string,
  notDispatched: boolean,
): PurchaseCreation {
  if (!dispatched.ok) {
    // The error alone cannot tell whether the request went out, so the caller has to say it.
    return { kind: notDispatched ? 'not_sent' : 'unknown', text: quickBooksSaid(dispatched.error) };
  }
  const answer = mcpTextContent(dispatched.result);
  const text = quickBooksSaid(answer);
  // Tested on the raw answer, because quickBooksSaid() trims the start, and the proof depends on
  // what stands there.
  if (isMcpArgumentRejection(answer)) {
    return {
      kind: 'not_sent',
      text: `The QuickBooks connector rejected this request before sending it: ${text}`,
    };
  }
  // Both the error mark and the exact opening are needed. "Error creating purchase, nothing was
  // saved: HTTP 400, fault 10, Duplicate" reaches the owner as "QuickBooks refused it. Duplicate".
  if (dispatched.isError && REFUSED_BY_BOOKS.test(answer)) {
    return {
      kind: 'not_sent',
      text: SIGN_IN.test(answer)
        ? 'QuickBooks needs a new sign-in. Reconnect it in Sources, then import again.'
        : `QuickBooks refused it. ${quickBooksSaid(answer.replace(REFUSED_BY_BOOKS, ''))}`,
    };
  }
  // Any other error leaves open whether the purchase was saved, so it must not pass for
  // `not_sent`, which would invite a second booking.
  if (dispatched.isError) {
    return {
      kind: 'unknown',
      text: text
        ? `QuickBooks returned an error response (${text}).`
        : 'QuickBooks returned an error response.',
    };
  }
  // An answer without an error mark is not enough: only an id with a fitting number makes it
  // `created`.
  const receipt = purchaseReceipt(dispatched.result, expectedDocNumber);
  if (receipt) return { kind: 'created', ...receipt };
  return {
    kind: 'unknown',
    text: /^Error creating purchase/i.test(text)
      ? `QuickBooks answered: ${text}`
      : 'QuickBooks returned success without a valid purchase receipt.',
  };
}
