import { useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import type { ActivityState } from '../model/activity/activityState.ts';
import { extractCitationsFromTrace } from '../model/output/citations.ts';
import { InsightsContext, type InsightsTab } from './insightsContext.ts';

interface InsightsProviderProps {
  messages: readonly { id: string; role: string; traceState?: ActivityState }[];
  liveTraceState: ActivityState;
  isStreaming: boolean;
  /** Opens and closes the panel with Ctrl or Cmd, Shift and R. */
  keyboardShortcut?: boolean;
  children: ReactNode;
}

/** Knows which reply the reasoning panel is about, and which part of it is open. */
export function InsightsProvider({
  messages,
  liveTraceState,
  isStreaming,
  keyboardShortcut = true,
  children,
}: InsightsProviderProps) {
  const [isOpen, setOpen] = useState(false);
  const [activeTab, setActiveTab] = useState<InsightsTab>('plan');
  const [messageId, setMessageId] = useState<string>();

  const openTab = useCallback((tab: InsightsTab, id?: string) => {
    setActiveTab(tab);
    setMessageId(id);
    setOpen(true);
  }, []);
  const closePanel = useCallback(() => setOpen(false), []);

  useEffect(() => {
    if (!keyboardShortcut) return;
    const toggle = (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || !event.shiftKey || event.key.toLowerCase() !== 'r') return;
      event.preventDefault();
      setOpen((open) => !open);
    };
    window.addEventListener('keydown', toggle);
    return () => window.removeEventListener('keydown', toggle);
  }, [keyboardShortcut]);

  const chosen = messages.find(({ id }) => id === messageId)?.traceState;
  const latest = messages.findLast(({ role, traceState }) => role === 'assistant' && traceState)?.traceState;
  const isLive = isStreaming && !chosen;
  const panelTrace = chosen ?? (isStreaming ? liveTraceState : latest);
  const insights = useMemo(
    () => ({
      isOpen,
      activeTab,
      openTab,
      closePanel,
      panelTrace,
      panelCitations: panelTrace ? extractCitationsFromTrace(panelTrace) : [],
      isLive,
    }),
    [isOpen, activeTab, openTab, closePanel, panelTrace, isLive],
  );
  return <InsightsContext value={insights}>{children}</InsightsContext>;
}
