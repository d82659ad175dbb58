import { createContext, useContext } from 'react';
import type { ActivityState } from '../model/activity/activityState.ts';
import type { Citation } from '../model/output/citations.ts';

export type InsightsTab = 'plan' | 'tools' | 'context' | 'citations';

interface Insights {
  isOpen: boolean;
  activeTab: InsightsTab;
  /** Without a message, the panel follows the latest reply. */
  openTab: (tab: InsightsTab, messageId?: string) => void;
  closePanel: () => void;
  /** What the reply did that the panel is about; undefined before there is one. */
  panelTrace: ActivityState | undefined;
  panelCitations: Citation[];
  /** That reply is still coming. */
  isLive: boolean;
}

export const InsightsContext = createContext<Insights | undefined>(undefined);

export function useInsightsContext(): Insights {
  const context = useContext(InsightsContext);
  if (!context) throw new Error('Insights are only known inside an InsightsProvider');
  return context;
}
