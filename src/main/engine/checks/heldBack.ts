import { toolRegistry } from '#main/tools/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { countOf } from '#shared/countOf.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { mayNotAct } from '../loop/awaitStepApproval.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { addresseeOf } from '../outward/sendIdentity.ts';
import type { RunRow } from '../runs.ts';

/** In the words of the question that the owner gets there. */
const ALLOW_IN_ROOM =
  'Ask this room in its chat to do the same once, tick "Let this room do this from now on without asking" when it asks you, then run this again.';
const RETRY = 'Retry this run while you are here: it asks you where it needs your approval.';
const MAX_ADDRESSEE_CHARS = 60;

type ToolResult = AgentEventOf<'tool_result'>;

/** For want of an owner who could decide about it. */
export const wasHeldBack = (event: AgentEvent): boolean =>
  event.type === 'tool_result' && isRecord(event.output) && event.output.heldBack === true;

const reasonFor = (tool: string, details: string, next: string): string =>
  `"${bareToolName(tool)}" was held back${details && ` (${details})`}, since nobody was there to approve it. ${next}`;

/** What of a run's work still waits for the owner's approval; undefined when nothing does. */
export function heldBackReason(
  run: Pick<RunRow, 'approvalPolicy' | 'mode'>,
  playbook: PreparedPlaybook,
  events: readonly AgentEvent[],
): string | undefined {
  const [held, ...others] = callsHeldBack(events);
  if (!held) {
    // Its agent was not even offered the tools that it would have needed.
    const leftOut = mayNotAct(run, playbook) && toolsNeededBy(playbook).find(hasConsequences);
    return leftOut ? reasonFor(leftOut, '', RETRY) : undefined;
  }
  const { result, addressee } = held;
  const details = [
    addressee && `to ${addressee.slice(0, MAX_ADDRESSEE_CHARS).toWellFormed()}`,
    others.length > 0 && `and ${countOf(others.length, 'more call')}`,
  ].filter(Boolean);
  const mayAllow = isRecord(result.output) && result.output.needsStandingApproval === true;
  return reasonFor(result.tool, details.join(', '), mayAllow ? ALLOW_IN_ROOM : RETRY);
}

const toolsNeededBy = ({ requiredTools, steps }: PreparedPlaybook): string[] => [
  ...(requiredTools ?? []),
  ...(steps ?? []).flatMap(({ tool }) => tool ?? []),
];

function hasConsequences(tool: string): boolean {
  const effect = toolRegistry.getSideEffects(tool);
  return effect !== undefined && CONSEQUENTIAL_SIDE_EFFECTS.includes(effect);
}

interface HeldCall {
  result: ToolResult;
  addressee: string | null;
}

/** Each once, and without those that have been done since. */
function callsHeldBack(events: readonly AgentEvent[]): HeldCall[] {
  const inputs = new Map<string, unknown>();
  const waiting = new Map<string, HeldCall>();
  for (const event of events) {
    if (event.type === 'tool_call') inputs.set(event.id, event.input);
    if (event.type !== 'tool_result') continue;
    const input = inputs.get(event.id);
    const addressee = isRecord(input) ? addresseeOf(input) : null;
    // A message to the same people does the same in better words. Of anything else, only the same call does.
    const aim = () => stableJson([event.tool, addressee ?? input]);
    if (wasHeldBack(event)) waiting.set(aim(), { result: event, addressee });
    else if (waiting.size > 0 && event.outcome === 'ok') waiting.delete(aim());
  }
  return [...waiting.values()];
}
