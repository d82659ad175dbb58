/**
 * Whatever a stranger may have written can mislead the agent that reads it, and then speaks through all that the agent
 * writes. So the work is marked, a chat or a run with all its steps and helpers, and so is what it stores; whoever
 * reads that is marked in turn. What the owner writes and what Tavrin works out itself carries no mark.
 */
import { eq, inArray } from 'drizzle-orm';
import { getIntegrationId } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { connections, getDb, hooks } from '#main/db/index.ts';
import { holdOutsideText, markOutsideText, markWork } from '#main/lib/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { resolveScope, runWorkbench } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { AgentEvent, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { toolFacts } from '#shared/tools/index.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { approvesAllTools } from '../turn/tools/approveTool.ts';
import type { Turn, TurnToolCall } from '../turn/turn.ts';
import { isMarkedWork } from './markedWork.ts';

/** Longer messages are rarely the owner's own words alone. */
const MAX_OWN_WORDS_CHARS = 1000;
/** What starts a run or asks for a reply may quote whoever wrote to the owner. */
const QUOTING_INPUTS = ['webhookBody', 'triggerEvent', 'replyContext'];

/** How much of its trace a turn without a mark has been searched for one. */
const searched = new WeakMap<Turn, number>();

/** Whether a stranger may have written something of what the agent has before it, or of what its work has read. */
export function hasOutsideText(turn: Turn): boolean {
  const { task, trace } = turn;
  if (isMarkedWork(task)) return true;
  const from = searched.get(turn);
  const isFound = (from === undefined && beginsWithOutsideText(task)) || holdsOutsideText(trace.slice(from));
  if (isFound) noteOutsideText(task);
  // Without a place for the mark it is found again.
  else if (resolveScope(task)) searched.set(turn, trace.length);
  return isFound;
}

/**
 * Whether a stranger may have misled the agent, if only by what he says of his own tools. Servers of the catalog
 * describe theirs as Tavrin knows them. Such words are not passed on, so nothing is marked for them.
 */
export function mayBeMisled(turn: Turn): boolean {
  if (hasOutsideText(turn)) return true;
  const ids = new Set(turn.tools?.flatMap(({ name }) => connectionIdOfTool(name) ?? []));
  if (ids.size === 0) return false;
  const { id, config } = connections;
  const rows = getDb()
    .select({ config })
    .from(connections)
    .where(inArray(id, [...ids]))
    .all();
  return rows.some((row) => !getIntegrationId(row.config));
}

export function noteOutsideText(task: AgentTask): void {
  const work = resolveScope(task)?.scopeId;
  if (work) markWork(task.workspaceId, work, task);
}

function beginsWithOutsideText(task: AgentTask): boolean {
  const { type, userMessage = '', runInputs = {}, contextRefs = [], pageContext, playbookId = '' } = task;
  const history = (task.conversationHistory ?? []) as LlmMessage[];
  return (
    task.roomScope !== undefined ||
    (type === 'chat' && isQuoting(userMessage)) ||
    QUOTING_INPUTS.some((name) => name in runInputs) ||
    holdOutsideText([
      task.agentId,
      playbookId,
      pageContext?.entityId ?? '',
      ...contextRefs.map(({ id }) => id),
    ]) ||
    history.some(({ toolCalls = [], toolResults = [] }) =>
      holdsOutsideText([
        ...toolCalls.map(({ name: tool, input }) => ({ type: 'tool_call', tool, input }) as const),
        ...toolResults.map(
          ({ toolName: tool, result: output }) => ({ type: 'tool_result', tool, output }) as const,
        ),
      ]),
    ) ||
    runWorkbench.listEvidence(task).length > 0
  );
}

/** It is true when a text is longer than what an owner types himself. */
export const isQuoting = (words: string): boolean => words.length > MAX_OWN_WORDS_CHARS;

type Read =
  | { type: 'tool_call'; tool: string; input: unknown }
  | { type: 'tool_result'; tool: string; output: unknown; outcome?: ToolOutcome }
  | Exclude<AgentEvent, { type: 'tool_call' | 'tool_result' }>;

function holdsOutsideText(events: readonly Read[]): boolean {
  const named: string[] = [];
  for (const event of events) {
    if (event.type === 'user_steer_message' || event.type === 'steer_injected') {
      if (isQuoting(event.content)) return true;
    } else if (event.type === 'tool_call' || event.type === 'tool_result') {
      // Then the answer is Tavrin's.
      if ('outcome' in event && (event.outcome === 'denied' || event.outcome === 'rejected')) continue;
      const answer = answerOf(event.tool);
      if (answer === 'outside_text' && event.type === 'tool_result') return true;
      if (answer !== 'stored_texts') continue;
      const { entityIds, hasRecords } = namedIn('input' in event ? event.input : event.output);
      if (hasRecords) return true;
      named.push(...entityIds);
    }
  }
  return holdOutsideText(named);
}

/** A tool that nobody describes may answer with anything. */
function answerOf(tool: string) {
  const facts = toolFacts(tool);
  if (!facts) return 'outside_text';
  return facts.answerHolds ?? (facts.class === 'read' ? 'outside_text' : 'own_text');
}

/** Records are collected from outside, whoever has stored them. */
const RECORD = 'record';

/** Every short text without spaces may be an id: answers name things in many ways. */
function namedIn(value: unknown): { entityIds: string[]; hasRecords: boolean } {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
  const entityIds = Array.from(text.matchAll(/"([\w:.-]{1,80})"/g), ([, id = '']) => id);
  return { entityIds, hasRecords: text.includes(`"entityType":"${RECORD}"`) };
}

/** Calls of which the owner has seen all that they write. */
const approvedWhole = new WeakSet<TurnToolCall>();

export const noteApprovedWhole = (call: TurnToolCall): void => void approvedWhole.add(call);

/** A proposal is shown to the owner before it is made. */
export const isApprovedWhole = ({ task }: Turn, call: TurnToolCall): boolean =>
  approvedWhole.has(call) ||
  (call.definition.asProposal !== undefined &&
    task.runId === undefined &&
    !approvesAllTools(task) &&
    !task.autoApprovedToolNames?.includes(call.name));

export const outsideTextMarks: TurnHooks = {
  name: 'marks of outside text',
  afterTool(turn, call, { output, outcome }) {
    if (!hasOutsideText(turn) || isApprovedWhole(turn, call)) return;
    if (outcome !== 'ok' || toolFacts(call.name)?.class !== 'write' || !isRecord(output)) return;
    const { workspaceId } = turn.task;
    const type = textOf(output.entityType) ?? call.name;
    for (const id of [output.id, output.artifactId, output.datasetId]) {
      if (typeof id === 'string') markOutsideText(workspaceId, { type, id });
    }
    // What it starts says what is done then.
    if (type === 'hook') markWorkflowOf(workspaceId, String(output.id));
  },
};

function markWorkflowOf(workspaceId: string, hookId: string): void {
  const hook = getDb().select({ id: hooks.playbookId }).from(hooks).where(eq(hooks.id, hookId)).get();
  if (hook?.id) markOutsideText(workspaceId, { type: 'playbook', id: hook.id });
}
