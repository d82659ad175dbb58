/*
 * Folds browser events into runs of actions and downloads, and marks in the narration where each
 * run begins. An event first goes to the run that already holds an action with its key, then to
 * the run still open at the end of the narration, and otherwise starts a new run. State is never
 * mutated: an event without effect returns the same object, and a change copies only what it
 * touches.
 */
import { isBrowserToolName } from '#shared/browser/tools.ts';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { ActivityState, NarrationNode } from './activityState.ts';

export type BrowserEvent =
  | AgentEventOf<'browser_action'>
  | AgentEventOf<'browser_view'>
  | AgentEventOf<'browser_download'>;

export interface BrowserAction extends AgentEventOf<'browser_action'> {
  key: string;
  screenshot?: { path: string; pageUrl?: string; at: string };
}

export interface BrowserDownload extends AgentEventOf<'browser_download'> {
  key: string;
}

/** A stretch of browser work that nothing else interrupted. */
export interface BrowserRun {
  actions: BrowserAction[];
  downloads: BrowserDownload[];
}

/**
 * An action's start, its end and its view carry the same three values, which is how a later event
 * finds the action it belongs to.
 */
const browserActionKey = (step: Pick<BrowserEvent, 'connectionId' | 'holder' | 'seq'>): string =>
  `${step.connectionId}#${step.holder}#${step.seq}`;

/** The run that is still going on: nothing was told since but the browser's own calls, which are part of it. */
export function openBrowserRunIndex(narration: NarrationNode[]): number | undefined {
  // Calls of browser tools are skipped, so a browser node followed by its own click call is still
  // open. Prose, reasoning, a steer or another tool's call after it closes the run, and the next
  // new action opens another.
  const last = narration.findLast((node) => node.kind !== 'action' || !isBrowserToolName(node.tool));
  return last?.kind === 'browser' ? last.run : undefined;
}

function upsertBrowserAction(
  actions: BrowserAction[],
  event: AgentEventOf<'browser_action'>,
): BrowserAction[] {
  const key = browserActionKey(event);
  const index = actions.findLastIndex((action) => action.key === key);
  const existing = actions[index];
  if (!existing) return [...actions, { ...event, key }];
  // Events can overtake each other: a late start does not reopen a finished step.
  if (event.status === 'running' && existing.status !== 'running') return actions;
  // Merging over the existing entry keeps its key and a screenshot that was attached before the
  // action finished.
  return actions.with(index, { ...existing, ...event });
}

function attachBrowserView(actions: BrowserAction[], event: AgentEventOf<'browser_view'>): BrowserAction[] {
  const key = browserActionKey(event);
  const index = actions.findLastIndex((action) => action.key === key);
  const existing = actions[index];
  if (!existing) return actions;
  const { path, pageUrl, at } = event;
  return actions.with(index, { ...existing, screenshot: { path, pageUrl, at } });
}

/** The same file reported again is not another one. */
function addBrowserDownload(
  downloads: BrowserDownload[],
  event: AgentEventOf<'browser_download'>,
): BrowserDownload[] {
  const download = { ...event, key: browserActionKey(event) };
  // Matched by path, not by key; the newer report takes the old one's place in the list.
  const index = downloads.findIndex(({ path }) => path === event.path);
  return index === -1 ? [...downloads, download] : downloads.with(index, download);
}

function applyBrowserEventToRun(run: BrowserRun, event: BrowserEvent): BrowserRun {
  switch (event.type) {
    case 'browser_action':
      return { ...run, actions: upsertBrowserAction(run.actions, event) };
    case 'browser_view':
      return { ...run, actions: attachBrowserView(run.actions, event) };
    case 'browser_download':
      return { ...run, downloads: addBrowserDownload(run.downloads, event) };
  }
}

export function applyBrowserTrace(state: ActivityState, event: BrowserEvent): ActivityState {
  const { runs } = state.browser;
  const key = browserActionKey(event);
  const known = runs.findLastIndex(({ actions }) => actions.some((action) => action.key === key));
  // A view only decorates an action, so without one it must not open a run.
  if (known === -1 && event.type === 'browser_view') return state;

  // With no open run the index is runs.length, one past the end, so the lookup below finds nothing
  // and a run is created. With two runs that is index 2, the same number the new narration node
  // stores.
  const index = known === -1 ? (openBrowserRunIndex(state.narration) ?? runs.length) : known;
  const run = runs[index];
  if (!run) {
    const started = applyBrowserEventToRun({ actions: [], downloads: [] }, event);
    return {
      ...state,
      browser: { runs: [...runs, started] },
      narration: [...state.narration, { kind: 'browser', run: runs.length }],
    };
  }
  const changed = applyBrowserEventToRun(run, event);
  // The helpers hand back the same array when they change nothing, as for a late start, so
  // comparing references is enough here.
  if (changed.actions === run.actions && changed.downloads === run.downloads) return state;
  return { ...state, browser: { runs: runs.with(index, changed) } };
}
