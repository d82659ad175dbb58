interface DomainEventFields {
  'artifact.created': { artifactId: string; artifactType: string };
  'artifact.updated': { artifactId: string };
  'artifact.lifecycle_changed': { artifactId: string; lifecycle: string };
  'chat.session_deleted': { sessionId: string };
  'chat.turn_completed': { sessionId: string; messageId: string };
  'memory.saved': { sessionId: string };
  /** The owner has had something forgotten or put right. */
  'memory.forgotten': object;
  'connection.connected': { connectionId: string; toolCount: number };
  'context_file.created': { contextFileId: string };
  'hook.low_value': {
    hookId: string;
    runId: string;
    consecutiveNoChangeCount: number;
    threshold: number;
    timestamp: string;
  };
  'knowledge.extracted': {
    workspaceId: string;
    sourceKind: string;
    entityCount: number;
    claimCount: number;
  };
  'knowledge.vault_import_finished': {
    workspaceId: string;
    vaultId: string;
    folderName: string;
    outcome: 'done' | 'failed';
    imported: number;
    updated: number;
    skipped: number;
    connected: number;
    /** The first few; `errorCount` counts them all. */
    errors: string[];
    errorCount: number;
    /** Null when the import is done. */
    message: string | null;
  };
  'program.room.work_changed': {
    workspaceId: string;
    programId: string;
    itemId: string;
    /** The run or the room responsibility that caused the change, if one did. */
    sourceRunId?: string;
    sourceResponsibilityId?: string;
  };
  /** `playbookId` is empty for a run without a playbook. */
  'run.completed': { runId: string; playbookId: string; outputs: unknown[] };
  'run.failed': { runId: string; error: string };
  /** `isMadeUp`: for a time at which the work was held. `isAskedFor`: by the owner, who is there to answer. */
  'schedule.triggered': { hookId: string; isMadeUp?: boolean; isAskedFor?: boolean };
  'webhook.received': { hookId: string };
  /** What held it has gone. `since`: what was due after that was missed. */
  'work.released': { kind: string; workId: string; workspaceId: string; since: string };
  'todo.created': { todoId: string };
  /** `doneInChat`: by the agent that was asked to do it. */
  'todo.updated': { todoId: string; doneInChat?: boolean };
  'todo.awaiting_review': { todoId: string };
  'todo.completed': {
    todoId: string;
    title: string;
    assigneeType: string | null;
    assignedAgentId: string | null;
  };
}

export type DomainEventType = keyof DomainEventFields;

/** Something that happened in the main process, announced to whoever cares. */
export type DomainEvent<T extends DomainEventType = DomainEventType> = {
  [K in T]: { type: K } & DomainEventFields[K];
}[T];
