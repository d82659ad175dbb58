export type RoomToolPermission = 'off' | 'every_time' | 'always' | 'ask' | 'free';

/** `internal`: it changes something inside the application only. */
export type RoomToolEffect = 'reads' | 'internal' | 'changes' | 'sends' | 'deletes' | 'money' | 'unknown';

interface ToolUse {
  effect: RoomToolEffect;
  permission: RoomToolPermission;
  lastUsedAt: string | null;
}

export interface RoomAccountTool extends ToolUse {
  qualifiedName: string;
  name: string;
  description: string;
  /** Of the standing approval, when the permission is "always". */
  grantId: string | null;
}

/** What `programs.roomTools` answers. */
export interface RoomToolsView {
  accounts: {
    connectionId: string;
    app: string;
    account: string;
    status: string;
    tools: RoomAccountTool[];
  }[];
  builtin: (ToolUse & { label: string })[];
  /** Standing approvals that no listed tool shows. */
  otherGrants: { grantId: string; toolName: string; connectionKey: string }[];
}
