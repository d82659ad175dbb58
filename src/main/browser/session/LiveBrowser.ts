/*
 * Tracks one connection's browser and hands the page back and forth between the agent and the
 * person. Host events enter through `hear` and viewer calls through the public methods; both
 * change `live` through `patch`, which tells listeners, while frames and pointer moves go out as
 * events of their own. Control ends in `giveBack`, which wakes waiting agents whether the person
 * let go, a hand-off finished, nobody was watching or the host stopped. The lease asks this class
 * whether its holder is still at work before it lets an idle one go.
 */
import type { EventEmitter } from 'node:events';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  blankState,
  browserCursorGlideMs,
  type BrowserFrame,
  type BrowserHandOff,
  type BrowserLiveState,
  type BrowserPointer,
  type HandOffOutcome,
  type HostEvent,
  type OpenPages,
  type PointerReport,
} from '#shared/browser/index.ts';
import type { BrowserHostClient } from '../host/BrowserHostClient.ts';
import { HandOffWatch } from './HandOffWatch.ts';
import { Lease } from './Lease.ts';

const log = createLogger('browser-session');

/** Covers the view moving between the dock and the large sheet. */
export const UNWATCHED_CONTROL_MS = 5_000;

/**
 * One emitter serves all connections, so an event names its connection: `state` inside the state
 * itself, the others as their first argument.
 */
export interface SessionEvents {
  state: [state: BrowserLiveState];
  frame: [connectionId: string, frame: BrowserFrame];
  pointer: [connectionId: string, pointer: BrowserPointer];
  viewers: [connectionId: string, count: number];
}

/**
 * `prior` is the view as it stood before the hand-off enlarged it; `watch` is null when the reason
 * is `other`, so such a hand-off does not end by itself.
 */
interface HandOff {
  resolve(outcome: HandOffOutcome): void;
  prior: Pick<BrowserLiveState, 'open' | 'expanded'>;
  watch: HandOffWatch | null;
}

/** One connection's browser: what the window shows of it, and whether the agent or the person has the page. */
export class LiveBrowser {
  readonly lease: Lease;
  live: BrowserLiveState;
  host: BrowserHostClient | undefined;
  pageUrls: string[] = [];
  pageVersion = 0;
  lastTyped: string | undefined;
  /** For a viewer who joins while the page stands still. */
  lastFrame: BrowserFrame | undefined;
  pointer: BrowserPointer | undefined;
  isReplaying = false;
  private readonly events: EventEmitter<SessionEvents>;
  private readonly controlWaiters = new Set<() => void>();
  private frameViewers = 0;
  private pointerSeq = 0;
  private handOff: HandOff | null = null;
  private unwatchedTimer: NodeJS.Timeout | undefined;

  constructor(connectionId: string, events: EventEmitter<SessionEvents>) {
    this.events = events;
    this.live = blankState(connectionId);
    // Read afresh whenever the idle time runs out, so a hand-off, a waiting agent or a replay
    // renews the lease until it is over.
    const isAtWork = () => this.handOff !== null || this.controlWaiters.size > 0 || this.isReplaying;
    this.lease = new Lease(connectionId, isAtWork);
  }

  patch(patch: Partial<BrowserLiveState>): void {
    this.live = { ...this.live, ...patch };
    this.events.emit('state', { ...this.live });
  }

  attach(host: BrowserHostClient): void {
    this.host = host;
    host.onEvent((event) => this.hear(event));
    host.onFrame((frame) => {
      if (this.frameViewers === 0) return;
      this.lastFrame = frame;
      this.events.emit('frame', this.live.connectionId, frame);
    });
    this.patch({ running: true });
    // Viewers may have subscribed before this host existed, when `switchViewer` had nobody to
    // tell.
    if (this.frameViewers > 0) this.switchViewer(true);
    host.onExit(() => {
      // A late exit of an earlier host must not wipe the state of the one that replaced it.
      if (this.host === host) this.stopped();
    });
  }

  requireHost(): BrowserHostClient {
    if (!this.host) throw new ServiceError('PRECONDITION_FAILED', 'The browser is not running');
    return this.host;
  }

  recordPages({ urls, active }: OpenPages): void {
    const activeUrl = urls[active];
    if (activeUrl !== undefined && activeUrl !== this.live.pageUrl) this.patch({ pageUrl: activeUrl });
    if (urls.length === 0 && this.live.pageUrl) this.patch({ pageUrl: null, pageTitle: null });
    // Order counts: going from [a, b] to [b, a] raises the version, while the same list again
    // changes nothing and keeps `lastTyped`.
    if (urls.length === this.pageUrls.length && urls.every((url, i) => url === this.pageUrls[i])) return;
    this.pageUrls = urls;
    this.pageVersion++;
    // The field is gone with its page, and must not vouch for an Enter on the next.
    this.lastTyped = undefined;
  }

  setLiveView({ open, expanded }: { open: boolean; expanded?: boolean | undefined }): void {
    this.requireHost();
    if (open) return this.patch({ open, expanded: expanded ?? this.live.expanded });
    if (this.handOff) return;
    this.patch({ open, expanded: false });
    this.releaseControl();
  }

  countViewer(change: 1 | -1): void {
    this.frameViewers += change;
    // Frames are dropped while nobody watches, so a kept one would show the next viewer an
    // outdated page.
    if (this.frameViewers === 0) this.lastFrame = undefined;
    this.switchViewer(this.frameViewers > 0);
    this.events.emit('viewers', this.live.connectionId, this.frameViewers);
    this.watchUnwatchedControl();
  }

  /**
   * `view` goes into the same patch as `control`, so listeners never see a hand-off without
   * control. A running replay is only asked to stop; `isReplaying` is cleared by the caller that
   * started it.
   */
  takeControl(view: Partial<BrowserLiveState> = {}): void {
    const host = this.requireHost();
    if (this.isReplaying) {
      host
        .request('stopReplay', null)
        .catch((err: unknown) => log.debug({ err }, 'stopping a replay failed'));
    }
    this.lastTyped = undefined;
    this.patch({ ...view, control: true });
    this.watchUnwatchedControl();
  }

  releaseControl(): void {
    if (this.handOff) return this.finishHandOff('continued');
    if (!this.live.control) return;
    log.info({ waiting: this.controlWaiters.size }, 'browser handed back to the agent');
    this.giveBack({});
  }

  /**
   * False means only that the person did not have the page at the time of the call. A wait that
   * ends by abort or after `maxMs` gives true as well, so check `live.control` to learn whether
   * the page is free.
   */
  async waitForControlReleased(signal?: AbortSignal, maxMs?: number): Promise<boolean> {
    if (!this.live.control) return false;
    this.releaseIfUnwatched();
    if (!this.live.control || signal?.aborted) return true;
    log.info('agent waiting for the person to hand the browser back');
    const { promise, resolve: wake } = Promise.withResolvers<void>();
    const end = () => wake();
    const timer = maxMs === undefined ? undefined : setTimeout(end, maxMs).unref();
    signal?.addEventListener('abort', end);
    this.controlWaiters.add(end);
    await promise;
    clearTimeout(timer);
    signal?.removeEventListener('abort', end);
    // An entry left behind would count as work and keep the lease from ever going idle.
    this.controlWaiters.delete(end);
    return true;
  }

  async beginHandOff(info: BrowserHandOff): Promise<HandOffOutcome> {
    const { host } = this;
    if (!host) return 'closed';
    // Ending the earlier hand-off first puts its view back, so `prior` below records the person's
    // own view and not the enlarged one.
    this.finishHandOff('closed');
    const { promise, resolve } = Promise.withResolvers<HandOffOutcome>();
    const readPage = () => host.handOffCheck();
    const watch =
      info.reason === 'other' ? null : new HandOffWatch(readPage, () => this.finishHandOff('continued'));
    this.handOff = { resolve, prior: { open: this.live.open, expanded: this.live.expanded }, watch };
    this.takeControl({ handOff: info, open: true, expanded: true });
    return promise;
  }

  finishHandOff(outcome: HandOffOutcome): void {
    const { handOff } = this;
    if (!handOff) return;
    // Cleared before anything is emitted, so a listener that calls back in finds no hand-off and
    // cannot finish it twice.
    this.handOff = null;
    handOff.watch?.stop();
    this.giveBack({ ...handOff.prior, handOff: null });
    handOff.resolve(outcome);
  }

  private giveBack(view: Partial<BrowserLiveState>): void {
    clearTimeout(this.unwatchedTimer);
    this.patch({ ...view, control: false });
    // Woken after the patch, so an agent that resumes finds `control` already false.
    for (const wake of this.controlWaiters) wake();
  }

  /** Without a view there is no button to hand back with, and the agent would wait for ever. */
  private watchUnwatchedControl(): void {
    clearTimeout(this.unwatchedTimer);
    this.unwatchedTimer = setTimeout(() => this.releaseIfUnwatched(), UNWATCHED_CONTROL_MS).unref();
  }

  private releaseIfUnwatched(): void {
    // A hand-off outlasts the absence of viewers; it needs an outcome to end.
    if (!this.live.control || this.handOff || this.frameViewers > 0) return;
    log.info('nobody is watching the browser: handing it back to the agent');
    this.releaseControl();
  }

  private switchViewer(open: boolean): void {
    this.host?.setViewer(open).catch((err: unknown) => log.debug({ err }, 'switching the viewer failed'));
  }

  private hear(event: HostEvent): void {
    switch (event.type) {
      case 'page':
        this.patch({ pageUrl: event.url || null, pageTitle: event.title || null });
        return this.handOff?.watch?.pageChanged();
      case 'pages':
        return this.recordPages(event);
      case 'pointer':
        return this.recordPointer(event);
      case 'context':
        return event.state === 'open' ? this.patch({ withoutSandbox: !event.sandboxed }) : this.forgetPages();
    }
  }

  private recordPointer({ x, y, kind }: PointerReport): void {
    const seq = ++this.pointerSeq;
    // A move keeps the last press with its own number: down as 4, then a move as 5, gives `seq` 5
    // and `press.seq` 4.
    const press = kind === 'down' ? { x, y, seq } : (this.pointer?.press ?? null);
    this.pointer = { x, y, seq, moveMs: browserCursorGlideMs(this.pointer, { x, y }), press };
    this.events.emit('pointer', this.live.connectionId, this.pointer);
  }

  private forgetPages(): void {
    this.pointer = undefined;
    this.lastFrame = undefined;
    // Index -1 finds no active address, so the empty list clears the page address and title.
    this.recordPages({ urls: [], active: -1 });
  }

  /**
   * The order matters. Without a host, new hand-offs close at once; the blank state comes after
   * `finishHandOff`, which would otherwise reopen the earlier view; the lease passes on last, when
   * the state is settled.
   */
  private stopped(): void {
    this.host = undefined;
    this.finishHandOff('closed');
    this.forgetPages();
    this.giveBack(blankState(this.live.connectionId));
    this.lease.release();
  }
}
