import { and, eq, sql } from 'drizzle-orm';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { redirectResult, resolveSelfAddresses } from '#main/plans/index.ts';
import { RECIPIENT_FIELDS } from '#main/runtime/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
import { type OutputDestination, OutputDestinationSchema } from '#shared/schemas/sessionRequirements.ts';
import type { PlaybookCopy } from '../preparation/request.ts';
import { readRun, type RunRow, writeRun } from '../runs.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import type { ApprovalRequest } from './runApprovalGate.ts';
import { conversationOf, firstString, namesChannelById } from './sendIdentity.ts';

/** A run keeps its playbook as it was prepared. The recipient of its result is the owner's latest choice all the same. */

interface Change {
  from: OutputDestination;
  to: OutputDestination;
  inputs: Record<string, unknown>;
}

/** Undefined while the run's result goes where it was prepared for. */
function changeSince(runId: string): Change | undefined {
  const row = getDb()
    .select({
      from: sql<string | null>`${workflowRuns.playbookSnapshot} -> '$.outputDestination'`,
      to: playbooks.outputDestination,
      inputs: workflowRuns.inputs,
    })
    .from(workflowRuns)
    .innerJoin(playbooks, eq(playbooks.id, workflowRuns.playbookId))
    // A rehearsal tries a playbook that is not stored yet.
    .where(and(eq(workflowRuns.id, runId), sql`${workflowRuns.mode} IS NOT 'rehearsal'`))
    .get();
  const from = OutputDestinationSchema.safeParse(parseJson(row?.from ?? '')).data;
  if (!from?.target || (from.kind !== 'email_recipient' && from.kind !== 'slack_channel')) return undefined;
  const to = row?.to ?? { kind: 'none' };
  const inputs = row?.inputs ?? {};
  return from.kind === to.kind && from.target === to.target ? undefined : { from, to, inputs };
}

/** A plan may leave the recipient to an input, by its name or in braces. */
function withValue(destination: OutputDestination, inputs: Change['inputs']): OutputDestination {
  const { target = '' } = destination;
  const name = /^\{\{\s*inputs\.([^{}]+?)\s*\}\}$/.exec(target)?.[1] ?? target;
  return { ...destination, target: textOf(inputs[name]) ?? target };
}

/** Before the agent begins. Where the plan cannot simply be told of it, its messages are asked about. */
export function redirectRun(run: RunRow): RunRow {
  const change = changeSince(run.id);
  if (change?.from.kind !== change?.to.kind || !change) return run;
  const { from, to } = change;
  const playbook = run.playbookSnapshot as PlaybookCopy;
  const told = redirectResult(playbook, from, to, resolveSelfAddresses(run.workspaceId));
  if (!told) return run;
  // A reply of the owner may have joined them since the run was taken from the queue.
  const inputs = { ...readRun(run.id)?.inputs };
  for (const { name, value } of told.inputs ?? []) {
    const before = playbook.inputs?.find((param) => param.name === name)?.value;
    if (value === before) continue;
    // Whoever started the run has named somebody for it.
    if (inputs[name] !== before) return run;
    inputs[name] = value;
  }
  const redirected = { playbookSnapshot: { ...playbook, ...told, outputDestination: to }, inputs };
  writeRun(run.id, redirected);
  return { ...run, ...redirected };
}

const namesIn = (text = ''): string[] =>
  text
    .toLowerCase()
    .split(/[\s,;<>"]+/)
    .flatMap((name) => name.replace(/^#/, '') || []);

/** Whether a message goes where the result goes now. Undefined for one that has nothing to do with the result. */
function isRedirected(input: ToolArgs, from: OutputDestination, to: OutputDestination): boolean | undefined {
  const people = RECIPIENT_FIELDS.flatMap((key) => firstString(input, [key]) ?? []);
  const addressees = namesIn([...people, conversationOf(input)].join(','));
  const wanted = from.kind === to.kind ? namesIn(to.target) : [];
  const gone = namesIn(from.target).filter((name) => !wanted.includes(name));
  if (![...gone, ...wanted].some((name) => addressees.includes(name))) {
    return from.kind === 'slack_channel' && namesChannelById(input) ? false : undefined;
  }
  return wanted.every((name) => addressees.includes(name)) && !gone.some((name) => addressees.includes(name));
}

/** What the owner has allowed for messages to one recipient, he has not allowed for those to another. */
export function allowedForRecipient(
  { sideEffect, input }: ConnectionCall,
  options: DispatchOptions,
): Omit<ApprovalRequest, 'call'> {
  const change = options.runId !== undefined && sideEffect === 'external_send' && changeSince(options.runId);
  if (!change) return { options };
  const { to } = change;
  const from = withValue(change.from, change.inputs);
  const isRight = isRedirected(input, from, to);
  if (isRight === undefined) return { options };
  if (isRight) return { options: { ...options, autoApprovedToolNames: [] } };
  const reason = `Since this run was prepared, the recipient of its result was changed from ${from.target} to ${to.target ?? 'nobody'}. Approve only if this message should go out as it is.`;
  return { options, reason };
}
