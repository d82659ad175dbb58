import { service } from './service.ts';

/**
 * What Tavrin expects of a desktop shell. `src/main/platform/` implements it on the owner's own
 * browser and system; tests provide stand-ins.
 */

/**
 * One document shown by a window: the page itself or a frame inside it. The ids are the frame's and
 * stay when it loads another document, which is another object.
 */
export interface PageFrame {
  readonly routingId: number;
  readonly processId: number;
  readonly url: string;
}

export interface FrameNavigation {
  frame: PageFrame;
  isSameDocument: boolean;
}

/** The content of one window, to which messages are sent. */
export interface PageContents {
  readonly id: number;
  readonly mainFrame: PageFrame;
  isDestroyed(): boolean;
  /**
   * Sends one message to the page, never waiting for it. With a frame named it is for the document that
   * this frame showed: once that is gone, the message is dropped.
   *
   * Messages are JSON in both directions: fields that are undefined are left out, dates become text,
   * and bytes travel as text or, better, by an address of their own.
   */
  send(channel: string, payload: unknown, frame?: PageFrame): void;
  /** Called when a frame begins to load another document or moves inside the one it shows. */
  onNavigationStart(listener: (navigation: FrameNavigation) => void): () => void;
  onDestroyed(listener: () => void): () => void;
}

/** A message that a page sent through the bridge. */
export interface PageMessage {
  readonly sender: PageContents;
  /** Absent when the frame went away before the message was read. */
  readonly senderFrame: PageFrame | null;
  readonly payload: unknown;
}

export interface WindowOptions {
  /** Until its owner places it otherwise. */
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  title: string;
  /** Path of the window's icon; the system's own is used without one. */
  icon?: string;
  /** Leaves the browser its keys for inspecting and reloading the page. */
  developerTools?: boolean;
  /** The bridge script that runs before the page, with the values that it hands to the page. */
  bridge: { values: Record<string, string | boolean> };
  /** Decides about every navigation of the main frame away from the document shown. */
  allowNavigation: (url: string) => boolean;
  /** Asked for every address that the page wants to open elsewhere: a new window, a refused navigation. */
  openElsewhere: (url: string) => void;
}

export interface AppWindow {
  readonly contents: PageContents;
  /** Resolves when the page has loaded, or the window was closed meanwhile. */
  load(url: string): Promise<void>;
  show(): void;
  focus(): void;
  /** Ends the window without asking the page. */
  close(): Promise<void>;
  isDestroyed(): boolean;
  /** Whether it is gone because its browser died, and not because somebody closed it. */
  hasCrashed(): boolean;
  onReadyToShow(listener: () => void): () => void;
  /** Once the page has drawn anything, which a window that nobody sees may never do. */
  onDrawn(listener: () => void): () => void;
  /** Also tells who asks after the window was closed. */
  onClosed(listener: () => void): () => void;
  /** The colour of the area behind the window's own buttons. */
  setTitleBarOverlay(colours: { color: string; symbolColor: string }): void;
}

/** What a request of a window is answered with. Node's own `Response` takes long to load, and Home would wait. */
export interface WindowResponse {
  /** 200, unless another is named. */
  status?: number;
  headers?: Record<string, string>;
  body: Uint8Array | string;
}

export interface AppWindows {
  /** Fails while the window is open: there is one at a time. */
  create(options: WindowOptions): Promise<AppWindow>;
  all(): AppWindow[];
  /** Listens to one channel of the bridge, for all windows. */
  onMessage(channel: string, listener: (message: PageMessage) => void): () => void;
  /**
   * Answers every request of a window for a scheme of our own. "app" stands for the invented host that
   * the page comes from. Frames ask for other schemes under invented hosts too (`frameUrl()`); the
   * handler sees the address in the scheme all the same.
   */
  handleScheme(
    scheme: string,
    handler: (url: string) => Promise<WindowResponse> | WindowResponse,
  ): () => void;
  /** Names headers for every response that a window receives; they take the place of its own. */
  setResponseHeaders(headersFor: (url: string) => Record<string, string>): void;
}

/** Windows of the application, their messages and what answers their requests. */
export const appWindows = service<AppWindows>('the application window');

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: string[];
}

export interface Desktop {
  /** Opens a web address in the system's browser; fails when nothing can open it. */
  openExternal(url: string): Promise<void>;
  /** Opens a file with the program that the system keeps for it. */
  openPath(path: string): Promise<void>;
  showItemInFolder(path: string): Promise<void>;
  showNotification(notification: { title: string; body: string; onClick?: () => void }): void;
  /** A plain message that also works before any window stands; printed where there is no display. */
  showErrorBox(title: string, text: string): Promise<void>;
  /** The chosen paths; none when the owner cancelled. */
  pickFiles(options: { title: string; filters?: FileFilter[]; multiple?: boolean }): Promise<string[]>;
  pickFolder(options: { title: string }): Promise<string | null>;
  pickSavePath(options: {
    title: string;
    defaultName: string;
    filters?: FileFilter[];
  }): Promise<string | null>;
}

export const desktop = service<Desktop>('a desktop');

/** Encryption with a key that only the system's keychain holds. */
export interface Keychain {
  isEncryptionAvailable(): boolean;
  /** Fails with a plain sentence when no keychain answers. */
  encryptString(text: string): Buffer;
  /** Fails when the text was encrypted with another key or changed since. */
  decryptString(encrypted: Buffer): string;
}

export const keychain = service<Keychain>('the system keychain');

export interface PdfOptions {
  landscape?: boolean;
  /** By name, or in inches. */
  format?: 'A4' | 'Letter' | { width: number; height: number };
  /** In inches. */
  margin?: { top: number; right: number; bottom: number; left: number };
  headerHtml?: string;
  footerHtml?: string;
}

/** Hidden pages that become files. The page has no script and no network of its own. */
export interface PageRenderer {
  toPdf(html: string, options?: PdfOptions): Promise<Uint8Array>;
  toPng(html: string, options: { width: number; height: number; scale?: number }): Promise<Uint8Array>;
}

export const pageRenderer = service<PageRenderer>('the page renderer');
