/** What an agent itself wants to post, outside the cards: its owner approves it, and the books must be the right ones. */
import { getIntegrationId } from '#main/connections/index.ts';
import { connectionRow } from '#main/rooms/cards/index.ts';
import { quickBooksCompanyOf } from '#main/rooms/requests/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { accountNamed, type Accounts } from '../books/accounts.ts';
import { findVendorsByName, listAccounts } from '../books/reads.ts';
import { CREATE_PURCHASE } from './payload.ts';

const LOOK_UP = 'Look the ids up again with search_accounts and search_vendors, and give each with its name.';

const lineAccountOf = (line: unknown) =>
  isRecord(line) && isRecord(line.AccountBasedExpenseLineDetail)
    ? line.AccountBasedExpenseLineDetail.AccountRef
    : undefined;

/** The owner has read the name, QuickBooks goes by the id. */
function isSameAccount(reference: unknown, accounts: Accounts): boolean {
  const { value, name } = isRecord(reference) ? reference : {};
  return (
    accountNamed(
      textOf(name) ?? '',
      accounts.filter(({ Id }) => Id === value),
    ) !== undefined
  );
}

async function isSameVendor(connectionId: string, reference: unknown): Promise<boolean> {
  const { value, name } = isRecord(reference) ? reference : {};
  const found = await findVendorsByName(connectionId, textOf(name) ?? '');
  return found.kind === 'ok' && found.value.some(({ Id }) => Id === value);
}

/** The owner approves a purchase for the company that is signed in to while they are asked. */
export function checkPurchase(connectionId: string, toolName: string) {
  const config = connectionRow(connectionId)?.config;
  if (toolName !== CREATE_PURCHASE || !config || getIntegrationId(config) !== 'quickbooks') return undefined;
  const companyId = quickBooksCompanyOf(connectionId);
  return async (input: Record<string, unknown>) => {
    const refusal = await purchaseRefusal(connectionId, input);
    if (refusal || quickBooksCompanyOf(connectionId) === companyId) return refusal;
    return `Nothing was posted: another QuickBooks company has been signed in to since the owner was asked. ${LOOK_UP}`;
  };
}

/**
 * Why the purchase must not be posted. Ids that an agent remembers, or has read before its connection was signed in
 * to another company, are other accounts there.
 */
async function purchaseRefusal(
  connectionId: string,
  input: Record<string, unknown>,
): Promise<string | undefined> {
  const params = isRecord(input.params) ? input.params : input;
  const purchase = isRecord(params.purchase) ? params.purchase : {};
  const answer = await listAccounts(connectionId);
  if (answer.kind !== 'ok')
    return `Nothing was posted, because the accounts could not be checked first. ${answer.text}`;
  const lines: unknown[] = Array.isArray(purchase.Line) ? purchase.Line : [];
  const accounts = [purchase.AccountRef, ...lines.map(lineAccountOf)];
  if (!accounts.every((reference) => isSameAccount(reference, answer.value)))
    return `Nothing was posted: an account on this purchase is not the one of that name in the QuickBooks company that is connected now. ${LOOK_UP}`;
  if (purchase.EntityRef !== undefined && !(await isSameVendor(connectionId, purchase.EntityRef)))
    return `Nothing was posted: its vendor is not the one of that name in the QuickBooks company that is connected now. ${LOOK_UP}`;
  return undefined;
}
