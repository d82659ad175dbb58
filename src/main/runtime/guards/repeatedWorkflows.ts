import { and, eq, inArray, notInArray } from 'drizzle-orm';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { EXECUTING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { ruleOnCall } from '../turn/tools/approveTool.ts';
import type { Turn, TurnToolCall } from '../turn/turn.ts';

/**
 * An agent that is sent back to its work, or started again, does not know what it has done. A workflow that an earlier
 * attempt has started would write to the same people once more, so only the owner starts it again.
 */
export const repeatedWorkflowGuard: TurnHooks = {
  name: 'workflows started before',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const isRehearsal = turn.task.runMode === 'rehearsal';
    if (call.name !== 'run_playbook' || isRehearsal || !wasStartedBefore(turn, call)) return undefined;
    const repeats = turn.task.runId
      ? 'This run has started this workflow before, with the same inputs.'
      : 'This chat has started this workflow already, with the same inputs, and it is still at work.';
    const reason = `${repeats} Approve only if it should do its work once more.`;
    const ruling = await ruleOnCall(turn, call, { asksEachTime: true }, { reason });
    if (ruling === 'approved') return { approved: true };
    const why =
      ruling === 'left_undone'
        ? 'It was not started again, since nobody is present to approve that. Say so in your answer.'
        : 'The owner did not want it started again.';
    return { refuse: `${repeats} ${why}`, outcome: 'rejected' };
  },
};

function wasStartedBefore({ task, trace }: Turn, { input }: TurnToolCall): boolean {
  const playbookId = textOf(input.playbookId) ?? '';
  const inputs = { ...ownInputs(playbookId), ...(isRecord(input.inputs) && input.inputs) };
  // This turn has seen what came of its own.
  const ofTurn = trace.flatMap((event) => (event.type === 'run_started' ? event.runId : []));
  // The owner may want it again in a chat, but hardly while it is still at work.
  const startedBy = task.runId
    ? eq(workflowRuns.parentRunId, task.runId)
    : and(
        eq(workflowRuns.parentChatSessionId, task.sessionId ?? ''),
        inArray(workflowRuns.status, ['queued', ...EXECUTING_RUN_STATUSES]),
      );
  return getDb()
    .select({ inputs: workflowRuns.inputs })
    .from(workflowRuns)
    .where(
      and(
        startedBy,
        eq(workflowRuns.playbookId, playbookId),
        notInArray(workflowRuns.status, ['failed', 'cancelled']),
        notInArray(workflowRuns.id, ofTurn),
      ),
    )
    .all()
    .some((earlier) =>
      Object.entries(inputs).every(([name, value]) => stableJson(earlier.inputs[name]) === stableJson(value)),
    );
}

/** What the workflow takes where it is given nothing. A date that is counted from today says nothing about the work. */
function ownInputs(playbookId: string): Record<string, unknown> {
  const { inputs } = playbooks;
  const params = getDb().select({ inputs }).from(playbooks).where(eq(playbooks.id, playbookId)).get()?.inputs;
  return Object.fromEntries(
    (params ?? []).flatMap(({ name, kind, value, defaultValue }) => {
      const own = kind === 'constant' ? (value ?? defaultValue) : defaultValue;
      return own === undefined || stableJson(own).includes('{{') ? [] : [[name, own]];
    }),
  );
}
