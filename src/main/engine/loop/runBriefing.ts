import { isRecord, textOf } from '#shared/isRecord.ts';
import { playbookBriefing } from '../briefing/playbookBriefing.ts';
import type { RunRow } from '../runs.ts';
import { buildQuickTaskBriefing } from './buildQuickTaskBriefing.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

/** What the run's agent is asked to do. */
export function runBriefing(run: RunRow, playbook: PreparedPlaybook): string {
  const { taskConfig } = playbook;
  const prompt = textOf(run.inputs.quickTaskPrompt);
  if (prompt || taskConfig?.kind === 'quick') {
    const entity = playbook.requirementsSnapshotJson?.entity;
    const dedupStreamId = isRecord(entity) ? textOf(entity.dedupStream) : undefined;
    return buildQuickTaskBriefing({
      title: run.taskTitle || run.playbookName,
      prompt: prompt ?? playbook.instructions ?? '',
      successCriteria: taskConfig?.successCriteria,
      outputDestination: taskConfig?.outputDestination,
      silenceWhenUnchanged: taskConfig?.silenceWhenUnchanged,
      deduplicate: dedupStreamId !== undefined,
      dedupStreamId,
      triggeredBy: run.triggeredBy,
      triggeredAt: run.startTime,
    });
  }
  return playbookBriefing(run, playbook);
}
