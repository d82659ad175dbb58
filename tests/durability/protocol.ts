/** What passes between the process that is killed again and again and the one that plays the owner. */

export interface AskedQuestion {
  kind: 'question';
  runId: string;
  inputId: string;
  panelType: string;
  props: Record<string, unknown>;
}

export type FromWorker =
  | { kind: 'ready' }
  | AskedQuestion
  | { kind: 'approval'; runId: string; stepId: string }
  /** What the command of this number asked for is stored. */
  | { kind: 'done'; command: number };

export type ToWorker = { command: number } & (
  | { kind: 'submit'; runId: string; approvalRequired: boolean }
  | { kind: 'answer'; runId: string; inputId: string; answer: string }
  | { kind: 'approve'; runId: string; stepId: string }
  /** The owner has looked at what was interrupted and lets it go on. */
  | { kind: 'resumeInterrupted' }
);
