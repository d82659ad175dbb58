import { executionEngine } from '#main/contracts/engine.ts';
import { refusal } from '#main/lib/index.ts';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import { takeOverSends } from '../outward/sendRecords.ts';
import { readRun } from '../runs.ts';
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

type Started = { runId: string; playbookId: string };

const startedAgain = new Map<string, Promise<Started>>();

/**
 * Does the work of a run that was set aside from its beginning, with what that one was given, and gives the old one up.
 * The new one knows what the old one had sent. Pressed twice, there is one.
 */
export function startAgain(setAsideId: string): Promise<Started> {
  const known = startedAgain.get(setAsideId);
  if (known) return known;
  const started = doAnew(setAsideId);
  startedAgain.set(setAsideId, started);
  started.catch(() => startedAgain.delete(setAsideId));
  return started;
}

async function doAnew(setAsideId: string): Promise<Started> {
  const old = readRun(setAsideId);
  if (!old?.playbookId || old.roomItemId || (old.status !== 'interrupted' && old.status !== 'paused')) {
    throw refusal('This run can no longer be started again from here. Open its workflow and run that.');
  }
  const { workspaceId, playbookId, model } = old;
  const given = Object.entries(old.inputs).filter(([name]) => !name.startsWith('_'));
  const { runId } = await startRun({
    workspaceId,
    playbookId,
    inputs: Object.fromEntries(given),
    ...(model && { model }),
  });
  takeOverSends(workspaceId, setAsideId, runId);
  executionEngine.cancelRun(setAsideId);
  return { runId, playbookId };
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
