import type { CodingAgentsSection } from '#shared/schemas/codingAgentsSection.ts';
import type { OrgArmPayload } from '#shared/schemas/orgArmPayload.ts';
import type { SnapshotOptions, SnapshotRequest } from './snapshotJob.ts';

export interface OrgRequestOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  body?: unknown;
  signal?: AbortSignal;
  /** Fails when the work no longer belongs to whoever is signed in. */
  assertCurrent?: () => void;
}

/** What the reporter uses of the application. */
export interface ReportingDeps {
  databasePath: string;
  installationId(): string;
  /** Of the account that is signed in; null without one. */
  userId(): string | null;
  /** Another number means that the account changed. */
  sessionGeneration(): number;
  /** In milliseconds since the epoch. */
  now(): number;
  /** A request to the organization on the account service; null when signed out. */
  fetch(path: string, options?: OrgRequestOptions): Promise<Response | null>;
  buildSnapshot(
    request: SnapshotRequest,
    options: Omit<SnapshotOptions, 'workerPath' | 'timeoutMs'>,
  ): Promise<OrgArmPayload>;
  readCodingAgents?(owners: string[], options: { signal: AbortSignal }): Promise<CodingAgentsSection>;
  previewCodingAgents?(): Promise<CodingPreview>;
}

/** How many sessions of coding agents each repository owner accounts for. */
export interface CodingPreview {
  owners: { owner: string; sessions: number }[];
  noRemoteSessions: number;
  sessions: Record<string, number>;
}
