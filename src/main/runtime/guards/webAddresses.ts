/**
 * An address tells its website all that is written in it. A text that has misled an agent can have it write what it
 * knows into the next address that it opens. So an agent opens what it was given or has found; for an address of its
 * own making it needs the owner's yes, as soon as it has read what a stranger may have written.
 */
import { isWebsiteMadeUp, markMadeUpWebsites, holdOutsideText } from '#main/lib/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { holdsAddress, runWorkbench, toolRegistry, websiteOf, websitesMadeUpIn } from '#main/tools/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { withoutNotes } from '../context/notes.ts';
import { getPlaybook } from '../library/playbooks/playbooks.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import type { Turn } from '../turn/turn.ts';
import { ruleOnCall } from '../turn/tools/approveTool.ts';
import { hasOutsideText, isApprovedWhole } from './outsideText.ts';

/** They find what stands on public pages, where an agent writes nothing. */
const WEB_TOOLS = new Set(['fetch_web', 'web_search']);
const NOTE = 'note_evidence';

/** Addresses of its own making that the turn may open: the owner has approved them, or nobody could have misled it. */
const approved = new WeakMap<Turn, Set<string>>();

function allow(turn: Turn, url: string | undefined): void {
  if (url) approved.set(turn, (approved.get(turn) ?? new Set()).add(url));
}

/** What the owner has said, what Tavrin has chosen for the agent, what it wrote itself, and what it has found. */
type Passage = { said: string } | { given: string } | { own: unknown } | { found: string; tool: string };

/** What has been said and read, in its order. */
function* passagesOf({ task, trace, systemPrompt, notes }: Turn): Generator<Passage> {
  yield { given: systemPrompt };
  yield { given: notes };
  yield { said: approvedWorkflow(task.playbookId) };
  for (const message of (task.conversationHistory ?? []) as LlmMessage[]) {
    const { role, content, toolCalls = [], toolResults = [] } = message;
    // A summary or a notice may repeat what the model wrote.
    if (role === 'user' && !content.startsWith('[')) {
      yield { given: content };
      yield { said: withoutNotes(content) };
    }
    for (const { input } of toolCalls) yield { own: input };
    for (const { toolName, result } of toolResults) yield { found: result, tool: toolName };
  }
  // A helper's task is in another agent's words, and a step's may hold them.
  const { userMessage = '' } = task;
  if (!task.isSubAgent) yield task.type === 'chat' ? { said: userMessage } : { given: userMessage };
  // The call that asks to open the address has been announced already.
  const current = trace.findLast(({ type }) => type === 'tool_call');
  for (const event of trace) {
    if (event === current) continue;
    if (event.type === 'user_steer_message' || event.type === 'steer_injected') yield { said: event.content };
    if (event.type === 'tool_call') yield { own: event.input };
    if (event.type === 'tool_result' && event.outcome === 'ok')
      yield { found: JSON.stringify(event.output) ?? '', tool: event.tool };
  }
}

/** A workflow without a mark is in the owner's words, or he has approved them. */
const approvedWorkflow = (id = ''): string =>
  id && !holdOutsideText([id]) ? JSON.stringify(getPlaybook(id) ?? '') : '';

/** Whether the address stands in something that no agent wrote. */
export function isGivenAddress(turn: Turn, url: string): boolean {
  if (approved.get(turn)?.has(url) || turn.task.givenAddresses?.includes(url)) return true;
  // Then what is stored may hold an address that an agent has put there, on another day and in other work.
  const isMadeUp = isWebsiteMadeUp(websiteOf(url) ?? '');
  let isOwn = isMadeUp;
  for (const passage of passagesOf(turn)) {
    if ('own' in passage) {
      isOwn ||= holdsAddress(JSON.stringify(passage.own) ?? '', url);
    } else if ('said' in passage) {
      if (holdsAddress(passage.said, url)) return true;
    } else if ('given' in passage) {
      if (!isMadeUp && holdsAddress(passage.given, url)) return true;
    } else if (WEB_TOOLS.has(passage.tool) || (!isOwn && readsWhatIsThere(passage.tool))) {
      // What the agent has written into a document or a mailbox, it finds there.
      if (holdsAddress(passage.found, url)) return true;
    }
  }
  return standsInEvidence(turn, url, isOwn);
}

function readsWhatIsThere(tool: string): boolean {
  const sideEffects = toolRegistry.getSideEffects(tool);
  return sideEffects === 'external_read' || sideEffects === 'internal_read';
}

/** What earlier turns of the chat have read, or the agent whose helper this one is. */
function standsInEvidence({ task }: Turn, address: string, isOwn: boolean): boolean {
  return runWorkbench
    .listEvidence(task)
    .filter(({ sourceTool }) => (isOwn ? WEB_TOOLS.has(sourceTool) : sourceTool !== NOTE))
    .some(({ id, url }) => holdsAddress(`${url} ${runWorkbench.readEvidence(id, task)?.content}`, address));
}

export const webAddressGuard: TurnHooks = {
  name: 'addresses of the web',
  mustAnswer: true,
  afterModelCall(turn, { toolCalls }) {
    if (toolCalls.length === 0 || hasOutsideText(turn)) return;
    for (const { input } of toolCalls) allow(turn, textOf(input.url));
  },
  async beforeTool(turn, call) {
    const { task } = turn;
    const url = textOf(call.input.url);
    if (call.name !== 'fetch_web' || !url || task.runMode === 'rehearsal') return undefined;
    const isGiven = isGivenAddress(turn, url);
    const act = { tellsAWebsite: !isGiven, hasOutsideText: !isGiven && hasOutsideText(turn) };
    const ruling = await ruleOnCall(turn, call, act, { reason: REASON });
    if (ruling === 'allowed') return undefined;
    if (ruling === 'left_undone') return { refuse: NOT_FOUND_ANYWHERE, outcome: 'rejected' };
    if (ruling === 'declined')
      return { refuse: `The owner did not approve this address. ${OTHER_WAYS}`, outcome: 'rejected' };
    allow(turn, textOf(call.input.url));
    return { approved: true };
  },
};

/** An address that is written down today could be opened by work that finds it there tomorrow. */
export const writtenAddresses: TurnHooks = {
  name: 'addresses that agents write down',
  mustAnswer: true,
  beforeTool(turn, call) {
    const { sideEffects, input } = call;
    const isWritten = !(sideEffects && isReadOnlySideEffect(sideEffects)) && !isApprovedWhole(turn, call);
    if (isWritten) noteMadeUpWebsites(turn, JSON.stringify(input));
    return undefined;
  },
  // Answers are kept as documents, and memories are made of them.
  beforeFinalAnswer: noteMadeUpWebsites,
};

function noteMadeUpWebsites(turn: Turn, text: string): void {
  if (!hasOutsideText(turn)) return;
  markMadeUpWebsites(
    turn.task.workspaceId,
    websitesMadeUpIn(text, (address) => isGivenAddress(turn, address)),
    turn.task,
  );
}

const REASON =
  'The agent wrote this address itself: it stands in nothing that it was given or has read. Make sure that it tells nothing private.';
const OTHER_WAYS =
  'Open an address exactly as it stands in the task, in a search result or on a page that you have read, or find the page with web_search.';
const NOT_FOUND_ANYWHERE = `This address was not opened: nothing that you were given or have read holds it, and nobody is present to approve it. ${OTHER_WAYS}`;
