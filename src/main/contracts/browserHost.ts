import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { service } from './service.ts';

/** The browsers that agents drive, one for each browser connection. */
export interface BrowserHost {
  /** Starts the connection's host, ending an earlier one first. The transport leads to the browser's tools. */
  createBrowserHostTransport(connectionId: string): Promise<Transport>;
  /** Does nothing for a connection without one. */
  closeHost(connectionId: string): Promise<void>;
  /** When a turn ends: the browser goes to the next that waits for it. */
  releaseHolder(holderId: string): void;
  /** With every sign-in that it holds. */
  deleteProfile(connectionId: string): Promise<void>;
}

export const browserHost = service<BrowserHost>('the browser for agents');
