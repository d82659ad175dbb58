import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

/** What a run that collects opportunities for a scan does with what it finds. */
export interface RfpCollection {
  /**
   * Saves the records of a source's answer in the collection "opportunities". Null unless the run collects for
   * a scan and the tool is one of its sources. Fails once the scan takes no more, and for incognito tasks.
   */
  stageAnswer(
    task: AgentTask,
    toolName: string,
    result: unknown,
  ): { count: number; keyField: 'canonicalKey' | 'externalId' } | null;
  /** How far the run has come, in words for a model; null for every other run. */
  milestones(task: AgentTask): { artifact: string; complete: boolean } | null;
}

export const rfpCollection = service<RfpCollection>('the collection of opportunities');
