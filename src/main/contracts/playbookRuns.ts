import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';
import { service } from './service.ts';

export interface PlaybookRunRequest {
  playbookId: string;
  workspaceId: string;
  mode: 'interactive' | 'unattended' | 'rehearsal';
  agentId: string;
  inputs: Record<string, unknown>;
  parentChatSessionId?: string | undefined;
  parentRunId?: string | undefined;
  triggerKind: RunTriggerKind;
}

export interface RunEvidenceSummary {
  totalToolCalls: number;
  structuralResults: number;
  rawResults: number;
  unknownResults: number;
  failedResults: number;
  deniedResults: number;
  /** The last ones, oldest first. */
  recentFailures: { tool: string; reason?: string }[];
}

/** What the tools of agents need of runs beside the engine that carries them. */
export interface PlaybookRuns {
  /** Checks what the run needs and queues it. Fails with a message for the owner. */
  prepareRun(request: PlaybookRunRequest): Promise<{ runId: string }>;
  /** Whether the text that a run ends with becomes a document of the workspace. */
  decideRunOutputDocument(run: {
    playbook?: { outputDestination?: OutputDestination | null } | undefined;
    runInputs?: Record<string, unknown>;
    roomScoped?: boolean;
  }): { save: boolean; reason: string };
  /** Counts a turn's tool results by how they ended. */
  summarizeRunEvidence(trace: readonly AgentEvent[]): RunEvidenceSummary;
}

export const playbookRuns = service<PlaybookRuns>('runs of playbooks');
