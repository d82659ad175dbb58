import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { service } from './service.ts';

/** How a wait for the owner's answer ended. */
export type GateOutcome =
  | { resolved: true; answer: string }
  | { resolved: false; reason: 'timed_out' | 'aborted' };

export interface GateRequest {
  workspaceId: string;
  runId?: string | undefined;
  sessionId?: string | undefined;
  /** A short label for the records of the run. */
  gateKind: string;
  inputId: string;
  signal?: AbortSignal | undefined;
  emit?: ((event: AgentEvent) => void) | undefined;
}

export interface ChatGate {
  sessionId?: string | undefined;
  inputId: string;
  panelType: string;
  props: Record<string, unknown>;
}

/**
 * Where a turn or a run stops and waits for the owner. Whoever opens one writes the gate first, then
 * emits its `ui_panel` event, then waits.
 */
export interface InputGates {
  openDurableChatGate(gate: ChatGate): void;
  resolveInputGate(request: GateRequest): Promise<GateOutcome>;
  /** Stores the answer of a chat gate; false when no such gate is pending. */
  recordChatAnswer(inputId: string, answer: string): boolean;
  /** Wakes the waiter; false when nothing waits under the id. */
  provide(inputId: string, answer: string): boolean;
  hasPending(inputId: string): boolean;
}

export const inputGates = service<InputGates>('questions to the owner');

/** The answer of a resolved gate, else nothing. */
export const gateAnswer = (outcome: GateOutcome): string | undefined =>
  outcome.resolved ? outcome.answer : undefined;

/** What an agent is told that asks whether it may, where nobody can say so. The question waits on Home. */
export const LEFT_UNDONE = { note: 'Nobody is there. Leave it undone.', heldBack: true } as const;
