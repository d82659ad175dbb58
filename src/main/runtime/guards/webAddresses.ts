/**
 * An address tells its website all that is written in it. A text that has misled an agent can have it write what it
 * knows into the next address that it opens. So an agent opens what it was given or has found; for an address of its
 * own making it needs the owner's yes, as soon as it has read what a stranger may have written.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { isWebsiteMadeUp, markMadeUpWebsites } from '#main/lib/index.ts';
import {
  holdsAddress,
  holdsLongerAddress,
  runWorkbench,
  type ToolExecutionContext,
  toolRegistry,
  websiteOf,
  websitesMadeUpIn,
} from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { textsIn } from '#shared/textsIn.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { passagesOf } from '../turn/passagesOf.ts';
import type { Turn } from '../turn/turn.ts';
import { ruleOnCall, whoIsThere } from '../turn/tools/approveTool.ts';
import { addressesOpenedBy } from './addressesOpenedBy.ts';
import { isPlainRequest } from './isPlainRequest.ts';
import { hasOutsideText, isApprovedWhole, mayBeMisled } from './outsideText.ts';

/** They find what stands on public pages, where an agent writes nothing. */
const WEB_TOOLS = new Set(['fetch_web', 'web_search']);
const NOTE = 'note_evidence';

/** Addresses of its own making that the turn may open: the owner has approved them, or nobody could have misled it. */
const approved = new WeakMap<Turn, Set<string>>();

function allow(turn: Turn, urls: readonly string[]): void {
  approved.set(turn, new Set([...(approved.get(turn) ?? []), ...urls]));
}

/** Whether the address stands in something that no agent wrote. */
export function isGivenAddress(turn: Turn, url: string): boolean {
  if (approved.get(turn)?.has(url) || turn.task.givenAddresses?.includes(url)) return true;
  // Then what is stored may hold an address that an agent has put there, on another day and in other work.
  const isMadeUp = isWebsiteMadeUp(websiteOf(url) ?? '');
  let isOwn = isMadeUp;
  const known: string[] = [];
  const putTogether: string[] = [];
  for (const passage of passagesOf(turn)) {
    if ('own' in passage) {
      isOwn ||= holdsAddress([...textsIn(passage.own)].join('\n'), url);
    } else if ('said' in passage) {
      if (holds(passage.said, url)) return true;
      known.push(passage.said);
    } else if ('given' in passage) {
      if (!isMadeUp && holds(passage.given, url)) return true;
      known.push(passage.given);
    } else if (WEB_TOOLS.has(passage.tool)) {
      if (holds(passage.found, url)) return true;
      known.push(passage.found);
    } else if (
      readsWhatIsThere(passage.tool) &&
      passage.asked.every((input) => isPlainRequest(input, known))
    ) {
      // What the agent has written into a document or a mailbox, it finds there.
      if (!isOwn && holds(passage.found, url)) return true;
      known.push(passage.found);
    } else {
      putTogether.push(passage.found);
    }
  }
  return standsInEvidence(turn, url, { isOwn, putTogether });
}

/** What stands behind a "#" is sent to nobody, but the page may read it and tell. */
const holds = (text: string, url: string): boolean =>
  (holdsAddress(text, url) || holdsLongerAddress(text, url)) && text.includes(URL.parse(url)?.hash ?? '');

function readsWhatIsThere(tool: string): boolean {
  // After every step it answers with the page.
  if (isBrowserToolName(tool)) return true;
  const sideEffects = toolRegistry.getSideEffects(tool);
  return sideEffects === 'external_read' || sideEffects === 'internal_read';
}

/** What earlier turns of the chat have read, or the agent whose helper this one is. */
function standsInEvidence(
  { task }: Turn,
  address: string,
  { isOwn, putTogether }: { isOwn: boolean; putTogether: readonly string[] },
): boolean {
  return runWorkbench
    .listEvidence(task)
    .filter(({ sourceTool }) => (isOwn ? WEB_TOOLS.has(sourceTool) : sourceTool !== NOTE))
    .filter(({ id }) => !putTogether.some((answer) => answer.includes(id)))
    .some(({ id, url }) => holds(`${url} ${runWorkbench.readEvidence(id, task)?.content}`, address));
}

/** Addresses of its own making of which the turn has heard how it gets on without them. */
const told = new WeakMap<Turn, Set<string>>();

/** Mostly a link on the page or a search leads there as well, and nobody has to be asked. */
function hasBeenTold(turn: Turn, urls: readonly string[]): boolean {
  const known = told.get(turn) ?? new Set<string>();
  const isNew = urls.some((url) => !known.has(url));
  told.set(turn, new Set([...known, ...urls]));
  return !isNew;
}

export const webAddressGuard: TurnHooks = {
  name: 'addresses of the web',
  mustAnswer: true,
  afterModelCall(turn, { toolCalls }) {
    if (toolCalls.length === 0 || mayBeMisled(turn)) return;
    for (const { name, input } of toolCalls) {
      const sideEffects = toolRegistry.getSideEffects(name);
      allow(turn, addressesOpenedBy({ name, sideEffects, input }));
    }
  },
  async beforeTool(turn, call) {
    const isRehearsal = turn.task.runMode === 'rehearsal';
    // There it only seems to act. What it reads it reads in earnest, and nobody is asked.
    if (isRehearsal && toolRegistry.getSideEffectClass(call.name) === 'write') return undefined;
    const ownAddresses = addressesOpenedBy(call).filter((url) => !isGivenAddress(turn, url));
    if (ownAddresses.length === 0 || !mayBeMisled(turn)) return undefined;
    const asked = isRehearsal ? { ...turn, task: { ...turn.task, unattended: true } } : turn;
    const otherWays = call.sideEffects === 'external_read' ? OTHER_WAYS : `${LEAVE_OUT} ${OTHER_WAYS}`;
    if (whoIsThere(asked.task).canAsk && !hasBeenTold(turn, ownAddresses))
      return {
        refuse: `Not done yet: nothing that you were given or have read holds ${ownAddresses.join(', ')}. ${otherWays} If only this one will do, make the same call again: then the owner is asked.`,
        outcome: 'rejected',
      };
    const act = { tellsAWebsite: true, hasOutsideText: true };
    const ruling = await ruleOnCall(asked, call, act, { reason: REASON });
    if (ruling === 'allowed') return undefined;
    if (ruling === 'left_undone')
      return { refuse: `${NOT_FOUND_ANYWHERE} ${otherWays}`, outcome: 'rejected' };
    if (ruling === 'declined')
      return { refuse: `The owner did not approve this address. ${otherWays}`, outcome: 'rejected' };
    allow(turn, addressesOpenedBy(call));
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
    if (isWritten) noteStored(turn, input);
    return undefined;
  },
  // An edit or a formula may have joined what was written in pieces.
  async afterTool(turn, call, { output, outcome }) {
    if (outcome !== 'ok' || toolRegistry.getSideEffectClass(call.name) !== 'write' || !isRecord(output))
      return;
    const id = textOf(output.artifactId) ?? textOf(output.id);
    if (!id || !hasOutsideText(turn) || isApprovedWhole(turn, call)) return;
    const entityType = textOf(output.entityType) ?? 'artifact';
    const context = { workspaceId: turn.task.workspaceId, task: turn.task } as ToolExecutionContext;
    const stored: unknown = await toolRegistry.get('get_entity')?.execute({ entityType, id }, context);
    noteStored(turn, stored);
  },
  // Answers are kept as documents, and memories are made of them.
  beforeFinalAnswer: (turn, answer) => noteMadeUpWebsites(turn, answer),
};

/** What an incognito chat has written down outlasts it. */
const noteStored = (turn: Turn, written: unknown): void =>
  noteMadeUpWebsites(turn, [...textsIn(written)].join('\n'), {});

function noteMadeUpWebsites(
  turn: Turn,
  text: string,
  keeping: Pick<AgentTask, 'incognito'> = turn.task,
): void {
  if (!hasOutsideText(turn)) return;
  const websites = websitesMadeUpIn(text, (address) => isGivenAddress(turn, address));
  markMadeUpWebsites(turn.task.workspaceId, websites, keeping);
}

const REASON =
  'The agent wrote this address itself: it stands in nothing that it was given or has read. Make sure that it tells nothing private.';
const OTHER_WAYS =
  'Open an address exactly as it stands in the task, in a search result or on a page that you have read, or find the page with web_search.';
const LEAVE_OUT = 'A picture or a formula opens its address by itself: leave it out.';
const NOT_FOUND_ANYWHERE =
  'Not done: nothing that you were given or have read holds the address that this opens, and nobody is present to approve it.';
