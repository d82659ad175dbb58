import { gateAnswer, inputGates } from '#main/contracts/inputGates.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { Turn } from './turn.ts';

export interface OwnerPanel {
  panelType: string;
  /** Also stored until it is answered, so the turn's secrets are taken out of it. */
  props: Record<string, unknown>;
  /** A short label for the records of the run. */
  gateKind: string;
}

/** Asks the owner for an approval and waits for the answer; null when none comes. */
export async function askOwner(turn: Turn, panel: OwnerPanel): Promise<string | null> {
  const { panelType, gateKind } = panel;
  const { workspaceId, sessionId, runId } = turn.task;
  const props = turn.redact(panel.props);
  const inputId = generateId();
  // Stored first: a window that comes back, or the next start, must find what an answer belongs to.
  inputGates.openDurableChatGate({ sessionId, inputId, panelType, props });
  turn.report({ type: 'ui_panel', panelType, inputId, props, blocking: true });
  const outcome = await inputGates.resolveInputGate({
    workspaceId,
    runId,
    sessionId,
    gateKind,
    inputId,
    signal: turn.signal,
    emit: turn.emit,
  });
  const answer = gateAnswer(outcome) ?? null;
  if (answer !== null && !readApproval(answer).approved) turn.noteDeclined();
  return answer;
}

export interface Approval {
  approved: boolean;
  /** The call's arguments as the owner changed them before approving. */
  args?: Record<string, unknown>;
  /** The owner allows such calls for good. Counts only where the panel has offered it. */
  standing?: true;
}

/** Only a clear yes is one. */
export function readApproval(answer: string | null): Approval {
  try {
    const given: unknown = JSON.parse(answer ?? '');
    if (!isRecord(given) || given.action !== 'approve' || given._cancelled) return { approved: false };
    const { editedArgs, standing } = given;
    return {
      approved: true,
      ...(isRecord(editedArgs) && { args: editedArgs }),
      ...(standing === true && { standing }),
    };
  } catch {
    return { approved: false };
  }
}
