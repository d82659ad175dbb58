import { EventEmitter } from 'node:events';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  hostOfUrl,
  type BrowserFrame,
  type BrowserHandOff,
  type BrowserInputEvent,
  type BrowserLiveState,
  type BrowserPointer,
  type DescribeRequest,
  type ElementDescription,
  type HandOffOutcome,
  type RecipeLogEntry,
  type ReplayRequest,
  type ReplayResult,
} from '#shared/browser/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { BrowserHostClient, type BrowserHostLaunch } from '../host/BrowserHostClient.ts';
import { LEASE_WAIT_MS, type LeaseHolder } from './Lease.ts';
import { LiveBrowser, type SessionEvents } from './LiveBrowser.ts';

const log = createLogger('browser-session');

const LAST_STEP_SETTING = 'browser.lastStep';
/** More than the host's own limits for one step add up to. */
const REPLAY_STEP_MS = 45_000;

/** Everything that happens to the browsers of all connections. */
export class BrowserSession extends EventEmitter<SessionEvents> {
  private readonly startHost: (launch: BrowserHostLaunch) => BrowserHostClient;
  private readonly browsers = new Map<string, LiveBrowser>();
  /** By holder, the connections whose view has opened by itself. */
  private readonly autoOpened = new Map<string, Set<string>>();
  private readonly recipeLogs = new Map<string, RecipeLogEntry[]>();

  constructor(startHost = BrowserHostClient.launch) {
    super();
    // Each browser row of a chat follows the state.
    this.setMaxListeners(0);
    this.startHost = startHost;
  }

  /** Ends the connection's earlier host first. */
  async launchHost(connectionId: string, launch: BrowserHostLaunch): Promise<Transport> {
    const browser = this.conn(connectionId);
    while (browser.host) await browser.host.close();
    const host = this.startHost(launch);
    browser.attach(host);
    return host.transport;
  }

  async closeHost(connectionId: string): Promise<void> {
    await this.hostFor(connectionId)?.close();
  }

  hostFor(connectionId: string): BrowserHostClient | undefined {
    return this.browsers.get(connectionId)?.host;
  }

  runningConnectionIds(): string[] {
    return [...this.browsers.keys()].filter((id) => this.hostFor(id));
  }

  /** False when the wait ran out or was aborted. Asking again keeps a lease from going idle. */
  acquireLease(
    connectionId: string,
    holder: LeaseHolder,
    waitMs = LEASE_WAIT_MS,
    signal?: AbortSignal,
  ): Promise<boolean> {
    return this.conn(connectionId).lease.acquire(holder, waitMs, signal);
  }

  releaseLease(connectionId: string, holderId?: string): void {
    this.conn(connectionId).lease.release(holderId);
  }

  leaseHolder(connectionId: string): LeaseHolder | null {
    return this.conn(connectionId).lease.holder;
  }

  /** When a turn or a run ends. Its recipe log stays until it is taken. */
  releaseHolder(holderId: string): void {
    this.autoOpened.delete(holderId);
    for (const browser of this.browsers.values()) {
      browser.lease.settleWaiters(holderId, false);
      if (browser.lease.holder?.id !== holderId) continue;
      browser.finishHandOff('closed');
      browser.lease.release();
    }
  }

  getState(connectionId: string): BrowserLiveState {
    return { ...this.conn(connectionId).live };
  }

  /** The browser that the live view should show: one that needs the person comes first. */
  shownState(): BrowserLiveState | null {
    const states = [...this.browsers.keys()].map((id) => this.getState(id));
    return states.find(({ handOff }) => handOff) ?? states.find(({ open }) => open) ?? null;
  }

  patchState(connectionId: string, patch: Partial<BrowserLiveState>): void {
    this.conn(connectionId).patch(patch);
  }

  /** Closing hands the page back, and is ignored during a hand-off. */
  setLiveView(
    connectionId: string,
    view: { open: boolean; expanded?: boolean | undefined },
  ): BrowserLiveState {
    this.conn(connectionId).setLiveView(view);
    return this.getState(connectionId);
  }

  /** Once for each holder, so that a view which the person closed stays closed. */
  openLiveViewOnce(connectionId: string, holderId: string): void {
    const opened = this.autoOpened.get(holderId) ?? new Set();
    if (opened.has(connectionId) || !this.hostFor(connectionId)) return;
    this.autoOpened.set(holderId, opened.add(connectionId));
    this.setLiveView(connectionId, { open: true });
  }

  /** The host sends frames only while somebody is subscribed. */
  onFrame(connectionId: string, callback: (frame: BrowserFrame) => void): () => void {
    const browser = this.conn(connectionId);
    const listener = (id: string, frame: BrowserFrame) => {
      if (id === connectionId) callback(frame);
    };
    this.on('frame', listener);
    browser.countViewer(1);
    if (browser.lastFrame) callback(browser.lastFrame);
    return () => {
      if (!this.listeners('frame').includes(listener)) return;
      this.off('frame', listener);
      browser.countViewer(-1);
    };
  }

  onPointer(connectionId: string, callback: (pointer: BrowserPointer) => void): () => void {
    const listener = (id: string, pointer: BrowserPointer) => {
      if (id === connectionId) callback(pointer);
    };
    this.on('pointer', listener);
    const { pointer } = this.conn(connectionId);
    if (pointer) callback({ ...pointer, moveMs: 0, press: null });
    return () => void this.off('pointer', listener);
  }

  /** A replay under way stops before its next step. */
  takeControl(connectionId: string): void {
    this.conn(connectionId).takeControl();
  }

  /** During a hand-off this is Continue. */
  releaseControl(connectionId: string): void {
    this.conn(connectionId).releaseControl();
  }

  isUnderControl(connectionId: string): boolean {
    return this.conn(connectionId).live.control;
  }

  /**
   * True when the person had the page, which the agent must then read again. After an abort or `maxMs` they may
   * have it still.
   */
  waitForControlReleased(connectionId: string, signal?: AbortSignal, maxMs?: number): Promise<boolean> {
    return this.conn(connectionId).waitForControlReleased(signal, maxMs);
  }

  async sendInput(connectionId: string, event: BrowserInputEvent): Promise<void> {
    const host = this.conn(connectionId).requireHost();
    if (!this.isUnderControl(connectionId)) {
      throw new ServiceError('PRECONDITION_FAILED', 'Take control of the page first.');
    }
    await host.request('input', { event }).catch((cause: Error) => {
      throw new ServiceError('CONFLICT', cause.message, { cause });
    });
  }

  /** Opens the view large, under the person's control, and resolves when they are done. */
  beginHandOff(connectionId: string, info: BrowserHandOff): Promise<HandOffOutcome> {
    return this.conn(connectionId).beginHandOff(info);
  }

  finishHandOff(connectionId: string, outcome: HandOffOutcome): void {
    this.conn(connectionId).finishHandOff(outcome);
  }

  endHandOff(connectionId: string): void {
    this.finishHandOff(connectionId, 'closed');
  }

  /** So that the next decision sees the tabs as they are. */
  async refreshPages(connectionId: string): Promise<void> {
    try {
      const pages = await this.hostFor(connectionId)?.pages();
      if (pages) this.conn(connectionId).recordPages(pages);
    } catch (err) {
      log.debug({ err, connectionId }, 'page list failed');
    }
  }

  /** Grows whenever the open tabs or their addresses change. */
  pageVersion(connectionId: string): number {
    return this.conn(connectionId).pageVersion;
  }

  /** Of the open tabs, each once. A document that a page made counts as that page's. */
  pageHosts(connectionId: string): string[] {
    const { pageUrls } = this.conn(connectionId);
    return [...new Set(pageUrls.flatMap((url) => hostOfUrl(url.replace(/^blob:/, '')) ?? []))];
  }

  /**
   * Numbers a step, its event and its files. One stored counter serves all holders and connections: a chat
   * outlives the host and the application, and must never get a number twice.
   */
  nextSeq(): number {
    const seq = (Number(getSetting(DEFAULT_WORKSPACE_ID, LAST_STEP_SETTING)) || 0) + 1;
    upsertSetting(DEFAULT_WORKSPACE_ID, LAST_STEP_SETTING, String(seq));
    return seq;
  }

  lastTyped(connectionId: string): string | undefined {
    return this.conn(connectionId).lastTyped;
  }

  setLastTyped(connectionId: string, elementName: string | undefined): void {
    this.conn(connectionId).lastTyped = elementName;
  }

  /** In the tab that the tools act on; null when the host cannot say. */
  async describeElement(connectionId: string, request: DescribeRequest): Promise<ElementDescription | null> {
    const described = this.hostFor(connectionId)?.request('describe', request);
    return (await described?.catch(() => null)) ?? null;
  }

  /** Lets a watching person see the cursor travel to the element before the agent acts on it. Never fails. */
  async pointTo(connectionId: string, ref: string, pauseMs = 150): Promise<void> {
    const pointed = this.hostFor(connectionId)?.request('pointTo', { ref, pauseMs });
    await pointed?.catch((err: unknown) => log.debug({ err, connectionId }, 'pointing failed'));
  }

  /** The caller holds the lease. It stops with `took_over` when the person takes the page. */
  async replay(connectionId: string, request: ReplayRequest): Promise<ReplayResult> {
    const browser = this.conn(connectionId);
    const host = browser.requireHost();
    if (browser.live.control) {
      const finalUrl = browser.live.pageUrl;
      return { status: 'stopped', reason: 'took_over', step: 0, ran: 0, hashes: [], finalUrl };
    }
    browser.isReplaying = true;
    try {
      return await host.request('replay', request, (request.steps.length + 1) * REPLAY_STEP_MS);
    } finally {
      browser.isReplaying = false;
    }
  }

  recordRecipeEntry(holderId: string, entry: RecipeLogEntry): void {
    this.recipeLogs.set(holderId, [...(this.recipeLogs.get(holderId) ?? []), entry]);
  }

  takeRecipeLog(holderId: string): RecipeLogEntry[] {
    const entries = this.recipeLogs.get(holderId) ?? [];
    this.recipeLogs.delete(holderId);
    return entries;
  }

  private conn(connectionId: string): LiveBrowser {
    const browser = this.browsers.get(connectionId) ?? new LiveBrowser(connectionId, this);
    this.browsers.set(connectionId, browser);
    return browser;
  }
}

/** The one session of the application. Nothing starts before it is asked to. */
export const browserSession = new BrowserSession();
