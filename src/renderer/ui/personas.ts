/** How the roles in a room look. */
import { Mail, PenLine, Scale, Telescope, User, Users, type LucideIcon } from 'lucide-react';
import type { PersonaColor } from './RoomTile.tsx';

const PERSONA_ICONS: Record<string, LucideIcon> = {
  telescope: Telescope,
  scale: Scale,
  'pen-line': PenLine,
  mail: Mail,
  users: Users,
  user: User,
};
const PERSONA_COLORS: readonly PersonaColor[] = ['teal', 'amber', 'indigo', 'sky', 'slate', 'brand'];

/** The two voices that every room has. */
export const ROOM_CHROME = {
  Coordinator: { name: 'Coordinator', role: 'answers the room', iconKey: 'users', colorKey: 'slate' },
  You: { name: 'You', role: '', iconKey: 'user', colorKey: 'brand' },
} as const;

/** The icon and the colour of a RoomTile. */
export const personaLook = (
  { iconKey, colorKey }: { iconKey?: string | null; colorKey?: string | null },
  fallbackIcon: LucideIcon = User,
): { icon: LucideIcon; color: PersonaColor } => ({
  icon: PERSONA_ICONS[iconKey ?? ''] ?? fallbackIcon,
  color: PERSONA_COLORS.find((color) => color === colorKey) ?? 'slate',
});

export const personaTitle = ({ name, role }: { name: string; role: string }): string =>
  role ? `${name} — ${role}` : name;
