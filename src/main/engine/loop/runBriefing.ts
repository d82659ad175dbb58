import { runBriefings } from '#main/contracts/engine.ts';
import { isProvided } from '#main/contracts/service.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { RunRow } from '../runs.ts';
import { buildQuickTaskBriefing } from './buildQuickTaskBriefing.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

/** What the run's agent is asked to do. */
export function runBriefing(run: RunRow, playbook: PreparedPlaybook, programId: string | undefined): string {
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
  if (isProvided(runBriefings)) {
    return runBriefings.renderRunBriefing({
      workspaceId: run.workspaceId,
      playbook: run.playbookSnapshot ?? {},
      inputs: run.inputs,
      programId: programId ?? playbook.programId ?? undefined,
    });
  }
  return plainBriefing(run, playbook);
}

/** The playbook in its owner's words, with what the run was given. */
function plainBriefing({ playbookName, inputs }: RunRow, playbook: PreparedPlaybook): string {
  const given = Object.entries(inputs)
    .filter(([name]) => !name.startsWith('_'))
    .map(([name, value]) => `- ${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`);
  return [
    `# ${playbook.name ?? playbookName}`,
    playbook.description,
    playbook.instructions,
    given.length > 0 && `## Run inputs\n${given.join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}
