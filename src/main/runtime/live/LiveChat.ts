import { inputGates } from '#main/contracts/inputGates.ts';
import type { AgentEvent, AgentEventOf, PlanItem } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamReplay } from '#shared/schemas/chatStream.ts';
import { foldEvent } from '../events/traceForSaving.ts';
import { MAX_CHAT_ACCUMULATED_TEXT, MAX_CHAT_TRACE_EVENTS } from '../limits.ts';

/** A chat's running turn: how to stop it, what was said to it meanwhile, what a window that comes back needs. */
export class LiveChat {
  readonly abort = new AbortController();
  /** Resolves once the turn has written what it must. */
  readonly ended = Promise.withResolvers<void>();
  readonly queue: { id: string | undefined; text: string }[] = [];

  private text = '';
  private readonly events: AgentEvent[] = [];
  private readonly panels = new Map<string, AgentEventOf<'ui_panel'>>();
  private plan: PlanItem[] | undefined;
  private sequence = 0;

  record(event: AgentEvent, sequence: number): void {
    this.sequence = sequence;
    switch (event.type) {
      case 'token':
        if (this.text.length < MAX_CHAT_ACCUMULATED_TEXT) this.text += event.content;
        return;
      case 'text_segment':
        // It repeats what was streamed.
        if (this.keep(event)) this.text = '';
        return;
      case 'superseded_text_segment':
        this.text = '';
        return;
      case 'ui_panel':
        if (event.blocking) this.panels.set(event.inputId, event);
        else this.keep(event);
        return;
      case 'ui_panel_resolved':
        this.closePanel(event.inputId);
        return;
      case 'plan':
        this.plan = event.items;
        break;
      default:
    }
    this.keep(event);
  }

  /** False when the panel belongs to another turn. */
  closePanel(inputId: string): boolean {
    return this.panels.delete(inputId);
  }

  /** The panel that waits for the owner now. */
  pendingPanel(): AgentEventOf<'ui_panel'> | null {
    return [...this.panels.values()].findLast(({ inputId }) => inputGates.hasPending(inputId)) ?? null;
  }

  replay(): ChatStreamReplay {
    return {
      sequence: this.sequence,
      accumulatedText: this.text,
      events: [...this.events],
      ...(this.plan && { plan: this.plan }),
      pendingPanel: this.pendingPanel(),
    };
  }

  /** False once there is no more room. */
  private keep(event: AgentEvent): boolean {
    if (foldEvent(this.events, event) !== -1) return true;
    if (this.events.length >= MAX_CHAT_TRACE_EVENTS) return false;
    this.events.push(event);
    return true;
  }
}
