import type { AgentEvent, AgentEventOf, PlanItem } from './agentEvent.ts';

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
