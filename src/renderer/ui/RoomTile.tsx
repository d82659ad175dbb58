import type { LucideIcon } from 'lucide-react';
import { cn } from './cn.ts';

const colors = {
  teal: 'bg-(--persona-teal)',
  amber: 'bg-(--persona-amber)',
  indigo: 'bg-(--persona-indigo)',
  sky: 'bg-(--persona-sky)',
  slate: 'bg-(--persona-slate)',
  brand: 'bg-(--persona-brand)',
};

export type PersonaColor = keyof typeof colors;

interface RoomTileProps {
  icon: LucideIcon;
  color: PersonaColor;
  /** Who plays the role; left out where the name stands beside the tile. */
  name?: string;
  size?: 'sm' | 'md';
  className?: string;
}

/** A role in a room: a square with an icon. */
export function RoomTile({ icon: Icon, color, name, size = 'md', className }: RoomTileProps) {
  return (
    <span
      {...(name ? { role: 'img', 'aria-label': name, title: name } : { 'aria-hidden': true })}
      className={cn(
        'grid shrink-0 place-items-center text-white',
        size === 'sm' ? 'size-5 rounded-[4px]' : 'size-7 rounded-2',
        colors[color],
        className,
      )}
    >
      <Icon className={size === 'sm' ? 'size-3' : undefined} />
    </span>
  );
}
