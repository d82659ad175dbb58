import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import { dispatchPlaybookRun } from '../triggers/hooks/dispatchPlaybookRun.ts';
import { prepareRun, readPlaybook } from './prepareRun.ts';
import { resolveReport } from './readiness/resolveReport.ts';
import { isRoomJob, type RunPreparationRequest } from './request.ts';
import { surveyTools } from './toolSurvey.ts';
import { validatePlaybook } from './validation/validatePlaybook.ts';

type OfPlaybook = Pick<RunPreparationRequest, 'playbookId' | 'workspaceId'>;

interface ManualStart
  extends
    OfPlaybook,
    Pick<RunPreparationRequest, 'agentId' | 'inputs' | 'ownInputs' | 'force' | 'stepMode' | 'model'> {
  mode?: RunPreparationRequest['runMode'];
  approvalPolicy?: ApprovalPolicy | undefined;
}

/** Queues a run that a person has asked for. The caller hands it to the engine. */
export async function startRun({ mode: runMode, ...start }: ManualStart): Promise<{ runId: string }> {
  const request = { ...start, runMode, mode: 'interactive', triggerKind: 'manual' } as const;
  const isJob = runMode !== 'rehearsal' && isRoomJob(readPlaybook(request));
  return isJob ? dispatchPlaybookRun(request.playbookId) : prepareRun(request);
}

/** What a start by hand would find missing or doubtful. Records nothing. */
export function preflightRun(ofPlaybook: OfPlaybook) {
  const request = { ...ofPlaybook, mode: 'interactive' } as const;
  const playbook = readPlaybook(request);
  const survey = surveyTools(request.workspaceId);
  const { errors, warnings } = validatePlaybook(ofPlaybook, playbook, survey);
  const { report } = resolveReport(request, playbook, survey);
  // A playbook without a compiled plan has an empty report, whatever keeps it from running.
  return { ...report, status: errors.length > 0 ? ('blocked' as const) : report.status, errors, warnings };
}
