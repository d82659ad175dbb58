import { Library, ListChecks, Quote, Wrench, type LucideIcon } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { initialTraceState } from '../model/activity/activityState.ts';
import { collectToolCalls } from '../model/activity/toolCalls.ts';
import { extractSourceCitations, type Citation } from '../model/output/citations.ts';
import { extractStructuredResult, extractTabularData } from '../model/output/displayableOutput.ts';
import { KeyValueResult } from '../results/KeyValueResult.tsx';
import { RawValue } from '../results/RawValue.tsx';
import { TabularResult } from '../results/TabularResult.tsx';
import { PlanStepSection } from '../tools/PlanCard.tsx';
import { ContextLoadedCard, ContextUsageBar } from './ContextLoadedCard.tsx';
import { useInsightsContext, type InsightsTab } from './insightsContext.ts';
import { MemoToolsSection } from './ToolsSection.tsx';

interface InsightsContentProps {
  activeTab: InsightsTab;
  contextTokens: number;
  contextBudget: number;
}

interface Section {
  tab: InsightsTab;
  title: string;
  count: number;
  body: ReactNode;
}

/** What the agent planned, did and had in view for one reply. */
export function InsightsContent({ activeTab, contextTokens, contextBudget }: InsightsContentProps) {
  const { panelTrace = initialTraceState, panelCitations, isLive } = useInsightsContext();
  const { plan, contextItems, browser } = panelTrace;
  const calls = collectToolCalls(panelTrace);
  const sources = extractSourceCitations(panelTrace);

  const sections: Section[] = [
    {
      tab: 'plan',
      title: 'Execution Plan',
      count: plan?.length ?? 0,
      body: plan?.map((step, index) => (
        // A plan keeps its steps in place.
        // eslint-disable-next-line react/no-array-index-key
        <PlanStepSection key={index} step={step} index={index} />
      )),
    },
    {
      tab: 'citations',
      title: 'Sources',
      count: panelCitations.length + sources.length,
      body: (
        <ul className="space-y-2 text-ui">
          {panelCitations.map((citation) => (
            <li key={citation.index}>
              <p className="wrap-anywhere">
                <b className="text-accent-ink">{citation.index}</b> {citation.metric}
              </p>
              <CitationPreview citation={citation} />
            </li>
          ))}
          {sources.map(({ name }) => (
            <li key={name} className="truncate" title={name}>
              {name}
            </li>
          ))}
        </ul>
      ),
    },
    {
      tab: 'tools',
      title: 'Tools',
      count: calls.length,
      body: <MemoToolsSection toolCalls={calls} browserRuns={browser.runs} browserLive={isLive} />,
    },
  ];
  const shown = sections.filter(({ tab, count }) => count > 0 || (tab === activeTab && tab !== 'plan'));
  return (
    <div className="-mx-1 flex h-full flex-col gap-4 overflow-x-hidden overflow-y-auto px-1">
      {contextItems.length === 0 && sections.every(({ count }) => count === 0) ? (
        <p className="text-ui text-ink-3">What the agent plans and looks up will show here.</p>
      ) : (
        <div>
          {shown.map((section, index) => (
            <InsightsSection
              key={section.tab}
              {...section}
              isActive={section.tab === activeTab}
              isFirst={index === 0}
            />
          ))}
          {/* It has a heading of its own. */}
          <ContextLoadedCard
            items={contextItems}
            defaultOpen={shown.length === 0 || activeTab === 'context'}
          />
        </div>
      )}
      <ContextUsageBar tokenCount={contextTokens} budget={contextBudget} />
    </div>
  );
}

interface InsightsSectionProps extends Section {
  isActive: boolean;
  /** Open from the start, so that the panel never shows headings alone. */
  isFirst: boolean;
}

function InsightsSection({ tab, title, count, body, isActive, isFirst }: InsightsSectionProps) {
  const [isExpanded, setExpanded] = useState(isActive || isFirst || tab === 'citations');
  const [wasActive, setWasActive] = useState(isActive);
  // What came while the section was closed is announced on it.
  const [seen, setSeen] = useState(count);
  if (isActive !== wasActive) {
    setWasActive(isActive);
    if (isActive) setExpanded(true);
  }
  if (seen > count || (isExpanded && seen !== count)) setSeen(count);
  return (
    <section>
      <SectionHeader
        tab={tab}
        title={title}
        count={count}
        isExpanded={isExpanded}
        delta={isExpanded ? 0 : count - seen}
        onToggle={() => setExpanded(!isExpanded)}
      />
      {isExpanded && <div className="pt-1 pb-3">{body}</div>}
    </section>
  );
}

/** What the tool behind a citation returned. */
function CitationPreview({ citation: { result } }: { citation: Pick<Citation, 'result'> }) {
  const rows = extractTabularData(result);
  if (rows) return <TabularResult rows={rows} rawResult={result} />;
  const structured = extractStructuredResult(result);
  return structured?.kind === 'key-value' ? (
    <KeyValueResult entries={structured.entries} />
  ) : (
    <RawValue value={result} />
  );
}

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
function SectionHeader({ tab, title, count, isExpanded, delta, onToggle }: SectionHeaderProps) {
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
