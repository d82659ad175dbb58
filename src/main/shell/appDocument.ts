import { fileURLToPath } from 'node:url';

export const appIcon = (): string => fileURLToPath(new URL('../../../build/icon.png', import.meta.url));

/**
 * All that the window's browser can reach besides this computer: the pictures of accounts, and dictation. A host
 * that the page's policy allows has to stand here as well.
 */
export const pageHosts = [
  'lh*.googleusercontent.com',
  '*.ggpht.com',
  'avatars.githubusercontent.com',
  'api.openai.com',
];

/** Where the window's page comes from: the development server, or Tavrin itself. */
export interface AppDocument {
  devServerOrigin?: string | undefined;
  pageOrigin?: string | undefined;
}

/** Whether an address is the application's own page: every path of its origin shows the same document. */
export function isAppDocumentUrl(raw: string, app: AppDocument): boolean {
  if (!URL.canParse(raw)) return false;
  const { origin } = new URL(raw);
  if (origin === 'null') return false;
  return origin === app.devServerOrigin || origin === app.pageOrigin;
}
