import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

export interface SearchResult {
  output: unknown;
  /** Why the call failed or was refused. */
  error: string | undefined;
}

/** What a collector's model may still cost its scan. */
export interface ModelAllowance {
  leftUsd: number;
  charge(usd: number): void;
  /** The model would have gone on. */
  cutShort(): void;
}

/** What a run that collects opportunities for a scan does with what it finds. */
export interface RfpCollection {
  /**
   * Undefined unless the run collects for a scan and the tool is one of its sources. `record` takes the call's
   * result, whatever it is, and answers what the model is to read.
   */
  beginSearch(
    task: AgentTask,
    toolName: string,
    input: Record<string, unknown>,
  ):
    | { refuse: string }
    | { answer: unknown }
    | { record: (result: SearchResult) => Promise<unknown> }
    | undefined;
  /**
   * Saves the records of a source's answer in the collection "opportunities". Null unless the run collects for
   * a scan and the tool is one of its sources. Fails once the scan takes no more, and for incognito tasks.
   * `observed`: another run assesses them, and this one keeps nothing.
   */
  stageAnswer(
    task: AgentTask,
    toolName: string,
    result: unknown,
  ): { count: number; keyField: 'canonicalKey' | 'externalId' } | 'observed' | null;
  /** Whether a run that only collects has made enough searches. Nobody waits for its answer. */
  hasSearchedEnough(task: AgentTask): boolean;
  /** Undefined unless the run collects for a scan. */
  modelAllowance(task: AgentTask): ModelAllowance | undefined;
  /** How far the run has come, in words for a model; null for every other run. */
  milestones(task: AgentTask): { artifact: string; complete: boolean } | null;
}

export const rfpCollection = service<RfpCollection>('the collection of opportunities');
