import { bareToolName } from './toolNames.ts';

/** The integration under which agents drive a browser. */
export const BROWSER_INTEGRATION_ID = 'browser';

/** The browser's own name of a tool, with or without a connection's prefix; undefined for other tools. */
export function bareBrowserToolName(name: string): string | undefined {
  const bare = bareToolName(name);
  return /^browser_[a-z_]+$/.test(bare) ? bare : undefined;
}

export const isBrowserToolName = (name: string): boolean => bareBrowserToolName(name) !== undefined;

/** Whether a text that an agent types stands for a saved sign-in, so that it must not be shown as typed. */
export const isCredentialPlaceholder = (text: string): boolean =>
  /^\{\{credential:[^{}\s]+\}\}$/.test(text.trim());
