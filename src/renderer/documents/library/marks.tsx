/** The small pictures that stand for a document's type and for its maker. */
import {
  Bot,
  ChartColumn,
  File,
  FileText,
  Globe,
  Mail,
  PenLine,
  Presentation,
  Scale,
  Table2,
  Telescope,
  User,
  Users,
  type LucideIcon,
} from 'lucide-react';
import { RoomTile, type PersonaColor } from '#renderer/ui/RoomTile.tsx';
import { kindOf, type DocumentKind, type Origin } from './documentList.ts';

const KIND_ICONS: Record<DocumentKind, LucideIcon> = {
  document: FileText,
  spreadsheet: Table2,
  slides: Presentation,
  pdf: File,
  page: Globe,
};
const TYPE_ICONS: Record<string, LucideIcon> = { report: ChartColumn, email_draft: Mail };

export const iconOf = (doc: Parameters<typeof kindOf>[0]): LucideIcon =>
  TYPE_ICONS[doc.type] ?? KIND_ICONS[kindOf(doc)];

const PERSONA_ICONS: Record<string, LucideIcon> = {
  telescope: Telescope,
  scale: Scale,
  'pen-line': PenLine,
  mail: Mail,
  users: Users,
  user: User,
};
const PERSONA_COLORS: PersonaColor[] = ['teal', 'amber', 'indigo', 'sky', 'slate', 'brand'];

export function MakerAvatar({ origin }: { origin: Origin | null }) {
  if (!origin) return <RoomTile size="sm" icon={User} color="brand" className="size-4.5 rounded-full" />;
  return (
    <RoomTile
      size="sm"
      icon={PERSONA_ICONS[origin.iconKey ?? ''] ?? Bot}
      color={PERSONA_COLORS.find((color) => color === origin.colorKey) ?? 'slate'}
      className="size-4.5"
    />
  );
}
