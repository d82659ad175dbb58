import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

export interface EvidenceText {
  task: AgentTask;
  sourceTool: string;
  content: string;
  url?: string;
  title?: string;
  sourceDocId?: string;
  publishedAt?: string;
}

/**
 * The texts that the tools of a run or a chat have gathered. The scope is what `resolveScope()` of the tools
 * gives for a task.
 */
export interface RunWorkbench {
  /** The id of the evidence, also when the text was filed before. Null without a scope. */
  writeEvidence(evidence: EvidenceText): string | null;
  /** Normalised. */
  listEvidenceUrls(scopeId: string, incognito: boolean): string[];
  /** Newest first, 25 unless a limit is given. */
  listEvidenceContent(
    scopeId: string,
    incognito: boolean,
    limit?: number,
  ): { url: string | null; title: string | null; content: string }[];
}

export const runWorkbench = service<RunWorkbench>('the evidence of runs');

/** The records that a run prepares before anything is written from them. */
export interface RunStaging {
  /**
   * Writes the record under its key: the fields replace those that were there, unless `merge` lays them over.
   * Null without a scope. Joins the caller's transaction.
   */
  stageRecord(
    task: AgentTask,
    collection: string,
    key: string,
    fields: Record<string, unknown>,
    options?: { merge?: boolean },
  ): { id: string; isNew: boolean } | null;
  /** Of every collection for "*". */
  listFinalized(
    scopeId: string,
    collection?: string,
  ): { id: string; keyOriginal: string; fields: Record<string, unknown> }[];
}

export const runStaging = service<RunStaging>('the records of runs');

export interface WebPageContent {
  title: string;
  description: string;
  markdownRaw: string;
  markdownClean: string;
  wordCount: number;
  strategy: string;
  quality: 'good' | 'fair' | 'poor';
  qualityReasons: string[];
}

export interface WebPageReader {
  /** Fetches the page unless it is given. Fails when it can't be fetched. */
  extractWebContent(
    url: string,
    html?: string,
    options?: { allowPrivateNetwork?: boolean; allowRemoteFallback?: boolean },
  ): Promise<WebPageContent>;
}

export const webPageReader = service<WebPageReader>('the web page reader');
