import { avatarFromSeed, parseAvatar } from '#shared/avatars.ts';
import { cn } from './cn.ts';
import { DrawnFace } from './DrawnFace.tsx';

/** In pixels. */
export const AVATAR_DIAMETERS = { xs: 16, sm: 20, md: 28, lg: 48 };
export type AvatarSize = keyof typeof AVATAR_DIAMETERS;

const emojiSizes: Record<AvatarSize, string> = {
  xs: 'text-[9px]',
  sm: 'text-[11px]',
  md: 'text-[15px]',
  lg: 'text-2xl',
};

interface AgentAvatarProps {
  /** As it is stored; without one the name has a face of its own. */
  avatar?: string | null;
  name: string;
  size?: AvatarSize;
  /** Set where the name stands beside the face, so that it is not read out twice. */
  decorative?: boolean;
  className?: string;
}

/** An agent: a round drawn face, or the emoji that the owner has given it. */
export function AgentAvatar({ avatar, name, size = 'md', decorative = false, className }: AgentAvatarProps) {
  const parsed = parseAvatar(avatar?.trim() ? avatar : avatarFromSeed(name || 'agent'));
  const diameter = AVATAR_DIAMETERS[size];
  const round = cn('shrink-0 rounded-full', className);
  const described = decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': name };
  if (parsed.type === 'generated') {
    return (
      <DrawnFace
        {...described}
        name={name}
        style={parsed.style}
        colors={parsed.colors}
        width={diameter}
        height={diameter}
        className={round}
      />
    );
  }
  return (
    <span
      {...described}
      className={cn(
        'grid place-items-center overflow-hidden bg-linear-135 from-accent to-done leading-none whitespace-nowrap text-accent-on select-none',
        emojiSizes[size],
        round,
      )}
      style={{ width: diameter, height: diameter }}
    >
      {parsed.emoji}
    </span>
  );
}
