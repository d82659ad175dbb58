import type { Connection } from '#shared/schemas/connection.ts';

type ApprovalMode = 'none' | 'all' | 'custom';

/** By name, so that the choices for tools that a server does not list just now outlast a save. */
export interface ToolChoices {
  mode: ApprovalMode;
  disabled: string[];
  /** Of no account while the mode is "all". */
  marked: string[];
}

type Stored = Pick<Connection, 'disabledTools' | 'autoApprovalTools'>;

const EVERY_TOOL = '*';

export function readChoices({ disabledTools, autoApprovalTools }: Stored): ToolChoices {
  const disabled = disabledTools ?? [];
  if (!autoApprovalTools) return { mode: 'none', disabled, marked: [] };
  if (autoApprovalTools.includes(EVERY_TOOL)) return { mode: 'all', disabled, marked: [] };
  return { mode: 'custom', disabled, marked: autoApprovalTools };
}

export function withMode(choices: ToolChoices, mode: ApprovalMode, toolNames: string[]): ToolChoices {
  if (mode === 'none') return { ...choices, mode, marked: [] };
  return { ...choices, mode, marked: choices.mode === 'all' ? toolNames : choices.marked };
}

export function toStored({ mode, disabled, marked }: ToolChoices) {
  // A server may call a tool "*", and approving that one must not approve the others.
  const approved = { none: null, all: [EVERY_TOOL], custom: marked.filter((name) => name !== EVERY_TOOL) };
  return { disabledTools: disabled, autoApprovalTools: approved[mode] };
}

export const withName = (names: string[], name: string, isIn: boolean): string[] => [
  ...names.filter((other) => other !== name),
  ...(isIn ? [name] : []),
];
