import type { AgentEvent, AgentEventOf, PlanItem } from './agentEvent.ts';

/** The word on its flag. */
export const WAIT_WORDS: Record<WaitKind, string> = { approval: 'Approval', question: 'Question' };

const APPROVAL_PANELS = new Set([
  'tool_approval',
  'credential_egress_approval',
  'confirmation',
  'preview_diff',
]);

/** What the subscription to a chat delivers. Later events have higher numbers; there may be gaps. */
export interface ChatStreamEvent {
  sequence: number;
  event: AgentEvent;
}

/**
 * The running turn for a window that comes back. Subscribe first and hold the live events back, then apply
 * this, then those live events whose number is higher than `sequence`: so nothing is lost or doubled.
 */
export interface ChatStreamReplay {
  sequence: number;
  /** Streamed since the last `text_segment`: what stands before it is in the events. */
  accumulatedText: string;
  /** Without tokens and panels, and with the pieces of a block of reasoning put together. */
  events: AgentEvent[];
  plan?: PlanItem[];
  /** The panel that waits for the owner now, if one does. */
  pendingPanel: AgentEventOf<'ui_panel'> | null;
}

/** What an agent has stopped for. */
export type WaitKind = 'approval' | 'question';

/** A chat whose turn cannot go on until the owner answers. */
export interface WaitingChat {
  sessionId: string;
  kind: WaitKind;
}

export const waitKindOf = (panelType: string): WaitKind =>
  APPROVAL_PANELS.has(panelType) ? 'approval' : 'question';
