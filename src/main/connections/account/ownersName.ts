import { getSetting } from '#main/db/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { signedInUser } from './session.ts';

/** As the owner wants to be called, or else as the account has it. Empty when neither says. */
export function ownersName(): string {
  const ofAccount = signedInUser()?.name?.trim() ?? '';
  // Some accounts have an address for a name.
  return getSetting(DEFAULT_WORKSPACE_ID, 'user_name')?.trim() || (ofAccount.includes('@') ? '' : ofAccount);
}
