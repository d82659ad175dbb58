import { and, eq, inArray, isNull } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, getDb, todos } from '#main/db/index.ts';
import { holdOutsideText } from '#main/lib/index.ts';
import { textsIn } from '#shared/textsIn.ts';
import { getPlaybook } from '../library/playbooks/playbooks.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { ruleOnCall, whoIsThere } from '../turn/tools/approveTool.ts';
import type { Turn, TurnToolCall } from '../turn/turn.ts';
import { hasOutsideText } from './outsideText.ts';

const UPDATE_TODO = 'update_todo';

/**
 * What the owner has written himself, customers and he rely on: his bank details, his to-dos. A text that has misled an
 * agent must not change them unseen. What agents have made they may change, and what his workflow names.
 */
export const ownersThingsGuard: TurnHooks = {
  name: 'what the owner has written',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const { task } = turn;
    const { isOwnerHere } = whoIsThere(task);
    if (task.runMode === 'rehearsal' || (isOwnerHere && isSeen(task, call))) return undefined;
    const names = ownersThingsIn(turn, call);
    if (names.length === 0 || !hasOutsideText(turn)) return undefined;
    const things = `“${names.join('”, “')}”`;
    const facts = { isProposal: true, hasOutsideText: true };
    const ruling = isOwnerHere
      ? await ruleOnCall(turn, call, facts, { reason: `You wrote ${things} yourself. ${REASON}` })
      : 'left_undone';
    if (ruling === 'allowed') return undefined;
    if (ruling === 'approved') return { approved: true };
    if (ruling === 'declined')
      return { refuse: `The owner wants ${things} to stay as it is.`, outcome: 'rejected' };
    return {
      refuse: `${things} is the owner's own, and he is not present to see it changed. It stands as it was. Say in your answer what should change and why.`,
      outcome: 'rejected',
      heldBack: true,
    };
  },
};

const REASON = 'The agent that changes it has read texts that others may have written.';

/** In a chat a document's change is shown before it is made, and a to-do that is ticked off keeps its words. */
const isSeen = ({ runId }: AgentTask, { name, input }: TurnToolCall): boolean =>
  name === UPDATE_TODO
    ? input.title === undefined && input.description === undefined && input.status !== 'cancelled'
    : runId === undefined;

function ownersThingsIn({ task }: Turn, { name: tool, definition, input }: TurnToolCall): string[] {
  if (!definition.asProposal && tool !== UPDATE_TODO) return [];
  const ids = [...textsIn(input)].filter((text) => /^[\w:-]{1,80}$/.test(text));
  const own = (table: typeof artifacts | typeof todos) =>
    and(
      inArray(table.id, ids),
      eq(table.workspaceId, task.workspaceId),
      isNull(table.createdBySessionId),
      isNull(table.createdByRunId),
    );
  const { id, name } = artifacts;
  const { title } = todos;
  const things =
    tool === UPDATE_TODO
      ? getDb()
          .select({ id: todos.id, name: title })
          .from(todos)
          .where(and(own(todos), isNull(todos.assignedAgentId)))
          .all()
      : getDb().select({ id, name }).from(artifacts).where(own(artifacts)).all();
  if (things.length === 0) return [];
  const told = [...textsIn(ownWorkflow(task.playbookId)), ...(task.contextRefs ?? []).map((ref) => ref.id)];
  const isNamed = (what: string) => told.some((text) => text.includes(what));
  if (tool === UPDATE_TODO && isNamed(UPDATE_TODO)) return [];
  return things.filter((thing) => !isNamed(thing.id) && !isNamed(thing.name)).map((thing) => thing.name);
}

/** A workflow without a mark is in the owner's words, or he has approved them. */
const ownWorkflow = (id = ''): unknown => (id && !holdOutsideText([id]) ? getPlaybook(id) : undefined);
