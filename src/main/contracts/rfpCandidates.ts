import type { RfpAssessmentPage } from '#shared/rfp/index.ts';
import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

type Fields = Record<string, unknown>;
type Run = Pick<AgentTask, 'workspaceId' | 'runId'>;

/** The staged collection whose records, in a run of a scan, are the scan's candidates. */
export const RFP_COLLECTION = 'opportunities';

export interface RfpRunContext {
  workspaceId: string;
  task: Pick<AgentTask, 'runId' | 'parentScopeId' | 'playbookId'>;
  signal?: AbortSignal | undefined;
}

/** What the record tools do in a run of a scan. In any other run the first three answer nothing. */
export interface RfpCandidates {
  /** The one candidate that the key and the fields name. Fails when they name none, or several. */
  resolve(run: Run, key: string, fields?: Fields): { key: string; fields: Fields } | undefined;
  /** What is staged in place of the offered fields. `isStale`: the stored record is of another version. */
  project(
    run: Run,
    key: string,
    patch: Fields,
    storedUnder: (key: string) => Fields | undefined,
  ): { key: string; fields: Fields; isStale: boolean } | undefined;
  /** Whether code, and not the agent, scores and verifies the run's candidates. */
  isAssessed(run: Run): boolean;
  assessPage(
    ctx: RfpRunContext,
    options: {
      after?: string | undefined;
      limit?: number | undefined;
      publicationOnly?: boolean | undefined;
    },
  ): Promise<RfpAssessmentPage>;
}

export const rfpCandidates = service<RfpCandidates>('the candidates of scans');
