export interface UserIdentity {
  /** What is shown: the avatar that the owner chose, the account's picture, or something made from the name. */
  kind: 'chosen' | 'account_picture' | 'fallback';
  /** May be empty. */
  name: string;
  avatar: string;
  avatarUrl: string;
  /** Decides what is made up. */
  seed: string;
}

interface ProfileInputs {
  chosenName: string;
  chosenAvatar: string;
  accountName?: string | null | undefined;
  accountAvatarUrl?: string | null | undefined;
}

/** How the owner appears. What they chose wins over their account. */
export function resolveUserIdentity(inputs: ProfileInputs): UserIdentity {
  const name = inputs.chosenName.trim() || (inputs.accountName ?? '').trim();
  const avatar = inputs.chosenAvatar.trim();
  const picture = (inputs.accountAvatarUrl ?? '').trim();
  const shared = { name, seed: name || 'you', avatar: '', avatarUrl: '' };
  if (avatar) return { ...shared, kind: 'chosen', avatar };
  if (picture) return { ...shared, kind: 'account_picture', avatarUrl: picture };
  return { ...shared, kind: 'fallback' };
}
