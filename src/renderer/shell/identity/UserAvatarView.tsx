/*
 * Draws the owner from a resolved identity: the chosen avatar, the account's picture, initials on
 * a coloured disc, or a face made from the seed. The kind decides where to start, and a picture
 * that fails to load drops through to the initials or, without a name, to the face.
 */
import { useState } from 'react';
import { AgentAvatar, AVATAR_DIAMETERS, type AvatarSize } from '#renderer/ui/AgentAvatar.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { AVATAR_PALETTES, avatarFromSeed, hashText } from '#shared/avatars.ts';
import type { UserIdentity } from './resolveUserIdentity.ts';

interface UserAvatarViewProps {
  identity: UserIdentity;
  size?: AvatarSize;
  className?: string;
}

/** The owner. The name stands beside it. */
export function UserAvatarView({ identity, size = 'sm', className }: UserAvatarViewProps) {
  const { kind, name, avatar, avatarUrl, seed } = identity;
  // Keeps the address that failed rather than a flag, so a different avatarUrl gets its own
  // attempt.
  const [failedUrl, setFailedUrl] = useState('');
  const diameter = AVATAR_DIAMETERS[size];
  const round = cn('shrink-0 rounded-full', className);

  if (kind === 'chosen') {
    return <AgentAvatar avatar={avatar} name={name || 'You'} size={size} decorative className={className} />;
  }
  if (kind === 'account_picture' && avatarUrl !== failedUrl) {
    return (
      <img
        src={avatarUrl}
        alt=""
        referrerPolicy="no-referrer"
        onError={() => setFailedUrl(avatarUrl)}
        className={cn('object-cover', round)}
        style={{ width: diameter, height: diameter }}
      />
    );
  }
  const initials = initialsOf(name);
  if (!initials) {
    return (
      <AgentAvatar avatar={avatarFromSeed(seed)} name={seed} size={size} decorative className={className} />
    );
  }
  // The seed picks the palette, so the colours stay the same for as long as the name does.
  const { colors } = AVATAR_PALETTES[hashText(seed) % AVATAR_PALETTES.length] ?? AVATAR_PALETTES[0];
  return (
    <span
      aria-hidden
      // A picture, not a text: a button that shows it is named for what it does.
      data-initials={initials}
      className={cn(
        'grid place-items-center leading-none font-medium text-white before:content-[attr(data-initials)]',
        round,
      )}
      style={{
        width: diameter,
        height: diameter,
        fontSize: Math.round(diameter * 0.38),
        // Darkened, or white could not be read on it.
        backgroundImage: `linear-gradient(135deg, ${darken(colors[0])}, ${darken(colors[2])})`,
      }}
    />
  );
}

const darken = (color: string) => `color-mix(in oklab, ${color}, black 36%)`;

/** Of the first and the last name. */
function initialsOf(name: string): string {
  // 'Ada Byron King' gives 'Ada' and 'King', so 'AK'. A single word gives one letter, as it is not
  // counted again as the last. A blank name gives no words and an empty result, which sends the
  // view to the drawn face. Array.from splits by code point, so a first character outside the
  // basic plane is not cut in half.
  const words = name.split(/\s+/).filter(Boolean);
  return [words[0], words.length > 1 ? words.at(-1) : undefined]
    .map((word) => Array.from(word ?? '')[0] ?? '')
    .join('')
    .toLocaleUpperCase();
}
