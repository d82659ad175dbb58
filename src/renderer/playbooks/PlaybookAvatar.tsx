import { cn } from '#renderer/ui/cn.ts';
import { AVATAR_PALETTES, hashText } from '#shared/avatars.ts';

const SIZE_MAP = { sm: 'size-5 rounded-1 text-micro', md: 'size-7 rounded-2 text-ui' };

interface PlaybookAvatarProps {
  name: string;
  size?: keyof typeof SIZE_MAP;
  className?: string;
}

/** A workflow's initial, on a colour that its name always gets. */
export function PlaybookAvatar({ name, size = 'md', className }: PlaybookAvatarProps) {
  const [initial = '?'] = name.trim();
  const { colors } = AVATAR_PALETTES[hashText(name) % AVATAR_PALETTES.length] ?? AVATAR_PALETTES[0];
  return (
    <span
      aria-hidden
      className={cn('grid shrink-0 place-items-center font-bold text-white', SIZE_MAP[size], className)}
      // The palettes are pale: white can be read only on a darker shade.
      style={{ background: `oklch(from ${colors[1]} 0.5 calc(c + 0.03) h)` }}
    >
      {initial.toUpperCase()}
    </span>
  );
}
