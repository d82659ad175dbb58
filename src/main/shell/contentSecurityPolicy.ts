import { frameSources } from '#shared/frameUrls.ts';

const vendorSources = [
  'https://*.anthropic.com',
  'https://*.googleapis.com',
  'https://*.openai.com',
  'wss://api.openai.com',
];

export interface PolicyOptions {
  /** Set while the window is served by a development server. */
  devServerUrl?: string | undefined;
  /** Origin of the account service, unless it runs on this computer: the page never talks to that one. */
  accountServiceOrigin?: string | undefined;
}

/** What the window's page may load and connect to. */
export function contentSecurityPolicy({ devServerUrl, accountServiceOrigin }: PolicyOptions): string {
  const dev = devServerUrl ? new URL(devServerUrl) : null;
  const directives: Record<string, (string | undefined)[]> = {
    'default-src': ["'self'"],
    'script-src': ["'self'", ...(dev ? [dev.origin, "'unsafe-inline'", "'unsafe-hashes'"] : [])],
    'style-src': ["'self'", "'unsafe-inline'"],
    'connect-src': [
      "'self'",
      'tavrin-file:',
      ...frameSources,
      ...(dev ? [dev.origin, `ws://${dev.host}`] : []),
      accountServiceOrigin,
      ...vendorSources,
    ],
    'img-src': ["'self'", 'data:', 'tavrin-file:', 'tavrin-attachment:', 'tavrin-email-image:', 'https:'],
    'font-src': ["'self'", 'data:'],
    'frame-src': ["'self'", 'tavrin-file:', 'blob:', 'tavrin-preview:', ...frameSources],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
  };
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...sources.filter((source) => source !== undefined)].join(' '))
    .join('; ');
}
