/** One judgment of a stage: a model call without tools, memory or anything else of the workspace. */
import type { z } from 'zod';
import { agentRuntime } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProposalRequest } from '../request.ts';
import { RFP_PROPOSAL_ROLE_PROFILES, type ProposalRole } from './prompts.ts';

/**
 * The cap is for one model call, not for a whole proposal. A call that comes back capped becomes
 * an error, and its content is dropped.
 */
const STAGE_COST_CAP_USD = 1;

interface StageCall {
  request: ProposalRequest;
  stageId: string;
  role: ProposalRole;
  signal: AbortSignal;
}

async function runtimeProposalStageModel(call: StageCall & { systemPrompt: string; userMessage: string }) {
  const { request, stageId, role, systemPrompt, userMessage, signal } = call;
  // The generated suffix gives a repeated stage a run id of its own, though request and stage are
  // the same.
  const { content, costUsd, capped } = await agentRuntime.executeStep(
    {
      type: 'playbook-step',
      workspaceId: request.workspaceId,
      agentId: request.agentId,
      runId: `proposal-stage-${request.requestId}-${stageId}-${generateId()}`,
      usageRunFromContext: true,
      mode: 'chat',
      incognito: true,
      maxToolIterations: 1,
      maxCostUsd: STAGE_COST_CAP_USD,
      proposalStage: { role, profileVersion: RFP_PROPOSAL_ROLE_PROFILES[role].version, systemPrompt },
      userMessage,
    },
    signal,
  );
  // An answer that arrives after an abort must not count as a finished stage, so the signal is
  // asked once more before the content is used.
  signal.throwIfAborted();
  if (capped) throw new Error(`Proposal ${stageId} budget exhausted`);
  return { content, costUsd };
}

export async function judgment({
  instructions,
  payload,
  ...call
}: StageCall & { instructions: string; payload: object }) {
  // Kept apart from the caller's signal, so that the catch below can tell a model that took too
  // long from a run that was cancelled.
  const timeout = AbortSignal.timeout(call.request.limits.modelTimeoutMs);
  try {
    return await runtimeProposalStageModel({
      ...call,
      systemPrompt: `${RFP_PROPOSAL_ROLE_PROFILES[call.role].prompt}\n\n${instructions}`,
      userMessage: JSON.stringify(payload),
      signal: AbortSignal.any([call.signal, timeout]),
    });
  } catch (cause) {
    if (!timeout.aborted) throw cause;
    throw new Error(`Proposal ${call.stageId} timed out. Retry it: the finished stages are kept.`, { cause });
  }
}

const CONTROL_ESCAPES: Readonly<Record<string, string>> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' };

/** Models write the line breaks of a long text as they are. */
function escapeJsonStringControlCharacters(text: string): string {
  let isInString = false;
  let isEscaped = false;
  let escaped = '';
  for (const character of text) {
    // Only a raw control character inside a string is replaced. Between the fields a line break is
    // legal white space in JSON and stays.
    escaped += (isInString && !isEscaped && CONTROL_ESCAPES[character]) || character;
    if (character === '"' && !isEscaped) isInString = !isInString;
    // A backslash that is itself escaped escapes nothing: after two of them this is false again,
    // and a quote that follows closes the string.
    isEscaped = character === '\\' && !isEscaped;
  }
  return escaped;
}

/** Whatever stands around the object, such as a code fence, is left aside. */
export function parseJson<Schema extends z.ZodType>(content: string, schema: Schema): z.output<Schema> {
  // An answer cut off before any closing brace fails on the next line: its end is -1, below every
  // possible start.
  const [start, end] = [content.indexOf('{'), content.lastIndexOf('}')];
  if (start < 0 || end < start) throw new Error('Proposal stage returned incomplete JSON');
  try {
    return schema.parse(JSON.parse(escapeJsonStringControlCharacters(content.slice(start, end + 1))));
  } catch (cause) {
    throw new Error('Proposal stage returned invalid JSON', { cause });
  }
}
