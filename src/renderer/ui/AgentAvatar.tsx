import type { ComponentProps } from 'react';
import { AVATAR_PALETTES, avatarFromSeed, hashText, parseAvatar, type AvatarStyle } from '#shared/avatars.ts';
import { cn } from './cn.ts';
import { drawFace } from './drawFace.ts';

/** They are pixels. */
export const AVATAR_DIAMETERS = { xs: 16, sm: 20, md: 28, lg: 48 };
export type AvatarSize = keyof typeof AVATAR_DIAMETERS;

const emojiSizes: Record<AvatarSize, string> = {
  xs: 'text-[9px]',
  sm: 'text-[11px]',
  md: 'text-[15px]',
  lg: 'text-2xl',
};

/** Older faces were drawn in other colours. Each gets one set of the house's, always the same. */
function houseColors(colors: readonly string[]): readonly string[] {
  const written = colors.join();
  const known = AVATAR_PALETTES.find((palette) => palette.colors.join() === written);
  const { colors: own } =
    known ?? AVATAR_PALETTES[hashText(written) % AVATAR_PALETTES.length] ?? AVATAR_PALETTES[0];
  return own;
}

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
        colors={houseColors(parsed.colors)}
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
        'grid place-items-center overflow-hidden bg-linear-135 from-(--persona-brand) to-done leading-none whitespace-nowrap text-done-on select-none',
        emojiSizes[size],
        round,
      )}
      style={{ width: diameter, height: diameter }}
    >
      {parsed.emoji}
    </span>
  );
}

interface DrawnFaceProps extends Omit<ComponentProps<'svg'>, 'style'> {
  /** Arranges the face: the same name always has the same one. */
  name: string;
  style: AvatarStyle;
  colors: readonly string[];
}

export function DrawnFace({ name, style, colors, ...rest }: DrawnFaceProps) {
  const { ground, skin, hair, head, features } = drawFace(name, colors);
  const { x, y, turn, eyes, mouth, laughing } = features;
  return (
    <svg viewBox="0 0 36 36" {...rest}>
      <rect width="36" height="36" fill={ground} />
      <rect
        width="36"
        height="36"
        rx={head.round ? 36 : 6}
        fill={skin}
        transform={`translate(${head.x} ${head.y}) rotate(${head.turn} 18 18)`}
      />
      <g transform={`translate(${x} ${y}) rotate(${turn} 18 18)`}>
        {style === 'fringe' && <path d="M5 13C6 3 30 3 31 13C26 9 21 9 18 11C15 9 10 9 5 13z" fill={hair} />}
        {style === 'glasses' && (
          <g fill="#ffffff66" stroke="#000">
            <circle cx={14.75 - eyes} cy="15" r="3.4" />
            <circle cx={20.75 + eyes} cy="15" r="3.4" />
            <path d={`M${18.1 - eyes} 14.4h${Math.max(0, 2 * eyes - 0.8)}`} />
          </g>
        )}
        {laughing ? (
          <path d={`M13 ${19 + mouth}a1 .75 0 0 0 10 0`} />
        ) : (
          <path d={`M15 ${19 + mouth}c2 1 4 1 6 0`} fill="none" stroke="#000" strokeLinecap="round" />
        )}
        <rect x={14 - eyes} y="14" width="1.5" height="2" rx="1" />
        <rect x={20 + eyes} y="14" width="1.5" height="2" rx="1" />
      </g>
    </svg>
  );
}
