import {
  BookOpen,
  Bot,
  BrainCircuit,
  FilePen,
  FileText,
  Library,
  ListChecks,
  Plug,
  Scale,
  Sparkles,
  type LucideIcon,
} from 'lucide-react';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';

const KINDS = new Map<string, [label: string, icon: LucideIcon]>([
  ['memory', ['Memories', BrainCircuit]],
  ['agent_memory', ["The agent's memories", Bot]],
  ['context_file', ['Knowledge', BookOpen]],
  ['context_file_editing', ['Being edited', FilePen]],
  ['guideline', ['Guidelines', Scale]],
  ['artifact', ['Documents', FileText]],
  ['todo', ['To-dos', ListChecks]],
  ['skill', ['Skills', Sparkles]],
  ['mcp_tool', ['Tools', Plug]],
]);

export const kindGroupLabel = (kind: string): string => KINDS.get(kind)?.[0] ?? kind;
export const kindIcon = (kind: string): LucideIcon => KINDS.get(kind)?.[1] ?? Library;

/** Memories first, then the other kinds in the order in which they came. */
export function groupByKind(items: LoadedContextItem[]): [kind: string, items: LoadedContextItem[]][] {
  const rank = (kind: string) => (kind === 'memory' ? 0 : kind === 'agent_memory' ? 1 : 2);
  return [...Map.groupBy(items, ({ kind }) => kind)].toSorted(([a], [b]) => rank(a) - rank(b));
}

export interface ContextTag {
  text: string;
  tone: 'done' | 'needs' | 'running';
}

const REASONS = { linked: 'Linked', recent: 'Recent', semantic: 'Semantic' };

/** Why something was loaded. */
export function contextTag({ reason, activation }: LoadedContextItem): ContextTag {
  const isFixed = reason === 'linked' || activation === 'always';
  return {
    text: reason ? REASONS[reason] : activation === 'always' ? 'Linked' : 'Smart',
    tone: isFixed ? 'done' : reason === 'recent' ? 'needs' : 'running',
  };
}
