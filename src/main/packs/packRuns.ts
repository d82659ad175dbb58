import { storeWorkspaceSourceKeys } from '#main/connections/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { getDb } from '#main/db/index.ts';
import { startRun } from '#main/engine/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { waitForPackConnections } from './installPack.ts';
import { inOwnersMorning } from './ownersMorning.ts';
import { missingSourceOf, refuseWithoutKey } from './readiness.ts';
import { installedRecord, packPlaybooks, requirePack, writePlaybook } from './packs.ts';
import { answerOf, readPackSetupInputs, savePackSetupInput } from './setupInputs.ts';
import { tickersNamed } from './tickersNamed.ts';

const log = createLogger('solution-packs');

export interface PackSchedule {
  playbookId: string;
  name: string;
  enabled: boolean;
  /** A cron expression. */
  schedule: string | null;
  trigger: TriggerConfig;
}

const scheduledPlaybook = (workspaceId: string, packId: string) =>
  packPlaybooks(workspaceId, packId).find(({ trigger }) => trigger?.type === 'schedule');

export function findPackScheduledPlaybook(workspaceId: string, packId: string): PackSchedule | null {
  const playbook = scheduledPlaybook(workspaceId, packId);
  if (!playbook?.trigger) return null;
  const { id, name, trigger } = playbook;
  return {
    playbookId: id,
    name,
    enabled: trigger.enabled === true,
    schedule: trigger.schedule ?? null,
    trigger,
  };
}

/** The labels of the set-up answers without which the pack's schedule would run in vain. */
export function missingScheduleInputs(workspaceId: string, packId: string): string[] {
  const params = scheduledPlaybook(workspaceId, packId)?.inputs ?? [];
  return (getSolutionPack(packId)?.setupInputs ?? [])
    .filter(({ inputName }) => params.some((param) => param.name === inputName && answerOf(param) === null))
    .map(({ label }) => label);
}

/** Turns a pack's schedule on or off, and those of the packs that were installed with it. */
export function setPackSchedule(
  workspaceId: string,
  packId: string,
  enabled: boolean,
): { enabled: boolean; playbookId: string } {
  const scheduled = findPackScheduledPlaybook(workspaceId, packId);
  if (!scheduled) throw new ServiceError('NOT_FOUND', 'This pack has no scheduled workflow.');
  const lacking = (id: string) => (enabled ? missingScheduleInputs(workspaceId, id) : []);
  const missing = lacking(packId);
  if (missing.length > 0)
    throw new ServiceError('PRECONDITION_FAILED', `Add your ${missing.join(' and ')} first.`);
  const siblingIds = (getSolutionPack(packId)?.bundleWith ?? []).filter((id) => lacking(id).length === 0);
  for (const id of [packId, ...siblingIds]) setPackScheduleOnly(workspaceId, id, enabled);
  // A room that decides itself when the playbook runs keeps the trigger off.
  const isOn = findPackScheduledPlaybook(workspaceId, packId)?.enabled ?? false;
  return { enabled: isOn, playbookId: scheduled.playbookId };
}

export function setPackScheduleOnly(workspaceId: string, packId: string, enabled: boolean): void {
  const scheduled = findPackScheduledPlaybook(workspaceId, packId);
  if (!scheduled) return;
  const isShipped = getSolutionPack(packId)?.playbooks.some(
    ({ name, trigger }) => name === scheduled.name && trigger?.schedule === scheduled.schedule,
  );
  // An installation of an earlier release still has the pack's own hour.
  const trigger = {
    ...(enabled && isShipped ? inOwnersMorning(scheduled.trigger) : scheduled.trigger),
    enabled,
  };
  // Together: a playbook must not show a schedule that no hook keeps.
  getDb().transaction(() => {
    writePlaybook(scheduled.playbookId, { trigger });
    playbookTriggers.syncPlaybookTrigger(scheduled.playbookId, scheduled.name, trigger, workspaceId);
  });
}

/** Starts the playbook that a pack begins with. Answers the id of the run; null when there is no such playbook. */
export async function runPackLanding(workspaceId: string, packId: string): Promise<string | null> {
  const playbookId = installedRecord(workspaceId, packId)?.landingPlaybookId;
  if (!playbookId) return null;
  // Right after the installation, the run would find none of its tools.
  await waitForPackConnections(requirePack(packId), workspaceId);
  const answered = readPackSetupInputs(workspaceId, packId).filter(({ value }) => value !== null);
  const inputs = Object.fromEntries(answered.map(({ inputName, value }) => [inputName, value]));
  const { runId } = await startRun({ workspaceId, playbookId, inputs, force: true });
  executionEngine.startRun(runId);
  return runId;
}

/** Saves the key that the pack's first run has waited for, and starts it. The key stays when the run does not start. */
export async function savePackKey(
  workspaceId: string,
  packId: string,
  key: string,
): Promise<{ runId?: string; runError?: string }> {
  const source = missingSourceOf(packId, workspaceId);
  const field = source?.missingCredentialField;
  if (!field) throw new ServiceError('PRECONDITION_FAILED', 'This program needs no key any more.');
  const { mcpId, sourceTypeId } = source;
  await storeWorkspaceSourceKeys({ workspaceId, mcpId, sourceTypeId, credentials: { [field]: key.trim() } });
  return startFirstRun(workspaceId, packId);
}

async function startFirstRun(
  workspaceId: string,
  packId: string,
): Promise<{ runId?: string; runError?: string }> {
  try {
    refuseWithoutKey(packId, workspaceId);
    const runId = await runPackLanding(workspaceId, packId);
    return runId ? { runId } : {};
  } catch (err) {
    log.warn({ err, packId }, 'The first run of a pack did not start');
    return { runError: err instanceof Error ? err.message : String(err) };
  }
}

interface SetupAnswer {
  workspaceId: string;
  packId: string;
  inputName: string;
  value: string;
  runFirst?: boolean | undefined;
}

/** The answer stays saved when the first run does not start. */
export async function saveSetupInput(
  answer: SetupAnswer,
): Promise<{ value: string; runId?: string; runError?: string }> {
  const { workspaceId, packId } = answer;
  const input = getSolutionPack(packId)?.setupInputs?.find(({ inputName }) => inputName === answer.inputName);
  const given =
    input?.format === 'ticker_list' ? await tickersNamed(workspaceId, answer.value) : answer.value;
  const value = savePackSetupInput(workspaceId, packId, answer.inputName, given);
  return answer.runFirst ? { value, ...(await startFirstRun(workspaceId, packId)) } : { value };
}
