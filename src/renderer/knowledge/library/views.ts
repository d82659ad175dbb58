import { lazy, type ComponentType } from 'react';

export type KnowledgeViewId = 'graph' | 'wiki' | 'claims' | 'overview' | 'skills';

/**
 * What the Knowledge page shows beside its documents, by the `view` of its address. Each is loaded when it is
 * first opened (`lazy`) and fills a column of the page's height. Only those listed here are offered.
 */
export const KNOWLEDGE_VIEWS: Partial<Record<KnowledgeViewId, ComponentType<{ workspaceId: string }>>> = {
  graph: lazy(async () => ({
    default: (await import('../graph/KnowledgeGraphView.tsx')).KnowledgeGraphView,
  })),
  wiki: lazy(async () => ({ default: (await import('../wiki/KnowledgeWikiView.tsx')).KnowledgeWikiView })),
  claims: lazy(async () => ({
    default: (await import('../facts/KnowledgeStructuredPanel.tsx')).KnowledgeStructuredPanel,
  })),
  overview: lazy(async () => ({ default: (await import('../facts/CompanyFactsView.tsx')).CompanyFactsView })),
  skills: lazy(async () => ({ default: (await import('../skills/SkillsView.tsx')).SkillsView })),
};
