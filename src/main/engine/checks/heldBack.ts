import type { AgentTask } from '#main/contracts/agents.ts';
import { RECIPIENT_FIELDS } from '#main/runtime/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { countOf } from '#shared/countOf.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';
import { readableName } from '#shared/readableName.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { ASKING_TOOLS } from '#shared/tools/index.ts';
import { mayNotAct } from '../loop/awaitStepApproval.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { addresseesOf, answeredMessage, firstString } from '../outward/sendIdentity.ts';
import type { RunRow } from '../runs.ts';

/** In the words of the question that the owner gets there. */
const ALLOW_IN_ROOM =
  'Ask this room in its chat to do the same once, tick "Let this room do this from now on without asking" when it asks you, then run this again.';
const RETRY = 'Choose Review, and it asks you where it needs your approval.';
const SHOWN = 'Choose Review to read it, and send it or not.';
const ANSWER = 'Choose Review to answer it.';
const AGAIN = 'Choose Review again once that is mended.';
const ELSEWHERE = 'See the run to read it, and answer from another account.';
/** Why a call fails whose connection is gone for good, as its agent and the owner read it. */
export const ACCOUNT_GONE = 'The account that this was to go through has been removed from Tavrin.';
const MAX_ADDRESSEE_CHARS = 60;
const MAX_FAILURE_CHARS = 200;

type ToolResult = AgentEventOf<'tool_result'>;

/** For want of an owner who could decide about it. */
export const wasHeldBack = (event: AgentEvent): boolean =>
  event.type === 'tool_result' && isRecord(event.output) && event.output.heldBack === true;

const MAX_QUESTION_CHARS = 300;

/** What a held call asks the owner, in one line: what it decides is left undone until he answers. */
export function questionOf({ result, input }: Pick<HeldCall, 'result' | 'input'>): string | undefined {
  const question = ASKING_TOOLS.has(result.tool) && isRecord(input) && textOf(input.question);
  return question ? oneLine(question).slice(0, MAX_QUESTION_CHARS).toWellFormed() : undefined;
}

const reasonFor = (tool: string, details: string, next: string): string =>
  `“${readableName(bareToolName(tool))}” was held back${details && ` (${details})`}, since nobody was there to approve it. ${next}`;

const isMessage = ({ result, addressees, failure }: HeldCall): boolean =>
  addressees.length > 0 &&
  (failure === ACCOUNT_GONE || toolRegistry.getSideEffects(result.tool) === 'external_send');

/** What of a run's work still waits for the owner's approval; undefined when nothing does. */
export function heldBackReason(
  run: Pick<RunRow, 'approvalPolicy' | 'mode'>,
  playbook: PreparedPlaybook,
  events: readonly AgentEvent[],
  foundNothing = false,
): string | undefined {
  // The owner is asked when the work is done in earnest.
  if (run.mode === 'rehearsal') return undefined;
  const waiting = callsHeldBack(events);
  // What leaves the house is what the owner has to know of first, unless something went wrong.
  const held = (!waiting.some(({ failure }) => failure) && waiting.find(isMessage)) || waiting[0];
  if (!held) {
    // Its agent was not even offered the tools that it would have needed, unless there was nothing to do.
    const leftOut =
      !foundNothing && mayNotAct(run, playbook) && toolsNeededBy(playbook).find(hasConsequences);
    return leftOut ? reasonFor(leftOut, '', RETRY) : undefined;
  }
  const { result, addressees, failure } = held;
  const others = waiting.filter((call) => call !== held);
  const more =
    others.length > 0 && countOf(others.length, others.every(isMessage) ? 'more message' : 'more thing');
  const question = questionOf(held);
  if (question) {
    return `Nobody was there to answer “${question}”, so it was left undone${more ? `, as were ${more}. ${RETRY}` : `. ${ANSWER}`}`;
  }
  const mayAllow = isRecord(result.output) && result.output.needsStandingApproval === true;
  const next = mayAllow ? ALLOW_IN_ROOM : RETRY;
  const people = addressees.join(', ').slice(0, MAX_ADDRESSEE_CHARS).toWellFormed();
  if (people && isMessage(held)) {
    const who = more ? `${people} and ${more}` : people;
    if (failure)
      return `The message to ${who} could not leave: ${failure} ${failure === ACCOUNT_GONE ? ELSEWHERE : AGAIN}`;
    const wereHeld = more
      ? 'were held back, since nobody was there to approve them'
      : 'was held back, since nobody was there to approve it';
    return `The message to ${who} ${wereHeld}. ${mayAllow || more ? next : SHOWN}`;
  }
  const details = [people && `to ${people}`, more && `and ${more}`].filter(Boolean).join(', ');
  return failure
    ? `“${readableName(bareToolName(result.tool))}” could not be done${details && ` (${details})`}: ${failure} ${AGAIN}`
    : reasonFor(result.tool, details, next);
}

/**
 * The calls to make again now that the owner is there. One that held a secret is the agent's to repeat: only a mark
 * of the secret is on record.
 */
export const callsToRepeat = (events: readonly AgentEvent[]): NonNullable<AgentTask['callsToBegin']> =>
  callsHeldBack(events).flatMap(({ result: { tool: name, id: repeats }, input }) =>
    isRecord(input) && !JSON.stringify(input).includes('[REDACTED:')
      ? { id: generateId(), name, input, repeats }
      : [],
  );

const toolsNeededBy = ({ requiredTools, steps }: PreparedPlaybook): string[] => [
  ...(requiredTools ?? []),
  ...(steps ?? []).flatMap(({ tool }) => tool ?? []),
];

function hasConsequences(tool: string): boolean {
  const effect = toolRegistry.getSideEffects(tool);
  return effect !== undefined && CONSEQUENTIAL_SIDE_EFFECTS.includes(effect);
}

export interface HeldCall {
  result: ToolResult;
  input: unknown;
  addressees: string[];
  /** Where in the run it was asked for, and where it was held back. */
  askedAt: number;
  place: number;
  /** Why it could not be done when the owner had come back for it. */
  failure?: string;
}

/** Each once, and without those that have been done since, or that the owner did not want. */
export function callsHeldBack(events: readonly AgentEvent[]): HeldCall[] {
  const calls = new Map<string, AgentEventOf<'tool_call'>>();
  const requested = new Map<string, number>();
  let waiting: HeldCall[] = [];
  for (const [place, event] of events.entries()) {
    if (event.type === 'tool_requested') requested.set(event.id, place);
    if (event.type === 'tool_call') calls.set(event.id, event);
    if (event.type !== 'tool_result') continue;
    const isHeld = wasHeldBack(event);
    const { input, repeats } = calls.get(event.id) ?? {};
    if (!isHeld && event.outcome !== 'ok' && !event.declined) {
      const failure = whyFailed(event.output);
      waiting = waiting.map((call) => (call.result.id === repeats ? { ...call, failure } : call));
      continue;
    }
    const addressees = isRecord(input) ? addresseesOf(input) : [];
    const call = { result: event, input, addressees, askedAt: requested.get(event.id) ?? place, place };
    // Whatever the owner has changed in it, the address included.
    const repeated = repeats && waiting.find(({ result }) => result.id === repeats);
    waiting = waiting.filter((earlier) => (repeated ? earlier !== repeated : !standsFor(call, earlier)));
    if (isHeld) waiting.push(call);
  }
  return waiting;
}

/** What the log of a run holds of a held call once that was settled without the run. */
export function settledBy(
  { result: { tool, id: repeats }, input }: HeldCall,
  result: Pick<ToolResult, 'output' | 'outcome' | 'declined'>,
): AgentEvent[] {
  const id = generateId();
  return [
    { type: 'tool_call', tool, input, id, repeats },
    { type: 'tool_result', tool, id, durationMs: 0, ...result },
  ];
}

/** The first sentence: what follows tells the agent what to do. */
function whyFailed(output: unknown): string {
  const error = (isRecord(output) && textOf(output.error)) || 'It failed';
  const [first = ''] = error.split(/(?<=[.!?])\s/);
  return `${first
    .slice(0, MAX_FAILURE_CHARS)
    .toWellFormed()
    .replace(/[.!?]$/, '')}.`;
}

/** The same call does, and a message to the same people about the same matter: it says it in better words. */
function standsFor(call: HeldCall, earlier: HeldCall): boolean {
  if (call.result.tool !== earlier.result.tool) return false;
  if (stableJson(call.input) === stableJson(earlier.input)) return true;
  // An agent that has not heard yet what came of the first message has more than one to write.
  if (earlier.addressees.length === 0 || call.askedAt < earlier.place) return false;
  const isForAll = earlier.addressees.every((addressee) => call.addressees.includes(addressee));
  return isForAll && matterOf(call.input) === matterOf(earlier.input);
}

/**
 * What a message answers, or else its subject with the figures in its words: two invoices are two reminders, which may
 * have one subject. One without either is known by its words.
 */
function matterOf(input: unknown): string {
  if (!isRecord(input)) return '';
  const words = Object.fromEntries(
    Object.entries(input).filter(([field]) => !RECIPIENT_FIELDS.includes(field)),
  );
  const subject = firstString(input, ['subject']);
  const figures = new Set(stableJson(words).match(/\d+/g));
  return (
    answeredMessage(input) ?? (subject ? [subject, ...[...figures].sort()].join('\n') : stableJson(words))
  );
}
