import { service } from './service.ts';

/** What pages have downloaded while an agent drove the browser. */
export interface BrowserDownloads {
  /** The folder with the downloads of one run or chat; null when it has none. */
  folderOf(holder: { runId?: string | undefined; sessionId?: string | undefined }): string | null;
}

export const browserDownloads = service<BrowserDownloads>('the downloads of the browser');
