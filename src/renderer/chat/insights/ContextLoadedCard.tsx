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
import { Pill } from '#renderer/ui/Pill.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';

interface ContextLoadedCardProps {
  items: LoadedContextItem[];
  /** What the answer refers to. */
  citedNames?: ReadonlySet<string>;
  defaultOpen?: boolean;
}

/** What an agent had in view when it answered. */
export function ContextLoadedCard({ items, citedNames, defaultOpen }: ContextLoadedCardProps) {
  if (items.length === 0) return null;
  const count = (matches: (item: LoadedContextItem) => boolean) => items.filter(matches).length;
  const memories = count(({ kind }) => kind === 'memory' || kind === 'agent_memory');
  const summary = (['always', 'smart'] as const)
    .map((activation) => [count((item) => item.activation === activation), activation] as const)
    .flatMap(([total, activation]) => (total > 0 ? [`${total} ${activation}`] : []))
    .join(', ');
  const groups = groupByKind(items);
  return (
    <Disclosure
      defaultOpen={defaultOpen}
      label={
        <>
          <Library className="size-3.5!" />
          <span className="flex flex-wrap items-baseline gap-x-2 py-1.5">
            <span>
              {items.length} context {items.length === 1 ? 'item' : 'items'} loaded
              {memories > 0 && ` (${memories} ${memories === 1 ? 'memory' : 'memories'})`}
            </span>
            <span className="text-small text-ink-3">{summary}</span>
          </span>
        </>
      }
    >
      {groups.map(([kind, members]) => (
        <ContextGroup
          key={kind}
          icon={kindIcon(kind)}
          heading={groups.length > 1 ? kindGroupLabel(kind) : undefined}
          items={members}
          citedNames={citedNames}
        />
      ))}
    </Disclosure>
  );
}

interface ContextGroupProps extends Omit<ContextLoadedCardProps, 'defaultOpen'> {
  icon: LucideIcon;
  heading?: string;
}

function ContextGroup({ icon: Icon, heading, items, citedNames }: ContextGroupProps) {
  return (
    <section className="py-0.5">
      {heading && (
        <h4 className="flex items-center gap-1.5 text-small font-medium text-ink-3">
          <Icon className="size-3.5!" />
          {heading} ({items.length})
        </h4>
      )}
      <ul>
        {items.map((item) => {
          const { id, name, score } = item;
          const tag = contextTag(item);
          return (
            <li key={id ?? name} className="flex min-h-6 items-center gap-2 text-ui">
              <Icon className="size-3.5! text-ink-3" />
              <span title={name} className="min-w-0 truncate">
                {name}
              </span>
              <Pill tone={tag.tone} className="h-4.5">
                {tag.text}
              </Pill>
              {citedNames?.has(name) && <Pill className="h-4.5">Cited</Pill>}
              {score !== undefined && (
                <span className="ml-auto text-small text-ink-3">{Math.round(score * 100)}%</span>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}

interface ContextUsageBarProps {
  tokenCount: number;
  budget: number;
}

/** How much of what an agent can keep in view is taken. */
export function ContextUsageBar({ tokenCount, budget }: ContextUsageBarProps) {
  if (budget <= 0) return null;
  const percentage = Math.min(100, (tokenCount / budget) * 100);
  return (
    <div className="flex items-center gap-2 text-small text-ink-2">
      Context:
      <progress
        max={100}
        value={percentage}
        aria-label="Context used"
        className="h-1 min-w-16 flex-1 appearance-none overflow-hidden rounded-full [&::-webkit-progress-bar]:bg-line [&::-webkit-progress-value]:bg-ink-3"
      />
      {Math.round(percentage)}%
    </div>
  );
}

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

const kindGroupLabel = (kind: string): string => KINDS.get(kind)?.[0] ?? kind;
const kindIcon = (kind: string): LucideIcon => KINDS.get(kind)?.[1] ?? Library;

/** Memories first, then the other kinds in the order in which they came. */
function groupByKind(items: LoadedContextItem[]): [kind: string, items: LoadedContextItem[]][] {
  const rank = (kind: string) => (kind === 'memory' ? 0 : kind === 'agent_memory' ? 1 : 2);
  return [...Map.groupBy(items, ({ kind }) => kind)].toSorted(([a], [b]) => rank(a) - rank(b));
}

interface ContextTag {
  text: string;
  tone: 'done' | 'needs' | 'running';
}

const REASONS = { linked: 'Linked', recent: 'Recent', semantic: 'Semantic' };

/** Why something was loaded. */
function contextTag({ reason, activation }: LoadedContextItem): ContextTag {
  const isFixed = reason === 'linked' || activation === 'always';
  return {
    text: reason ? REASONS[reason] : activation === 'always' ? 'Linked' : 'Smart',
    tone: isFixed ? 'done' : reason === 'recent' ? 'needs' : 'running',
  };
}
