import { eq } from 'drizzle-orm';
import { ownersName } from '#main/connections/index.ts';
import { getDb, quickbooksAccountCache, userProfile } from '#main/db/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { ROLE_LABEL } from '#shared/onboarding/index.ts';
import { oneLine } from '#shared/oneLine.ts';

/** Who the owner is, as far as he or his books have said. Empty texts stand for what is not known. */
export function ownersIdentity(
  workspaceId: string,
): Record<'name' | 'business' | 'role' | 'currency', string> {
  const profile = getDb().select().from(userProfile).where(eq(userProfile.id, workspaceId)).get();
  return {
    name: oneLine(ownersName()),
    business: oneLine(profile?.company ?? ''),
    role: ROLE_LABEL.get(profile?.role ?? '') ?? '',
    currency: currencyOfBooks(workspaceId),
  };
}

/** The one in which all accounts are kept. */
function currencyOfBooks(workspaceId: string): string {
  const { accountsJson, workspaceId: ofWorkspace } = quickbooksAccountCache;
  const books = getDb()
    .select({ accountsJson })
    .from(quickbooksAccountCache)
    .where(eq(ofWorkspace, workspaceId));
  const accounts = books.all().flatMap((row) => row.accountsJson);
  const [first = '', ...others] = new Set(
    accounts.flatMap((account) => (isRecord(account) && textOf(account.Currency)) || []),
  );
  return others.length > 0 ? '' : first;
}

/** For whoever judges or writes of his business without the whole prompt of an agent. */
export function describeOwner(workspaceId: string): string {
  const { name, business, role, currency } = ownersIdentity(workspaceId);
  return [
    name && `The owner: ${name}`,
    business && `Business: ${business}`,
    role && `Role: ${role}`,
    currency && `Currency: ${currency}`,
  ]
    .filter(Boolean)
    .join('\n');
}
