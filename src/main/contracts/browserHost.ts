import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { service } from './service.ts';

export interface BrowserAgentDirs {
  root: string;
  profile: string;
  output: string;
  recipes: string;
}

export interface BrowserHostLaunch {
  hostEntryPath: string;
  mcpDir: string;
  profileDir: string;
  outputDir: string;
  env: Record<string, string>;
}

/** The browsers that agents drive, one for each browser connection. */
export interface BrowserHost {
  browserAgentDirs(): BrowserAgentDirs;
  /** The folder of the server with the browser's tools. */
  resolveMcpDir(): string;
  /** Where its browsers are installed; null for its own choice. */
  getBrowsersPath(): string | null;
  resolveHostEntry(): string;
  /** Installs the browser that the server expects, unless it is there. */
  ensureBrowserForMcp(folders: { mcpDir: string; browsersPath: string | null }): Promise<void>;
  /** Never fails. */
  pruneOldScreenshots(outputDir: string, maxAgeDays?: number): Promise<number>;
  /** Starts the connection's browser, closing an earlier one first. */
  launchHost(connectionId: string, launch: BrowserHostLaunch): Promise<Transport>;
  closeHost(connectionId: string): Promise<void>;

  /** The name without a connection's prefix; null when it names no browser tool. */
  bareBrowserToolName(name: string): string | null;
  browserToolSideEffect(name: string): SideEffectType | null;
  /** The further tool with which an agent hands the page to the owner. */
  readonly handOffTool: { name: string; description: string; inputSchema: Record<string, unknown> };
}

export const browserHost = service<BrowserHost>('the browser for agents');
