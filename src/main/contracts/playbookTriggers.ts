import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { service } from './service.ts';

/** The hooks that start playbooks by the clock and by web calls. */
export interface PlaybookTriggers {
  /**
   * Brings the playbook's own hook in line with its trigger. Call it after every change of a stored playbook. Whose
   * plan the playbook follows is told of the change, unless it comes from that plan.
   */
  syncPlaybookTrigger(
    playbookId: string,
    playbookName: string,
    trigger: TriggerConfig | null,
    workspaceId: string,
    isFromPlan?: boolean,
  ): void;
}

export const playbookTriggers = service<PlaybookTriggers>('the triggers of playbooks');
