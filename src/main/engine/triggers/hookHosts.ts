import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import type { PlaybookCopy } from '../preparation/request.ts';

/**
 * Whoever has standing work of its own: a room, a program, a test. The engine asks before a hook starts anything. A
 * host answers for its own playbooks and hooks, and leaves all others.
 */
export interface HookHost {
  /** Whether it decides itself when the playbook runs. */
  keepsTimeOf?(workspaceId: string, playbookId: string): boolean;
  /** Takes over the times that the playbook was given, where its own plan says when it runs. False when nothing changed. */
  followSchedule?(workspaceId: string, playbookId: string, trigger: TriggerConfig): boolean;
  /** Whether a scheduled run of the playbook would compete with its own work. */
  holdsBack?(workspaceId: string, playbookId: string): boolean;
  /** Does what the schedule stands for in place of the playbook's run; nothing when it has nothing of its own. */
  startInstead?(firing: ScheduleFiring): Promise<object | null | undefined> | null;
  /** Whether it works through the changed item itself. */
  handlesChangeOf?(workspaceId: string, programId: string, itemId: string): boolean;
  /** A run that stands for the firings after it, which would else all go on at once with the next month's budget. */
  waitingRunOf?(playbook: PlaybookCopy): string | undefined;
  /** Its standing jobs, each with a hidden playbook of its own. */
  jobs?: JobClaims;
}

export interface ScheduleFiring {
  workspaceId: string;
  hookId: string;
  cron: string;
  timezone: string | undefined;
  /** What the schedule would run. */
  playbook: { id: string; name: string } | undefined;
}

/** The claim of a firing: no other run is started for the same trigger key. */
export interface JobAdmission {
  runId: string;
  requestId: string;
  triggerKey: string;
  triggerKind: string;
  /** The key was claimed before: its run is the answer. */
  existingRun: boolean;
  /** Why the earlier claim of the key has failed. */
  failure?: string | null;
  responsibility: Record<string, unknown>;
}

export interface JobClaims {
  /** Fails with a message for the owner when the job is paused or no longer stands as it was accepted. */
  claim(firing: {
    workspaceId: string;
    playbookId: string;
    triggerKey: string;
    triggerKind: string;
  }): JobAdmission;
  /** Takes the prepared run on and queues it; false when it had been taken on. */
  accept(admission: JobAdmission): boolean;
  fail(admission: JobAdmission, error: unknown): void;
}

let hosts: readonly HookHost[] = [];

/** What it returns takes the host away again. */
export function registerHookHost(host: HookHost): () => void {
  hosts = [host, ...hosts.filter((other) => other !== host)];
  return () => void (hosts = hosts.filter((other) => other !== host));
}

/** It speaks for all hosts as one. */
export const hookHosts = {
  keepsTimeOf: (...playbook) => hosts.some((host) => host.keepsTimeOf?.(...playbook)),
  followSchedule: (...given) => hosts.some((host) => host.followSchedule?.(...given)),
  holdsBack: (...playbook) => hosts.some((host) => host.holdsBack?.(...playbook)),
  async startInstead(firing) {
    for (const host of hosts) {
      const started = await host.startInstead?.(firing);
      if (started) return started;
    }
    return null;
  },
  handlesChangeOf: (...item) => hosts.some((host) => host.handlesChangeOf?.(...item)),
  waitingRunOf(playbook) {
    for (const host of hosts) {
      const runId = host.waitingRunOf?.(playbook);
      if (runId) return runId;
    }
    return undefined;
  },
  get jobs(): JobClaims {
    const jobs = hosts.find((host) => host.jobs)?.jobs;
    if (jobs) return jobs;
    throw new Error('Standing jobs cannot run: the rooms have not started. Restart Tavrin and try again.');
  },
} satisfies Required<HookHost>;
