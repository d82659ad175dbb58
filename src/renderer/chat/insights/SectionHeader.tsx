import { Library, ListChecks, Quote, Wrench, type LucideIcon } from 'lucide-react';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import type { InsightsTab } from './insightsContext.ts';

const sectionIcons: Record<InsightsTab, LucideIcon> = {
  plan: ListChecks,
  tools: Wrench,
  context: Library,
  citations: Quote,
};

interface SectionHeaderProps {
  tab: InsightsTab;
  title: string;
  count: number;
  isExpanded: boolean;
  /** How many are new since the owner looked. */
  delta: number;
  onToggle: () => void;
}

/** Stays in view while its section scrolls. */
export function SectionHeader({ tab, title, count, isExpanded, delta, onToggle }: SectionHeaderProps) {
  const Icon = sectionIcons[tab];
  return (
    <button
      type="button"
      aria-expanded={isExpanded}
      onClick={onToggle}
      className="sticky top-0 z-10 flex h-8 w-full items-center gap-2 bg-(--ground,var(--page)) text-left text-ui font-medium -outline-offset-2"
    >
      <Chevron open={isExpanded} />
      <Icon className="size-3.5! text-ink-2" />
      {title}
      <span className="text-small font-normal text-ink-3">{count}</span>
      {delta > 0 && (
        <Pill tone="done" className="ml-auto h-4.5">
          +{delta} new
        </Pill>
      )}
    </button>
  );
}
