import type { GateOutcome } from '#main/contracts/inputGates.ts';
import { emitTraced, type ToolExecutionContext } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';

/** What a question needs of the turn that asks it. */
export type AskingContext = Pick<
  ToolExecutionContext,
  'workspaceId' | 'emit' | 'trace' | 'signal' | 'inputGate'
> & { task: { runId?: string; sessionId?: string } };

export interface PanelQuestion {
  panelType: string;
  /** Also stored until it is answered, so there must be no secret in it. */
  props: Record<string, unknown>;
  gateKind: string;
  /** The agent's own name for the question. */
  name?: string;
}

/** Shows the owner a panel in the turn's conversation and waits for the answer. */
export async function askWithPanel(
  context: AskingContext,
  { panelType, props, gateKind, name }: PanelQuestion,
): Promise<GateOutcome> {
  const { workspaceId, task, signal, emit, inputGate } = context;
  const { runId, sessionId } = task;
  // Models use one name again and again, also in different chats, and an answer must find its own question.
  const inputId = [name, generateId()].filter(Boolean).join('-');
  // Stored first, so that the question outlives a restart of the window.
  inputGate.openDurableChatGate({ sessionId, inputId, panelType, props });
  emitTraced(context, { type: 'ui_panel', panelType, inputId, props, blocking: true });
  return inputGate.resolveInputGate({ workspaceId, runId, sessionId, gateKind, inputId, signal, emit });
}
