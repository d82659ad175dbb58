import { eq } from 'drizzle-orm';
import { ownersName } from '#main/connections/index.ts';
import { getDb, userProfile } from '#main/db/index.ts';
import { ROLE_LABEL } from '#shared/onboarding/index.ts';
import { oneLine } from '#shared/oneLine.ts';

/** Who the owner is, as far as he has said. Empty texts stand for what is not known. */
export function ownersIdentity(workspaceId: string): Record<'name' | 'business' | 'role', string> {
  const profile = getDb().select().from(userProfile).where(eq(userProfile.id, workspaceId)).get();
  return {
    name: oneLine(ownersName()),
    business: oneLine(profile?.company ?? ''),
    role: ROLE_LABEL.get(profile?.role ?? '') ?? '',
  };
}

/** For whoever judges or writes of his business without the whole prompt of an agent. */
export function describeOwner(workspaceId: string): string {
  const { name, business, role } = ownersIdentity(workspaceId);
  return [name && `The owner: ${name}`, business && `Business: ${business}`, role && `Role: ${role}`]
    .filter(Boolean)
    .join('\n');
}
