/** What passes between the process that is killed again and again and the one that plays the owner. */

export const CONNECTION_ID = 'shop';
/** The owner has allowed these beforehand, so only a warning makes a run ask about them. */
export const APPROVED_TOOLS = ['create_invoice', 'send_receipt'];

export interface AskedQuestion {
  kind: 'question';
  runId: string;
  inputId: string;
  panelType: string;
  props: Record<string, unknown>;
}

export interface AskedApproval {
  kind: 'approval';
  runId: string;
  stepId: string;
  /** What the step has produced, when the owner is asked after its work. */
  result: string | undefined;
}

export type FromWorker =
  | { kind: 'ready' }
  | AskedQuestion
  | AskedApproval
  /** What the command of this number asked for is stored. */
  | { kind: 'done'; command: number }
  /** A chat has answered. `warnings`: of what its agent would have done, the owner has declined because of these. */
  | { kind: 'answered'; warnings: string[] };

/** What the owner writes in a chat. */
export interface SaidInChat {
  sessionId: string;
  content: string;
}

export type Command =
  | { kind: 'submit'; runId: string; approvalMode: 'auto' | 'before' | 'after' }
  | { kind: 'answer'; runId: string; inputId: string; answer: string }
  | { kind: 'approve'; runId: string; stepId: string }
  /** The owner lets everything go on that was interrupted. */
  | { kind: 'resumeInterrupted' };

export type ToWorker = Command & { command: number };

/** What the owner does in a room. */
export type RoomCommand = { programId: string } & (
  | { kind: 'ask'; clientRequestId: string; objective: string }
  | { kind: 'resumeInterrupted' }
);
