import type { AgentTask } from '#main/contracts/agents.ts';
import { isOwnersStatement } from '#main/knowledge/index.ts';
import { isBeforeOwner } from '#main/tools/index.ts';
import type { Act } from '#shared/approval/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { isRecord } from '#shared/isRecord.ts';
import { toolFacts } from '#shared/tools/index.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { ruleOnCall, type Ruling } from '../turn/tools/approveTool.ts';
import { readToolArgs } from '../turn/tools/readToolArgs.ts';
import { resolveToolName } from '../turn/tools/resolveToolName.ts';
import type { Turn, TurnToolCall } from '../turn/turn.ts';
import { keepOwnersWords } from './keepOwnersWords.ts';
import { isApprovedWhole, isQuoting, mayBeMisled, noteApprovedWhole } from './outsideText.ts';

const LASTING_KINDS = new Set(['guideline', 'skill', 'hook', 'agent', 'agent_config', 'custom_tool']);

type SetUpCall = Pick<TurnToolCall, 'name' | 'input'>;

/** `isAlone`: nobody sees it being set up. */
function whatItSetsUp({ name, input }: SetUpCall, isAlone: boolean): Act['setsUp'] {
  // Knowledge steers every agent.
  if (name === 'edit') return input.target === 'context_file' ? 'something_new' : undefined;
  // Without mails it only looks for receipts.
  if (name === 'book_receipts' && !input.messageIds) return undefined;
  if (name !== 'output') return toolFacts(name)?.setsUp;
  // The tool takes its fields in several spellings.
  const isForAll = Object.values(isRecord(input.payload) ? input.payload : input).includes('always');
  const isLasting =
    LASTING_KINDS.has(String(input.kind)) || (input.kind === 'context_file' && (isAlone || isForAll));
  return isLasting ? 'something_new' : undefined;
}

/** The calls of the model's last answer. */
const lastCalls = new WeakMap<Turn, readonly SetUpCall[]>();
/** What the owner has decided about together with another one, by all that it says. */
const decided = new WeakMap<Turn, Map<string, 'approved' | 'declined'>>();

/** Of which the owner was asked without knowing what else is to come. */
const askedAlone = new WeakSet<TurnToolCall>();

const contentOf = ({ name, input }: SetUpCall): string => stableJson([name, input]);

/** Models call a tool and its fields by other names too. What is asked about has been read already. */
function asToolReads({ task }: Turn, { name, input }: SetUpCall): SetUpCall {
  const resolved = resolveToolName(name, input);
  if ('refusal' in resolved) return { name, input };
  const { args } = readToolArgs(task.workspaceId, resolved.name, resolved.definition, input);
  return { name: resolved.name, input: args };
}

/** What else the same answer sets up, and would ask about by itself. */
function othersWith(turn: Turn, call: TurnToolCall, isMarked: boolean): SetUpCall[] {
  const calls = (lastCalls.get(turn) ?? []).map((one) => asToolReads(turn, one));
  const later = calls.slice(calls.findIndex((one) => contentOf(one) === contentOf(call)) + 1);
  return later.filter((other) => {
    const setsUp = whatItSetsUp(other, false);
    return setsUp && (isMarked || setsUp === 'a_change') && !isToldByOwner(turn.task, other);
  });
}

/**
 * What agents remember, what they are told and what starts by itself steers all later work, so a text that misleads an
 * agent today must not get there unseen.
 */
export const lastingChangeGuard: TurnHooks = {
  name: 'lasting changes',
  mustAnswer: true,
  afterModelCall(turn, { toolCalls }) {
    lastCalls.set(turn, toolCalls);
  },
  async beforeTool(turn, call) {
    const { task } = turn;
    const setsUp = whatItSetsUp(call, !isBeforeOwner({ task }));
    if (!setsUp || task.runMode === 'rehearsal' || isApprovedWhole(turn, call)) return undefined;
    // It begins switched off, and the owner is told.
    if (call.input.kind === 'hook' && !isBeforeOwner({ task })) return undefined;
    const isMarked = mayBeMisled(turn);
    const isOwners =
      isToldByOwner(task, call) ||
      (isMarked && mayHoldOwnersWords(task, call) && (await keepOwnersWords(turn, call)));
    if (isOwners) {
      noteApprovedWhole(call);
      return undefined;
    }
    const answers = decided.get(turn) ?? new Map<string, 'approved' | 'declined'>();
    decided.set(turn, answers);
    let ruling: Ruling | undefined = answers.get(contentOf(call));
    if (!ruling) {
      const others = othersWith(turn, call, isMarked);
      const reason = others.length > 0 ? `${REASONS[setsUp]} ${ALL_AT_ONCE}` : REASONS[setsUp];
      ruling = await ruleOnCall(turn, call, { setsUp, hasOutsideText: isMarked }, { reason, others });
      if (ruling === 'approved' || ruling === 'declined')
        for (const other of others) answers.set(contentOf(other), ruling);
      if (ruling === 'approved' && others.length === 0) askedAlone.add(call);
    }
    if (ruling === 'allowed') return undefined;
    if (ruling === 'left_undone') return { refuse: leftUndone(call), outcome: 'rejected', heldBack: true };
    if (ruling === 'declined')
      return { refuse: 'The owner did not want this. Go on without it.', outcome: 'rejected' };
    noteApprovedWhole(call);
    return { approved: true };
  },
  afterTool(_, call, result) {
    if (askedAlone.has(call) && isRecord(result.forModel))
      result.forModel = { ...result.forModel, next: TOGETHER };
  },
};

/** "Remember that…": a question would only repeat what he has just said. */
const isToldByOwner = (task: AgentTask, call: SetUpCall): boolean =>
  mayHoldOwnersWords(task, call) &&
  isOwnersStatement(task.userMessage ?? '', Object.values(call.input).join(' '));

const mayHoldOwnersWords = (task: AgentTask, { name }: SetUpCall): boolean =>
  name === 'save_learning' &&
  task.type === 'chat' &&
  isBeforeOwner({ task }) &&
  !isQuoting(task.userMessage ?? '');

const leftUndone = ({ name, input }: TurnToolCall) =>
  `"${name}" was not done: it would change later work, and nobody is present to approve that. Suggest it in your answer${input.kind === 'context_file' ? ', or keep it as a document (kind "artifact")' : ''}.`;

const TOGETHER =
  'The owner was asked about this alone. If more is to be set up, make all those calls in one answer: then he is asked once.';
const ALL_AT_ONCE = 'Your answer counts for all that it sets up here.';
const REASONS = {
  something_new:
    'This changes how your agents work from now on, and the agent has read texts that others may have written.',
  a_change: 'This changes what one of your workflows does from now on.',
};
