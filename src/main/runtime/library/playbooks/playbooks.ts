import { and, eq } from 'drizzle-orm';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { getDb, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { scheduleFault, ServiceError } from '#main/lib/index.ts';
import { redirectResult, resolveSelfAddresses } from '#main/plans/index.ts';
import type { PlaybookStep } from '#shared/schemas/playbookStep.ts';
import type { PlaybookUpdate } from '#shared/schemas/playbook.ts';
import { FINAL_DESTINATIONS } from '#shared/schemas/playbookOutput.ts';
import { keptByOwner } from '../../guards/dispatch/allowedMessages.ts';
import { keepWording } from './wordings.ts';
import { newestRuns } from '../newestRuns.ts';

export type PlaybookRow = typeof playbooks.$inferSelect;

export interface PlaybookLastRun {
  id: string;
  playbookId: string;
  status: (typeof workflowRuns.$inferSelect)['status'];
  startTime: string;
  endTime: string | null;
  cost: number;
  /** All is done but what waits for the owner's yes. */
  hasHeldBack: boolean;
}

/** The playbooks of the library, each with what came of it last. Plans and snapshots are too large for a list. */
export function listPlaybooks(workspaceId: string) {
  const rows = getDb()
    .select({
      id: playbooks.id,
      name: playbooks.name,
      description: playbooks.description,
      category: playbooks.category,
      status: playbooks.status,
      inputs: playbooks.inputs,
      defaultAgentId: playbooks.defaultAgentId,
      collaboratorAgentIds: playbooks.collaboratorAgentIds,
      trigger: playbooks.trigger,
      programId: playbooks.programId,
      recurrencePausedAt: playbooks.recurrencePausedAt,
      usageCount: playbooks.usageCount,
      lastModified: playbooks.lastModified,
    })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), eq(playbooks.listed, true)))
    .all();
  const lastRuns = new Map<string, PlaybookLastRun>();
  const ids = rows.map(({ id }) => id);
  for (const run of newestRuns(workspaceId, workflowRuns.playbookId, ids)) {
    const { agentId: _agent, playbookName: _name, ...lastRun } = run;
    if (!lastRuns.has(run.playbookId)) lastRuns.set(run.playbookId, lastRun);
  }
  return rows.map((playbook) => ({ ...playbook, lastRun: lastRuns.get(playbook.id) ?? null }));
}

/** Also of those that no list shows: the texts in which credentials are looked for. */
export const playbookTexts = (workspaceId: string) =>
  getDb()
    .select({
      id: playbooks.id,
      name: playbooks.name,
      instructions: playbooks.instructions,
      steps: playbooks.steps,
    })
    .from(playbooks)
    .where(eq(playbooks.workspaceId, workspaceId))
    .all();

export const getPlaybook = (id: string): PlaybookRow | null =>
  getDb().select().from(playbooks).where(eq(playbooks.id, id)).get() ?? null;

/** The agents that run some of the steps beside the playbook's own, each once. */
export const deriveCollaboratorAgentIds = (
  steps: readonly Pick<PlaybookStep, 'agentId'>[] | null | undefined,
  defaultAgentId: string,
): string[] => [
  ...new Set(
    (steps ?? []).flatMap(({ agentId }) => (agentId && agentId !== defaultAgentId ? [agentId] : [])),
  ),
];

export type PlaybookChanges = Omit<PlaybookUpdate, 'status'> & { status?: PlaybookRow['status'] | undefined };

/** Makes a new version of the playbook. Null when there is none with that id. */
export function updatePlaybook(
  { id, ...changes }: PlaybookChanges,
  { byOwner = false } = {},
): PlaybookRow | null {
  if (changes.defaultAgentId !== undefined && !changes.defaultAgentId) {
    throw new ServiceError('BAD_REQUEST', 'defaultAgentId is required — pick a role before saving.');
  }
  const fault = triggerFault(changes.trigger);
  if (fault) throw new ServiceError('BAD_REQUEST', fault);
  const before = getPlaybook(id);
  if (!before) return null;
  const defaultAgentId = changes.defaultAgentId ?? before.defaultAgentId;
  const steps = changes.steps === undefined ? before.steps : changes.steps;
  // Together: a playbook must not show a trigger that could not be set up.
  const written = { ...redirected(changes, before), ...withoutNulls(changes) };
  const { taskConfig = before.taskConfig } = written;
  return getDb().transaction((tx) => {
    const playbook = tx
      .update(playbooks)
      .set({
        ...written,
        ...(byOwner && { taskConfig: keptByOwner(taskConfig, before.version) }),
        ...(defaultAgentId && { collaboratorAgentIds: deriveCollaboratorAgentIds(steps, defaultAgentId) }),
        version: before.version + 1,
        lastModified: timestamp(),
      })
      .where(eq(playbooks.id, id))
      .returning()
      .get();
    if (playbook) keepWording(before, playbook, byOwner);
    // A schedule that was paused after failed runs stays so until its own switch is used: another name is no reason.
    if (playbook && (changes.trigger !== undefined || !before.recurrencePausedAt)) {
      playbookTriggers.syncPlaybookTrigger(id, playbook.name, playbook.trigger, playbook.workspaceId);
    }
    return playbook ?? null;
  });
}

/** A schedule that can't be read would stand there as active and never start anything. */
const triggerFault = (trigger: PlaybookChanges['trigger']): string | null =>
  trigger?.type === 'schedule' && trigger.enabled && trigger.schedule
    ? scheduleFault({ cron: trigger.schedule, timezone: trigger.timezone })
    : null;

/** What a run is told of another destination. A form that sends the same one again changes nothing. */
function redirected({ outputDestination: to }: Omit<PlaybookChanges, 'id'>, before: PlaybookRow) {
  const from = before.outputDestination ?? { kind: 'none' };
  if (!to) return {};
  const told = redirectResult(before, from, to, resolveSelfAddresses(before.workspaceId));
  if (!told) {
    throw new ServiceError(
      'BAD_REQUEST',
      "This workflow's steps say themselves whom they write to, and that can't be changed here. Choose Edit in its menu and tell the planner where the result should go.",
    );
  }
  if (to.kind === from.kind) return told;
  const finalOutput = told.finalOutput ?? before.finalOutput;
  return { ...told, finalOutput: { ...finalOutput, destination: FINAL_DESTINATIONS[to.kind] } };
}

/** Some columns are never empty: there, emptied means an empty text or list. */
function withoutNulls({
  description,
  category,
  requiredTools,
  outputs,
  consecutiveFailures,
  ...changes
}: Omit<PlaybookChanges, 'id'>) {
  return {
    ...changes,
    ...(description !== undefined && { description: description ?? '' }),
    category: category === null ? '' : category,
    requiredTools: requiredTools === null ? [] : requiredTools,
    outputs: outputs === null ? [] : outputs,
    consecutiveFailures: consecutiveFailures === null ? 0 : consecutiveFailures,
  };
}
