import { and, eq, sql } from 'drizzle-orm';
import { bareMcpToolName, mcpBridge, parseConnectionId } from '#main/connections/index.ts';
import { getDb, hooks, playbooks, rowCount, workflowRuns } from '#main/db/index.ts';
import type { AllowedMessages, TaskConfig } from '#shared/schemas/taskConfig.ts';
import { classifyMessage, recipientsIn } from './messageRecipients.ts';
import { demandsRecipient } from './whoGets.ts';

// What a scheduled workflow writes to the same people every month, the owner approves once. He allows the people by
// their addresses and not the tool, so whatever misleads the workflow later can't make it write to anybody else.

/** A message that a run wants to send. */
export interface RunMessage {
  runId?: string | undefined;
  /** With its connection. */
  toolName: string;
  args: Record<string, unknown>;
}

export interface AllowedMessageOffer {
  workflow: string;
  people: string[];
}

/** Those who get it, and nobody else. Undefined for a message that might also reach others. */
function exactlyThose({ toolName, args }: RunMessage): string[] | undefined {
  const connectionId = parseConnectionId(toolName);
  if (connectionId === undefined || mcpBridge.getMcpToolSideEffects(toolName) !== 'external_send')
    return undefined;
  const schema = mcpBridge.getMcpToolSchema(connectionId, bareMcpToolName(toolName, connectionId));
  if (!demandsRecipient(schema ?? undefined)) return undefined;
  const people = [...new Set(recipientsIn(args))].sort();
  return classifyMessage(args, people, true)?.class === 'self' ? people : undefined;
}

/**
 * The workflow of a run that its schedule or the owner has started. Whoever else starts one, such as an agent or a
 * webhook, may have chosen the words.
 */
function workflowOf(runId: string | undefined) {
  if (runId === undefined) return undefined;
  const { id, name, taskConfig } = playbooks;
  const { playbookVersion: version, triggerKind, parentRunId, roomId, mode, inputs } = workflowRuns;
  const run = getDb()
    .select({ id, name, taskConfig, version, triggerKind, parentRunId, roomId, mode, inputs })
    .from(workflowRuns)
    .innerJoin(playbooks, eq(playbooks.id, workflowRuns.playbookId))
    .where(eq(workflowRuns.id, runId))
    .get();
  if (!run || run.version === null || run.parentRunId || run.roomId || run.mode === 'rehearsal')
    return undefined;
  const isOwn = run.triggerKind === 'schedule' || run.triggerKind === 'manual';
  return isOwn && !run.inputs.replyContext ? { ...run, version: run.version } : undefined;
}

const isSame = (a: AllowedMessages, b: AllowedMessages): boolean =>
  a.tool === b.tool && a.people.join() === b.people.join();

export function isAllowedMessage(message: RunMessage): boolean {
  const workflow = workflowOf(message.runId);
  const allowed = workflow?.taskConfig?.allowedMessages?.filter(
    ({ version }) => version === workflow.version,
  );
  const people = allowed?.length ? exactlyThose(message) : undefined;
  return (
    people !== undefined &&
    allowed?.some((it) => isSame(it, { ...it, tool: message.toolName, people })) === true
  );
}

/** What the owner can allow when he is asked about the message; undefined for one that he will be asked about again. */
export function offerToAllow(message: RunMessage): AllowedMessageOffer | undefined {
  const workflow = workflowOf(message.runId);
  if (!workflow) return undefined;
  const isScheduled = and(
    eq(hooks.playbookId, workflow.id),
    eq(hooks.type, 'schedule'),
    eq(hooks.active, true),
  );
  const people = rowCount(hooks, isScheduled) > 0 ? exactlyThose(message) : undefined;
  return people && { workflow: workflow.name, people };
}

/** From now on the workflow sends such messages unasked. To be called with what the owner has approved. */
export function allowFromNowOn(message: RunMessage): void {
  const workflow = workflowOf(message.runId);
  const people = exactlyThose(message);
  if (!workflow || !people) return;
  const allowed = { tool: message.toolName, people, version: workflow.version };
  writeAllowed(workflow.id, (others) => [...others.filter((it) => !isSame(it, allowed)), allowed]);
}

function writeAllowed(playbookId: string, change: (allowed: AllowedMessages[]) => AllowedMessages[]): void {
  getDb().transaction((tx) => {
    const ofPlaybook = eq(playbooks.id, playbookId);
    const row = tx.select({ taskConfig: playbooks.taskConfig }).from(playbooks).where(ofPlaybook).get();
    const allowedMessages = change(row?.taskConfig?.allowedMessages ?? []);
    tx.update(playbooks)
      .set({ taskConfig: { ...row?.taskConfig, allowedMessages } })
      .where(ofPlaybook)
      .run();
  });
}

/** What the owner has allowed for a workflow stays when he changes it himself, or approves an agent's change. */
export const keptByOwner = (taskConfig: TaskConfig | null, before: number): TaskConfig | null =>
  taskConfig && {
    ...taskConfig,
    allowedMessages: taskConfig.allowedMessages?.flatMap((allowed) =>
      allowed.version === before ? { ...allowed, version: before + 1 } : [],
    ),
  };

/** Those to whom a workflow writes without asking. */
export function unaskedPeopleOf(playbookId: string): string[] {
  const { version, taskConfig } = playbooks;
  const row = getDb()
    .select({ version, taskConfig })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId))
    .get();
  const allowed = row?.taskConfig?.allowedMessages?.filter((it) => it.version === row.version) ?? [];
  return [...new Set(allowed.flatMap(({ people }) => people))].sort();
}

export interface ListedAllowedMessages extends AllowedMessages {
  playbookId: string;
  workflow: string;
}

/** What workflows may send through a connection without asking. */
export function listAllowedMessages(connectionId: string): ListedAllowedMessages[] {
  const { id: playbookId, name: workflow, version, taskConfig } = playbooks;
  return getDb()
    .select({ playbookId, workflow, version, taskConfig })
    .from(playbooks)
    .where(sql`instr(${taskConfig}, '"allowedMessages":[{')`)
    .orderBy(workflow)
    .all()
    .flatMap((row) =>
      (row.taskConfig?.allowedMessages ?? [])
        .filter((it) => it.version === row.version && parseConnectionId(it.tool) === connectionId)
        .map((it) => ({ ...it, playbookId: row.playbookId, workflow: row.workflow })),
    );
}

export const withdrawAllowedMessages = ({
  playbookId,
  ...withdrawn
}: AllowedMessages & { playbookId: string }) =>
  writeAllowed(playbookId, (allowed) => allowed.filter((it) => !isSame(it, withdrawn)));
