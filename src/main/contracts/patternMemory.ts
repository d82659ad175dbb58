import { service } from './service.ts';

/** What agents learned from a connection's tools. */
export interface PatternMemory {
  /** Forgets it, once the connection is gone. */
  pruneStalePatterns(connectionId: string, workspaceId: string): Promise<void>;
}

export const patternMemory = service<PatternMemory>('the memory of learned patterns');
