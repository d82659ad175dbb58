import { service } from './service.ts';

/** Reads what a mail links to, as the RFP program reads its sources. */
export interface LinkedDocuments {
  /** Fails when the address cannot be read; `complete` is false when a limit cut the reading short. */
  readPilotSourceDocument(
    url: string,
    limits: { maxBytes: number; timeoutMs: number },
  ): Promise<{ segments: { text: string }[]; complete: boolean }>;
}

export const linkedDocuments = service<LinkedDocuments>('the reader of linked documents');
