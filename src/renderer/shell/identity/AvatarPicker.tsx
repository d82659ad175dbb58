/*
 * Puts the avatar choices in a popover that opens from the given trigger or, without one, from the
 * current avatar. The open state lives here so that a choice can close it; the avatar itself stays
 * with the caller, who hears of a new one through onSelect. A blank avatar is shown as the one
 * made from the name.
 */
import { useState, type ReactNode } from 'react';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { avatarFromSeed } from '#shared/avatars.ts';
import { AvatarPickerContent, type AvatarPickerContentProps } from './AvatarPickerContent.tsx';

interface AvatarPickerProps extends Pick<AvatarPickerContentProps, 'avatar' | 'name' | 'onSelect'> {
  /** The button that opens it; without one the avatar itself. */
  trigger?: ReactNode;
}

export function AvatarPicker({ avatar, name, onSelect, trigger }: AvatarPickerProps) {
  const [open, setOpen] = useState(false);
  return (
    <Popover
      label="Choose Avatar"
      open={open}
      onOpenChange={setOpen}
      trigger={
        trigger ?? (
          <button
            type="button"
            aria-label={`Choose an avatar for ${name || 'the agent'}`}
            className="rounded-full"
          >
            <AgentAvatar avatar={avatar} name={name} decorative />
          </button>
        )
      }
    >
      <h3 className="mb-3 text-title">Choose Avatar</h3>
      <AvatarPickerContent
        avatar={avatar.trim() ? avatar : avatarFromSeed(name || 'agent')}
        name={name}
        onSelect={(choice) => {
          // Only a palette or an emoji gets here. Trying another style calls nothing, so the
          // popover stays open meanwhile.
          onSelect(choice);
          setOpen(false);
        }}
      />
    </Popover>
  );
}
