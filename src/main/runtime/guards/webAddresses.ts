/**
 * An address tells its website all that is written in it. A text that has misled an agent can have it write what it
 * knows into the next address that it opens. So an agent opens what it was given or has found; for an address of its
 * own making it needs the owner's yes, as soon as it has read what a stranger may have written.
 */
import type { LlmMessage } from '#main/models/index.ts';
import { holdsAddress, runWorkbench, toolRegistry } from '#main/tools/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { holdsMaterial } from '../context/notes.ts';
import { askAboutCall } from '../turn/askAboutCall.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import type { Turn } from '../turn/turn.ts';
import { approvesAllTools } from '../turn/tools/approveTool.ts';

/** Longer messages are rarely the owner's own words alone. */
const MAX_OWN_WORDS_CHARS = 1000;
/** What starts a run or asks for a reply may quote whoever wrote to the owner. */
const QUOTING_INPUTS = ['webhookBody', 'triggerEvent', 'replyContext'];
const DOCUMENTS = new Set(['artifact', 'context_file']);
/** They find what stands on public pages, where an agent writes nothing. */
const WEB_TOOLS = new Set(['fetch_web', 'web_search']);
const NOTE = 'note_evidence';

/** Addresses of its own making that the turn may open: the owner has approved them, or nobody could have misled it. */
const approved = new WeakMap<Turn, Set<string>>();

function allow(turn: Turn, url: string | undefined): void {
  if (url) approved.set(turn, (approved.get(turn) ?? new Set()).add(url));
}

type Passage = { given: string } | { own: unknown } | { found: string; tool: string };

/** What has been said and read, in its order. */
function* passagesOf({ task, trace, systemPrompt, notes }: Turn): Generator<Passage> {
  yield { given: systemPrompt };
  yield { given: notes };
  for (const message of (task.conversationHistory ?? []) as LlmMessage[]) {
    const { role, content, toolCalls = [], toolResults = [] } = message;
    // A summary or a notice may repeat what the model wrote.
    if (role === 'user' && !content.startsWith('[')) yield { given: content };
    for (const { input } of toolCalls) yield { own: input };
    for (const { toolName, result } of toolResults) yield { found: result, tool: toolName };
  }
  // A helper's task is in another agent's words.
  if (!task.isSubAgent) yield { given: task.userMessage ?? '' };
  // The call that asks to open the address has been announced already.
  const current = trace.findLast(({ type }) => type === 'tool_call');
  for (const event of trace) {
    if (event === current) continue;
    if (event.type === 'user_steer_message' || event.type === 'steer_injected')
      yield { given: event.content };
    if (event.type === 'tool_call') yield { own: event.input };
    if (event.type === 'tool_result' && event.outcome === 'ok')
      yield { found: JSON.stringify(event.output) ?? '', tool: event.tool };
  }
}

/** Whether the address stands in something that the agent did not write itself. */
export function isGivenAddress(turn: Turn, url: string): boolean {
  if (approved.get(turn)?.has(url) || turn.task.givenAddresses?.includes(url)) return true;
  let isOwn = false;
  for (const passage of passagesOf(turn)) {
    if ('own' in passage) {
      isOwn ||= holdsAddress(JSON.stringify(passage.own) ?? '', url);
    } else if ('given' in passage) {
      if (holdsAddress(passage.given, url)) return true;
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

/** Whether a stranger may have written something of what the agent has before it. */
export function hasReadOthers({ task, trace, notes }: Turn, isReading = readsWhatIsThere): boolean {
  const { type, userMessage = '', runInputs = {}, conversationHistory = [] } = task;
  // The notes of a message hold what an agent would otherwise open with this tool.
  const holdsPapers = (text: string) => isReading('get_entity') && holdsMaterial(text);
  return (
    task.isSubAgent === true ||
    task.roomScope !== undefined ||
    (type === 'chat' && userMessage.length > MAX_OWN_WORDS_CHARS) ||
    QUOTING_INPUTS.some((name) => name in runInputs) ||
    task.contextRefs?.some(({ type }) => DOCUMENTS.has(type)) === true ||
    DOCUMENTS.has(task.pageContext?.entityType ?? '') ||
    holdsPapers(notes) ||
    (conversationHistory as LlmMessage[]).some(
      ({ role, content, toolResults }) =>
        (role === 'user' && holdsPapers(content)) || toolResults?.some(({ toolName }) => isReading(toolName)),
    ) ||
    trace.some(
      (event) =>
        (event.type === 'tool_result' && isReading(event.tool)) ||
        // A plugin may have brought the run's instructions: they must not tell what the owner's documents say.
        (type !== 'chat' &&
          event.type === 'context_loaded' &&
          event.items.some(({ kind }) => DOCUMENTS.has(kind))),
    ) ||
    runWorkbench.listEvidence(task).length > 0
  );
}

export const webAddressGuard: TurnHooks = {
  name: 'addresses of the web',
  mustAnswer: true,
  afterModelCall(turn, { toolCalls }) {
    if (toolCalls.length === 0 || hasReadOthers(turn)) return;
    for (const { input } of toolCalls) allow(turn, textOf(input.url));
  },
  async beforeTool(turn, call) {
    const { task } = turn;
    const url = textOf(call.input.url);
    if (call.name !== 'fetch_web' || !url || task.runMode === 'rehearsal') return undefined;
    if (isGivenAddress(turn, url)) return undefined;
    // In rooms only the owner's decisions about the room count.
    const isAllowed = task.autoApprovedToolNames?.includes(call.name) || approvesAllTools(task);
    if (isAllowed && !task.roomScope) return undefined;
    if (task.unattended || task.isSubAgent) return { refuse: NOT_FOUND_ANYWHERE, outcome: 'rejected' };
    if (!(await askAboutCall(turn, call, { reason: REASON })))
      return { refuse: `The owner did not approve this address. ${OTHER_WAYS}`, outcome: 'rejected' };
    allow(turn, textOf(call.input.url));
    return { approved: true };
  },
};

const REASON =
  'The agent wrote this address itself: it stands in nothing that it was given or has read. Make sure that it tells nothing private.';
const OTHER_WAYS =
  'Open an address exactly as it stands in the task, in a search result or on a page that you have read, or find the page with web_search.';
const NOT_FOUND_ANYWHERE = `This address was not opened: nothing that you were given or have read holds it, and nobody is present to approve it. ${OTHER_WAYS}`;
