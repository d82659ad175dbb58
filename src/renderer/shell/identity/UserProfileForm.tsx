/*
 * Lets the owner set a name and an avatar, or drop both in favour of their account's. The stored
 * profile is resolved into one identity, which feeds the preview and the picker; edits go back
 * through a single mutation. A save invalidates the profile query, so the preview follows what was
 * stored, not what is being typed.
 */
import { useQueryClient } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import { avatarFromSeed } from '#shared/avatars.ts';
import { api } from '../procedures/index.ts';
import { AvatarPickerContent } from './AvatarPickerContent.tsx';
import { resolveUserIdentity, type UserIdentity } from './resolveUserIdentity.ts';
import { UserAvatarView } from './UserAvatarView.tsx';
import { useUserProfile } from './useUserIdentity.ts';

/** Where the owner says how they want to appear. */
export function UserProfileForm({ compact = true }: { compact?: boolean }) {
  const profile = useUserProfile();
  const { chosenName, chosenAvatar, accountName, accountAvatarUrl } = profile;
  const identity = resolveUserIdentity(profile);
  const saving = useSaveProfile();
  // The field edits the chosen name, not the resolved one; the account's name appears only as its
  // placeholder. Name and avatar are each sent alone, so saving one does not send an old value of
  // the other.
  const { dirty, field, replace } = useCommittedText(chosenName, (name) => saving.mutate({ name }));
  return (
    <div className="grid gap-3">
      <div className="flex items-start gap-3">
        <UserAvatarView identity={identity} size="md" className="mt-5.5" />
        <div className="grid min-w-0 flex-1 gap-1">
          <Field label="Your name">
            <Input {...field} placeholder={accountName ? `As in your account: ${accountName}` : 'You'} />
          </Field>
          <SettingFeedback mutation={saving} dirty={dirty}>
            {!compact && (
              <span>
                Shown on your messages in chat. Your name saves when you leave the field.
                {accountAvatarUrl && ' Reset to default to use your account picture instead.'}
              </span>
            )}
          </SettingFeedback>
        </div>
      </div>
      <Disclosure label="Your avatar" defaultOpen={compact} indent={false} contentClassName="mt-2">
        <AvatarPickerContent
          avatar={drawnFaceOf(identity)}
          name={identity.name || 'You'}
          onSelect={(avatar) => saving.mutate({ avatar })}
          compact={compact}
          allowEmoji={false}
        />
      </Disclosure>
      {(chosenName || chosenAvatar) && (
        <Button
          variant="quiet"
          size="sm"
          className="-ml-2.5 justify-self-start"
          onClick={() => {
            // Empties the field's own text, which the mutation does not touch. The two empty
            // strings then go out in one call, and resolveUserIdentity falls back to the account's
            // name and picture.
            replace('');
            saving.mutate({ name: '', avatar: '' });
          }}
        >
          Reset to default
        </Button>
      )}
    </div>
  );
}

/** None while a picture or initials stand for the owner. */
function drawnFaceOf({ kind, avatar, name, seed }: UserIdentity): string {
  // With neither name nor picture, UserAvatarView draws the face of this same seed, so the picker
  // can start from it. Otherwise avatar is empty unless one was chosen, and then no palette is
  // marked.
  return kind === 'fallback' && !name ? avatarFromSeed(seed) : avatar;
}

function useSaveProfile() {
  const queryClient = useQueryClient();
  const utils = api.useUtils();
  return api.settings.setUserProfile.useMutation({
    // Waits for both, so the mutation stays pending until the queries in use have been fetched
    // again. The greeting's key is matched by its beginning, whatever input follows it.
    onSuccess: () =>
      Promise.all([
        utils.settings.getUserProfile.invalidate(),
        // It greets the owner by name.
        queryClient.invalidateQueries({ queryKey: [['onboarding', 'getHomeGreeting']] }),
      ]),
  });
}

/** Opens the owner's profile from a button. */
export const UserProfileCard = ({ children }: { children: ReactNode }) => (
  <Popover trigger={children} label="Your profile" align="end" className="w-80">
    <UserProfileForm />
  </Popover>
);
