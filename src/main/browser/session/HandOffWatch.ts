import { createLogger } from '#main/log/index.ts';
import { hostOfUrl, type HostResult } from '#shared/browser/index.ts';

const log = createLogger('browser-session');

/** For redirects to end and the page to draw itself. */
export const HAND_OFF_CHECK_DELAY_MS = 800;

const SIGN_IN_PATH =
  /(^|[/_.-])(log[_-]?[io]n|sign[_-]?[io]n|o?auth\w*|sso|saml|mfa|2fa|otp|two[_-]?factor|verif\w+|challenge|captcha|password)([/_.-]|$)/i;

/** The same for all pages of one website, and another for each shop on a shared domain. */
async function siteOfUrl(url: string): Promise<string | undefined> {
  const host = hostOfUrl(url);
  if (!host) return undefined;
  const { getDomain } = await import('tldts');
  return getDomain(host, { allowPrivateDomains: true }) ?? host;
}

const pathOfUrl = (url: string): string | undefined => URL.parse(url)?.pathname;

/**
 * Notices that the person has got past a sign-in, a code or a human check, so that they need not press Continue.
 * In doubt it stays silent.
 */
export class HandOffWatch {
  private readonly readPage: () => Promise<HostResult<'handOffCheck'>>;
  private readonly onDone: () => void;
  private site: string | undefined;
  private startPath: string | undefined;
  private sawBlocker = false;
  private timer: NodeJS.Timeout | undefined;
  private isStopped = false;

  constructor(readPage: () => Promise<HostResult<'handOffCheck'>>, onDone: () => void) {
    this.readPage = readPage;
    this.onDone = onDone;
    void this.checkHandOff(true);
  }

  pageChanged(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.checkHandOff(false), HAND_OFF_CHECK_DELAY_MS).unref();
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private async checkHandOff(first: boolean): Promise<void> {
    try {
      const { url, blocker } = await this.readPage();
      const [site, path] = url ? [await siteOfUrl(url), pathOfUrl(url)] : [];
      if (this.isStopped) return;
      if (first || blocker) {
        this.sawBlocker ||= blocker;
        this.site ??= site;
        this.startPath ??= path;
        return;
      }
      const hasMovedOn = path !== undefined && path !== this.startPath && !SIGN_IN_PATH.test(path);
      if (!this.sawBlocker || !hasMovedOn || !site || site !== this.site) return;
      log.info('hand-off done by itself: the person finished on the page');
      this.onDone();
    } catch (err) {
      log.debug({ err }, 'hand-off page check failed');
      // The page may change no more, and would never be read again.
      if (!this.isStopped) this.pageChanged();
    }
  }
}
