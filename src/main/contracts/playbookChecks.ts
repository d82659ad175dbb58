import type { Playbook } from '#shared/schemas/playbook.ts';

/** A stored playbook, or one that is not saved yet. */
export type CheckedPlaybook = { workspaceId: string } & ({ playbookId: string } | { draft: PlaybookDraft });

export type PlaybookDraft = Partial<
  Pick<
    Playbook,
    | 'name'
    | 'description'
    | 'instructions'
    | 'defaultAgentId'
    | 'steps'
    | 'requiredTools'
    | 'trigger'
    | 'inputs'
    | 'guardrails'
    | 'finalOutput'
    | 'sampleOutput'
  >
>;

export interface PlaybookIssue {
  /** In kebab-case, and the same in every version. */
  code: string;
  /** An error keeps the playbook from running; a warning only until the owner confirms it. */
  severity: 'error' | 'warning' | 'info';
  /** For the owner. */
  message: string;
  target?:
    | { type: 'agent' | 'connection'; id: string }
    | { type: 'tool'; name: string }
    | { type: 'input'; paramId: string }
    | { type: 'step'; stepId: string };
  /** Where the owner puts it right. */
  fix?: PlaybookIssueFix;
  secondaryFix?: PlaybookIssueFix;
}

export type PlaybookIssueFix =
  | { view: 'agents' | 'connections' | 'credentials' | 'editor'; focus?: string }
  | { action: 'remove-input' };

export interface PlaybookReport {
  /** There are no errors. */
  ok: boolean;
  errors: PlaybookIssue[];
  warnings: PlaybookIssue[];
  info: PlaybookIssue[];
  agent: { id: string; name: string } | null;
  toolAudit: {
    resolved: {
      name: string;
      via: 'builtin' | 'mcp' | 'unresolved';
      connectionId?: string;
      connectionStatus?: string;
    }[];
  };
  connectionHealth: { connections: { id: string; name: string; status: string }[] };
}

export interface PlaybookAgent {
  id: string;
  name: string;
  role: string;
  writingStyle: string;
  /** Null: all connections. */
  enabledSkills: string[] | null;
}

export type CritiquedPlaybook = Required<
  Pick<Playbook, 'name' | 'description' | 'instructions' | 'trigger' | 'guardrails'>
> & { steps: NonNullable<Playbook['steps']>; inputs: NonNullable<Playbook['inputs']> };
