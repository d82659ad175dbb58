/** The small pictures that stand for a document's type and for its maker. */
import {
  Bot,
  ChartColumn,
  File,
  FileText,
  Globe,
  Mail,
  Presentation,
  Table2,
  type LucideIcon,
} from 'lucide-react';
import { personaLook, ROOM_CHROME } from '#renderer/ui/personas.ts';
import { RoomTile } from '#renderer/ui/RoomTile.tsx';
import { kindOf, type DocumentKind, type Origin } from './documentList.ts';

const KIND_ICONS: Record<DocumentKind, LucideIcon> = {
  document: FileText,
  spreadsheet: Table2,
  slides: Presentation,
  pdf: File,
  page: Globe,
};
/**
 * These two types are of the kind "document" but get a picture of their own. They are looked up
 * before the kind, so a report keeps its chart even as a PDF.
 */
const TYPE_ICONS: Record<string, LucideIcon> = { report: ChartColumn, email_draft: Mail };

export const iconOf = (doc: Parameters<typeof kindOf>[0]): LucideIcon =>
  TYPE_ICONS[doc.type] ?? KIND_ICONS[kindOf(doc)];

export function MakerAvatar({ origin }: { origin: Origin | null }) {
  // No origin means the owner made it: the tile takes the look of "You" and is round, unlike the
  // tiles of other makers.
  if (!origin)
    return <RoomTile size="sm" {...personaLook(ROOM_CHROME.You)} className="size-4.5 rounded-full" />;
  return <RoomTile size="sm" {...personaLook(origin, Bot)} className="size-4.5" />;
}
