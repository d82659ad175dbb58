import { chromium, type BrowserContext, type Download, type Frame, type Page } from 'playwright-core';
import playwright from 'playwright-core/lib/coreBundle';
import {
  loopbackSwitches,
  noCallsHomeSwitches,
  unwantedFeatures,
} from '#main/platform/window/browserSwitches.ts';
import {
  BROWSER_VIEWPORT,
  hostOfUrl,
  type BrowserHostInit,
  type ChannelMux,
  type OpenPages,
  type PagePoint,
  type ShownHost,
} from '#shared/browser/index.ts';
import { Cast } from './Cast.ts';
import { firstLine, log, within } from './helpers.ts';
import { trackPointer } from './pointer.ts';

const TITLE_TIMEOUT_MS = 2_000;
const FEATURES_SWITCH = '--disable-features=';

/** Of several such switches a browser heeds only the last, so ours repeats what the library leaves out. */
async function withoutFeaturesSwitch(): Promise<string> {
  const { chromium: launcher } = playwright.server.createPlaywright({ sdkLanguage: 'javascript' });
  const switches = await launcher.defaultArgs({}, 'persistent', '');
  const ofLibrary = switches.find((it) => it.startsWith(FEATURES_SWITCH))?.slice(FEATURES_SWITCH.length);
  return FEATURES_SWITCH + [ofLibrary, ...unwantedFeatures].join();
}

/** The browser with its tabs, started when it is first needed and again after it has closed. */
export class AgentBrowser {
  readonly cast: Cast;
  /** The one that is shown, and that the person's input goes to. */
  activePage: Page | undefined;
  lastPointer: PagePoint | undefined;
  private readonly init: BrowserHostInit;
  private readonly mux: ChannelMux;
  private readonly withDialog = new WeakSet<Page>();
  private readonly shown = new Map<string, ShownHost>();
  private readonly downloads = new Set<{ host: string; hasEnded: boolean }>();
  private context: BrowserContext | undefined;
  private launch: Promise<BrowserContext> | undefined;

  constructor(init: BrowserHostInit, mux: ChannelMux) {
    this.init = init;
    this.mux = mux;
    this.cast = new Cast((frame) => mux.send('frame', frame));
  }

  get isRunning(): boolean {
    return this.context !== undefined;
  }

  /** Callers that come together share one start. */
  getContext(): Promise<BrowserContext> {
    return (this.launch ??= this.launchContext().catch((error: unknown) => {
      this.launch = undefined;
      throw new Error(`The browser could not be started: ${firstLine(error)}`, { cause: error });
    }));
  }

  async close(): Promise<void> {
    const context = await this.launch?.catch(() => undefined);
    await context?.close();
  }

  pages(): Page[] {
    return this.context?.pages() ?? [];
  }

  openPages(): OpenPages {
    const pages = this.pages();
    return { urls: pages.map((page) => page.url()), active: pages.findIndex((p) => p === this.activePage) };
  }

  /** Also those that have gone again since the work began: a page can show a frame just while it is read. */
  shownHosts(): ShownHost[] {
    for (const frame of this.pages().flatMap((page) => page.frames())) this.noteShown(frame);
    for (const { host } of this.downloads) this.shown.set(host, { host, tabHost: undefined });
    return [...this.shown.values()];
  }

  /** What is open now counts only for work that reads it, so that a page can be left. */
  beginWork({ reads }: { reads: boolean }): void {
    this.shown.clear();
    if (reads) this.shownHosts();
    // A file is reported by the first call that answers after its end, which may be this one.
    for (const download of this.downloads) {
      this.shown.set(download.host, { host: download.host, tabHost: undefined });
      if (download.hasEnded) this.downloads.delete(download);
    }
  }

  private async noteDownload(download: Download): Promise<void> {
    const host = hostOfUrl(download.url());
    if (!host) return;
    const noted = { host, hasEnded: false };
    this.downloads.add(noted);
    await download.failure().catch(() => {});
    noted.hasEnded = true;
  }

  private noteShown(frame: Frame): void {
    const [host, tabHost] = [frame, frame.page()].map((it) => hostOfUrl(it.url().replace(/^blob:/, '')));
    if (host) this.shown.set(`${host} ${tabHost}`, { host, tabHost });
  }

  /**
   * The tab that the next tool call acts on. It is not always the one shown: the tools do not follow a pop-up. Each
   * tab counts its refs from e1, so describing a ref in another tab would show the policy the wrong element. The
   * library tells its choice only through the object that it hangs on each page.
   */
  toolPage(): Page | undefined {
    const isCurrent = (page: Page) => {
      const key = Object.getOwnPropertySymbols(page).find(({ description }) => description === 'tabSymbol');
      return key && (Reflect.get(page, key) as { isCurrentTab(): boolean }).isCurrentTab();
    };
    const pages = this.pages();
    return pages.find(isCurrent) ?? pages[0];
  }

  /** Until it is answered, nothing can be read of the page. */
  showsDialog(page: Page): boolean {
    return this.withDialog.has(page);
  }

  makeActive(page: Page | undefined): void {
    if (page === this.activePage) return;
    this.activePage = page;
    this.cast.follow(page);
    this.announce(page);
  }

  titleOf(page: Page): Promise<string> {
    return within(TITLE_TIMEOUT_MS, page.title(), '');
  }

  private async launchContext(): Promise<BrowserContext> {
    // Root may never use it.
    let sandboxed = process.getuid?.() !== 0;
    const context = await this.start(sandboxed).catch((error: unknown) => {
      // Linux often lacks the user namespaces that the sandbox needs.
      if (process.platform !== 'linux' || !sandboxed || !/sandbox/i.test(String(error))) throw error;
      log('the browser does not start in its sandbox here and runs without it');
      sandboxed = false;
      return this.start(false);
    });
    this.context = context;
    context.on('page', (page) => this.attachPage(page));
    context.on('close', () => {
      this.context = this.launch = this.lastPointer = undefined;
      this.makeActive(undefined);
      this.mux.send('evt', { type: 'context', state: 'closed' });
    });
    this.mux.send('evt', { type: 'context', state: 'open', sandboxed });
    for (const page of context.pages()) this.attachPage(page);
    return context;
  }

  private async start(chromiumSandbox: boolean): Promise<BrowserContext> {
    const { profileDir, browserPath, headless, loopbackOnly } = this.init;
    return chromium.launchPersistentContext(profileDir, {
      executablePath: browserPath,
      headless: headless !== false,
      viewport: BROWSER_VIEWPORT,
      acceptDownloads: true,
      chromiumSandbox,
      args: [
        ...noCallsHomeSwitches,
        await withoutFeaturesSwitch(),
        ...(loopbackOnly ? loopbackSwitches() : []),
      ],
      handleSIGINT: false,
      handleSIGTERM: false,
    });
  }

  private attachPage(page: Page): void {
    page.on('framenavigated', (frame) => {
      this.noteShown(frame);
      if (frame !== page.mainFrame()) return;
      if (page === this.activePage) this.announce(page);
      else this.makeActive(page);
    });
    page.on('download', (download) => void this.noteDownload(download));
    page.on('load', () => this.announce(page));
    page.on('close', () => {
      if (page === this.activePage) this.makeActive(this.pages().at(-1));
      else this.announce(undefined);
    });
    this.watch(page).catch((error: unknown) => page.isClosed() || log('pointer tracking failed', error));
    this.makeActive(page);
  }

  private async watch(page: Page): Promise<void> {
    const session = await page.context().newCDPSession(page);
    // Not the library's own event: whoever listens to that must answer the dialog.
    session.on('Page.javascriptDialogOpening', () => this.withDialog.add(page));
    session.on('Page.javascriptDialogClosed', () => this.withDialog.delete(page));
    await trackPointer(page, session, (report) => {
      this.makeActive(page);
      this.lastPointer = report;
      this.mux.send('evt', { type: 'pointer', ...report });
    });
  }

  private announce(page: Page | undefined): void {
    this.mux.send('evt', { type: 'pages', ...this.openPages() });
    if (page) void this.announceTitle(page);
  }

  private async announceTitle(page: Page): Promise<void> {
    const title = await this.titleOf(page);
    // A tab that loads in the background must not pass for the one shown.
    if (page === this.activePage) this.mux.send('evt', { type: 'page', url: page.url(), title });
  }
}
