import type { playbooks, workflowRuns } from '#main/db/index.ts';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';

/** Whether somebody is there to answer while the run is prepared. A rehearsal only pretends to act. */
export type ExecutionMode = 'interactive' | 'unattended' | 'rehearsal';

export interface RunPreparationRequest {
  playbookId: string;
  workspaceId: string;
  /** Decides what keeps the run from starting. Who answers the run itself is the `approvalPolicy`. */
  mode: ExecutionMode;
  /** Left out: the playbook's own agent, or the first one that can work. */
  agentId?: string | undefined;
  /** From a form, a model or whoever has called a webhook: names that mean something to Tavrin itself are left out. */
  inputs?: Record<string, unknown> | undefined;
  /** What Tavrin itself tells the run. It wins over `inputs`. */
  ownInputs?: Record<string, unknown> | undefined;
  /** The owner has seen the warnings. */
  force?: boolean | undefined;
  approvalPolicy?: ApprovalPolicy | undefined;
  triggerKind?: RunTriggerKind | undefined;
  /** The hook that starts the run. */
  triggeredBy?: string | undefined;
  parentChatSessionId?: string | undefined;
  parentRunId?: string | undefined;
  runMode?: 'normal' | 'rehearsal' | undefined;
  stepMode?: boolean | undefined;
  model?: string | undefined;
  taskTitle?: string | undefined;
  /** An id that was set aside for this run. */
  runId?: string | undefined;
  /** The collector's task of a scan that the run carries out. */
  rfpScanTaskId?: string | undefined;
  /** The reduction of a scan that the run carries out. */
  rfpScanReductionId?: string | undefined;
  /** The run of a room's job: it is not queued before the room has admitted it. */
  heldForRoom?: boolean | undefined;
  runRowExtras?: Partial<Pick<typeof workflowRuns.$inferInsert, 'roomId' | 'roomItemId'>> | undefined;
}

/** A playbook in memory. The run keeps it as it stands then, whatever becomes of the stored one. */
export type PlaybookCopy = typeof playbooks.$inferSelect;

/** The hidden playbook of a room's standing job, every run of which the room claims first. */
export const isRoomJob = ({ taskConfig }: { taskConfig?: PlaybookCopy['taskConfig'] | undefined }): boolean =>
  Boolean(taskConfig?.inputs?.roomResponsibilityId);
