/** What the main process and a browser's host say to each other, beside the browser's tools. */
import type { BrowserFrame, BrowserInputEvent, PagePoint } from './liveView.ts';
import type { ElementDescription } from './policy.ts';
import type { RecipeCheckpoint, RecipeStep } from './recipeSteps.ts';

/** It travels as JSON in `TAVRIN_BROWSER_HOST_INIT`. */
export interface BrowserHostInit {
  browserPath: string;
  profileDir: string;
  outputDir: string;
  headless?: boolean;
  /** No name resolves but this computer's. */
  loopbackOnly?: boolean;
}

export const REPLAY_TEXT_CAP = 50_000;

export interface ReplayRequest {
  steps: RecipeStep[];
  checkpoints: { afterStep: number }[];
  allowed: string[];
  actOnAllowed: boolean;
  stepTimeoutMs?: number;
}

export type ReplayStopReason = 'policy' | 'failed' | 'sign_in' | 'took_over';

export interface ReplayResult {
  status: 'completed' | 'stopped';
  reason?: ReplayStopReason;
  /** Where it stopped. */
  step?: number;
  error?: string;
  /** How many steps count as done. */
  ran: number;
  hashes: (RecipeCheckpoint & { text: string })[];
  finalUrl: string | null;
}

export interface OpenPages {
  urls: string[];
  /** -1 without one. */
  active: number;
}

/** The website of a tab, of a frame in it, or of a download, which has no tab. */
export interface ShownHost {
  host: string;
  tabHost: string | undefined;
}

export type DescribeRequest = { focus: true } | { ref: string };

/** The requests of the channel "ctl", with their answers. */
export interface HostOperations {
  view(payload: { open: boolean }): null;
  input(payload: { event: BrowserInputEvent }): null;
  status(payload: null): { running: boolean; pageUrl: string | null; pageTitle: string | null };
  pageText(payload: null): { url: string; text: string };
  /** Writes a JPEG of the active page; the tools take no file name. */
  screenshot(payload: { path: string }): null;
  replay(payload: ReplayRequest): ReplayResult;
  /** A replay under way ends before its next step. */
  stopReplay(payload: null): null;
  pointTo(payload: { ref: string; pauseMs: number }): { moved: boolean };
  pages(payload: null): OpenPages;
  shownHosts(payload: null): ShownHost[];
  describe(payload: DescribeRequest): ElementDescription | null;
  handOffCheck(payload: null): { url: string | null; blocker: boolean };
  shutdown(payload: null): null;
}

export type HostOp = keyof HostOperations;
export type HostPayload<Op extends HostOp> = Parameters<HostOperations[Op]>[0];
export type HostResult<Op extends HostOp> = ReturnType<HostOperations[Op]>;

export interface ControlRequest {
  id: number;
  op: string;
  payload: unknown;
}

export type ControlReply = { id: number } & ({ ok: true; result: unknown } | { ok: false; error: string });

export type PointerReport = PagePoint & { kind: 'move' | 'down' | 'focus' };

export type HostEvent =
  | { type: 'context'; state: 'open'; sandboxed: boolean }
  | { type: 'context'; state: 'closed' }
  | { type: 'page'; url: string; title: string }
  | ({ type: 'pages' } & OpenPages)
  | ({ type: 'pointer' } & PointerReport);

/** The channel "mcp" carries the tools. */
export interface HostChannels {
  ctl: ControlRequest | ControlReply;
  frame: BrowserFrame;
  evt: HostEvent;
}
