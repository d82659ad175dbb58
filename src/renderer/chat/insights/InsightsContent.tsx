import { useState, type ReactNode } from 'react';
import { initialTraceState } from '../model/activity/activityState.ts';
import { collectToolCalls } from '../model/activity/toolCalls.ts';
import { extractSourceCitations } from '../model/output/citations.ts';
import { PlanStepSection } from '../tools/PlanCard.tsx';
import { CitationPreview } from './CitationPreview.tsx';
import { ContextLoadedCard } from './ContextLoadedCard.tsx';
import { ContextUsageBar } from './ContextUsageBar.tsx';
import { useInsightsContext, type InsightsTab } from './insightsContext.ts';
import { SectionHeader } from './SectionHeader.tsx';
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
