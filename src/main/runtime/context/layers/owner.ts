/*
 * Describes the owner from the profile row, ownersIdentity and their own mail addresses, with the
 * organization facts as a second block. A missing business, role or address drops its line, while
 * a missing name or currency is stated as unknown, with advice on what to do.
 */
import { eq } from 'drizzle-orm';
import { getDb, userProfile } from '#main/db/index.ts';
import {
  ORGANIZATION_FACTS_CAP,
  ownersIdentity,
  renderOrganizationFactsBlock,
} from '#main/knowledge/index.ts';
import { ownAddresses } from '#main/plans/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { priorityLabel, suggestedFor } from '#shared/onboarding/index.ts';
import type { PromptDraft } from './PromptDraft.ts';

const NAME_UNKNOWN =
  'Name: not known. Whom a mail greets may be a customer: ask before you sign anything with a name.';
const CURRENCY_UNKNOWN =
  'Currency: not known. Go by their papers, or else by the country of their time zone.';

/** Who the owner is, from what they have said themselves. */
export function ownerLayer({ request, budget }: PromptDraft): string {
  const { workspaceId } = request.task;
  const profile = getDb().select().from(userProfile).where(eq(userProfile.id, workspaceId)).get();
  // A workspace without a profile row has no priorities.
  const { priorities = [] } = profile ?? {};
  const { name, business, role, currency } = ownersIdentity(workspaceId);
  // A role brings some priorities that nobody has chosen.
  const chosen = priorities
    .filter((id) => !suggestedFor(profile?.role ?? '').includes(id))
    .map(priorityLabel);
  const addresses = ownAddresses(workspaceId);
  // Conditions that fail leave an empty or false value, which flatMap drops by returning an empty
  // array.
  const lines = [
    name ? `Name: ${name}. Letters and mails in their name end with it.` : NAME_UNKNOWN,
    business && `Business: ${business}`,
    role && `Role: ${role}`,
    currency ? `Currency: ${currency}` : CURRENCY_UNKNOWN,
    addresses.length > 0 && `Own mail addresses: ${addresses.join(', ')}`,
    chosen.length > 0 && `Wants help above all with: ${chosen.join('; ')}`,
  ].flatMap((line) => (line ? oneLine(line) : []));
  // Only this block goes through the budget, under its own cap; when it is empty, the heading
  // block stands without a trailing gap.
  const facts = budget.fit(renderOrganizationFactsBlock(workspaceId) ?? '', ORGANIZATION_FACTS_CAP);
  return [['# The owner', ...lines].join('\n'), facts].filter(Boolean).join('\n\n');
}
