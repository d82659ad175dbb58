/** What an agent has stopped for. */
export type WaitKind = 'approval' | 'question';

/** A chat whose turn cannot go on until the owner answers. */
export interface WaitingChat {
  sessionId: string;
  kind: WaitKind;
}

/** The word on its flag. */
export const WAIT_WORDS: Record<WaitKind, string> = { approval: 'Approval', question: 'Question' };

const APPROVAL_PANELS = new Set([
  'tool_approval',
  'credential_egress_approval',
  'confirmation',
  'preview_diff',
]);

export const waitKindOf = (panelType: string): WaitKind =>
  APPROVAL_PANELS.has(panelType) ? 'approval' : 'question';
