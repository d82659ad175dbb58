import {
  AppWindow,
  Bot,
  Calculator,
  Calendar,
  Compass,
  Database,
  FileText,
  FolderOpen,
  Globe,
  KeyRound,
  Library,
  ListChecks,
  Mail,
  MessageCircleQuestionMark,
  Plug,
  Play,
  Receipt,
  Search,
  SquareTerminal,
  Users,
  type LucideIcon,
} from 'lucide-react';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { bareToolName } from '#shared/toolNames.ts';

/** The first pattern that fits a tool's own name decides. */
const ICONS: [pattern: RegExp, icon: LucideIcon][] = [
  [/^web_search|tavily|brave/, Compass],
  [/^fetch|web|url/, Globe],
  [/workspace|evidence|knowledge|context|learning|memor/, Library],
  [/mail|message|reply/, Mail],
  [/calendar|event/, Calendar],
  [/invoice|bill|purchase|payment|expense|vendor|account/, Receipt],
  [/customer|contact|people|agent|specialist/, Users],
  [/cost|sum|calc/, Calculator],
  [/sql|query|dataset|record|collection|table|excel/, Database],
  [/ask_user|review/, MessageCircleQuestionMark],
  [/credential/, KeyRound],
  [/code/, SquareTerminal],
  [/playbook|run_/, Play],
  [/todo|task|plan|step/, ListChecks],
  [/document|artifact|output|edit|draft|file_write/, FileText],
  [/file|folder|drive/, FolderOpen],
  [/search|find|list|get/, Search],
];

/** The mark beside a tool's calls. */
export function getToolIcon(toolName: string): LucideIcon {
  if (isBrowserToolName(toolName)) return AppWindow;
  const name = bareToolName(toolName).toLowerCase();
  return ICONS.find(([pattern]) => pattern.test(name))?.[1] ?? (name === toolName ? Bot : Plug);
}
