import { service } from './service.ts';

export interface KnowledgeRequest {
  workspaceId: string;
  /** What the work is about, in words. */
  query: string;
  agentId: string;
  /** Units of the knowledge graph that the agent always has: "claim:", "entity:" or "projection:", and the id. */
  pinnedIds: readonly string[];
}

/** `score` lies between 0 and 1. */
export interface RelevantItem {
  id: string;
  score: number;
}

export interface RelevantKnowledge {
  /** Both are knowledge documents; guidelines stand in the folder of that name. */
  guidelines: RelevantItem[];
  contextFiles: RelevantItem[];
  memories: RelevantItem[];
  skills: RelevantItem[];
  artifacts: RelevantItem[];
  /** Units of the knowledge graph, under their ids with the kind in front. */
  graph: { id: string; title: string; content: string; score?: number }[];
}

/** A page that was written from the knowledge graph. */
export interface KnowledgeProjection {
  id: string;
  /** The entity's id for the page of an entity. */
  key: string;
  title: string;
  body: string;
}

/** What an agent is told of the workspace's knowledge at the start of a turn. */
export interface TurnKnowledge {
  /** Best first. Never fails: what went wrong gives fewer items. */
  retrieveKnowledge(request: KnowledgeRequest): Promise<RelevantKnowledge>;
  claimTitle(claim: { predicate: string; statement: string }): string;
  /** The generated pages of these ids, or those of entities, that are not out of date. */
  freshProjections(
    workspaceId: string,
    by: { ids: string[] } | { entityIds: string[] },
  ): KnowledgeProjection[];
}

export const turnKnowledge = service<TurnKnowledge>('the knowledge base');
