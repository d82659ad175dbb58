/*
 * Turns the icon keys of homepage items into Lucide components. A key without an entry gets a
 * fallback, a warning sign or sparkles, so callers can draw the result unchecked.
 */
import {
  CircleAlert,
  Clock,
  FileText,
  ListChecks,
  Play,
  Plug,
  Search,
  Sparkles,
  Users,
  type LucideIcon,
} from 'lucide-react';

const icons = new Map<string, LucideIcon>([
  ['Clock', Clock],
  ['AlertCircle', CircleAlert],
  ['ListChecks', ListChecks],
  ['Users', Users],
  ['Plug', Plug],
  ['Sparkles', Sparkles],
  ['FileText', FileText],
  ['Play', Play],
  ['Search', Search],
]);

export const attentionIcon = (key: string): LucideIcon => icons.get(key) ?? CircleAlert;
export const actionIcon = (key: string): LucideIcon => icons.get(key) ?? Sparkles;
