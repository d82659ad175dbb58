import { buildCodingAgentsSection } from './buildCodingAgentsSection.ts';
import { ownerPreview } from './ownerPreview.ts';
import { allowedRepositoryAgents } from './repositoryAgents.ts';
import { scanCodingLogs, type CodingLogPaths } from './scanCodingLogs.ts';

export interface CodingRequest {
  mode: 'preview' | 'report';
  paths: CodingLogPaths;
  /** In milliseconds since the epoch. */
  now: number;
  /** For a report: whose repositories count. */
  allowedOwners?: string[];
}

export type CodingAnswer = { ok: true; json: string } | { ok: false };

/** Reads what the coding agents on this computer used. The reasons of a failure stay in here: they name folders. */
export async function answerCodingRequest(request: CodingRequest): Promise<CodingAnswer> {
  const { mode, paths, now, allowedOwners = [] } = request;
  try {
    const scan = await scanCodingLogs({ ...paths, now });
    const answer =
      mode === 'preview'
        ? ownerPreview(scan)
        : buildCodingAgentsSection({
            scan,
            allowedOwners,
            agents: allowedRepositoryAgents(scan, allowedOwners),
          });
    return { ok: true, json: JSON.stringify(answer) };
  } catch {
    return { ok: false };
  }
}
