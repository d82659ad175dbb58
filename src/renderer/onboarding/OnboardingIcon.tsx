/*
 * Draws onboarding icons from plain string names, so that data can name an icon without importing
 * a component. IconTile puts such an icon, or content of the caller's choice, into a small square.
 */
import {
  BookOpen,
  Bot,
  Briefcase,
  Calculator,
  CalendarDays,
  FolderOpen,
  Inbox,
  KeyRound,
  Landmark,
  ListChecks,
  Mail,
  Megaphone,
  MessagesSquare,
  Newspaper,
  PenLine,
  Plug,
  Settings,
  Sparkles,
  Store,
  Target,
  Telescope,
  TrendingUp,
  Workflow,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';

const ICONS: Record<string, LucideIcon> = {
  agent: Bot,
  book: BookOpen,
  briefcase: Briefcase,
  calculator: Calculator,
  calendar: CalendarDays,
  chat: MessagesSquare,
  checklist: ListChecks,
  folder: FolderOpen,
  inbox: Inbox,
  key: KeyRound,
  landmark: Landmark,
  mail: Mail,
  megaphone: Megaphone,
  newspaper: Newspaper,
  pen: PenLine,
  plug: Plug,
  sparkles: Sparkles,
  store: Store,
  target: Target,
  telescope: Telescope,
  trend: TrendingUp,
  workflow: Workflow,
};

export function OnboardingIcon({ name }: { name: string }) {
  // A name that is not in the table gets the settings icon, so an unknown name still draws
  // something.
  const Icon = ICONS[name] ?? Settings;
  return <Icon />;
}

export function IconTile({
  name = '',
  className,
  children,
}: {
  name?: string;
  className?: string;
  children?: ReactNode;
}) {
  // Null or undefined children fall back to the named icon. Callers can therefore pass undefined
  // to mean "nothing special now".
  return (
    <span
      className={cn('grid size-8 shrink-0 place-items-center rounded-2 bg-well text-accent-ink', className)}
    >
      {children ?? <OnboardingIcon name={name} />}
    </span>
  );
}
