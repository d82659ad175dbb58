/*
 * Asks a model to turn the owner's intent into a room proposal, and answers null when no usable
 * one comes back. The prompt joins fixed instructions with the integrations that suit the intent
 * and the agents already in the workspace. The reply is parsed as JSON, repaired in form where
 * possible and then checked against the shared schema. Failures of the call, the parsing and the
 * schema are logged, so the caller only has to test for null.
 */
import { callLLMForText, modelJsonText } from '#main/models/index.ts';
import { createLogger } from '#main/log/index.ts';
import { programRoomProposalSchema, type ProgramRoomProposal } from '#shared/rooms/index.ts';
import type { RosterEntry } from './buildOperationalPlan.ts';
import { proposalCapabilityOptions, type CapabilityOption } from './intentServices.ts';
import { salvageProgramProposal } from './salvageProposal.ts';

const log = createLogger('program-proposal');

const PROPOSAL_TIMEOUT_MS = 90_000;

/**
 * The limits and formats here are requests to the model; what is accepted is decided by the repair
 * step and the schema in readProposal. Names must be exact because buildOperationalPlan matches
 * jobs and existing agents to teammates by name. The health check is excluded because that
 * function adds it to every plan.
 */
const TASK = `You draft a "program" — a standing workspace where a user and an AI crew look after one area of the user's work — from the user's one-paragraph intent.
Respond with ONLY a JSON object (no prose, no code fences) with keys:
- "name": a 2 to 4 word title.
- "roomHandle": #kebab-case, <=24 chars; lower-case letters, digits and hyphens after the "#".
- "description": at most 200 characters.
- "goalText": at most 300 characters: what winning looks like.
- "guardrailsText": one text of at most 2000 characters: standing rules, one per line, phrased as steering, NEVER as promises of hard enforcement. "" when the intent implies none.
- "crew": 1 to 3 recommended new teammates, as few as the work needs. Each: {"name": a short colleague name, "role": a lower-case verb phrase of at most 80 characters, "goal": the teammate's concrete assignment in this room in at most 400 characters, "rationale": why the room needs them}.
- "existingAgents": the exact names of existing workspace agents worth adding; [] when none fit.
- "responsibilities": 1 to 5 ongoing responsibilities, the main one first. Each: {"title", "purpose", "accountableAgent": the exact name of a proposed or existing teammate, "requiredCapabilities": [{"key", "label", "integrationId": an ID or null, "access": "read" or "write", "rationale"}], "sourceRequirements": [{"key", "label", "integrationId": an ID or null, "required": true or false, "rationale"}], "cadence": {"mode": "manual", "interval" or "event", "description": such as "Every weekday", "Every week" or "Every 4 hours"}, "firstTask", "successEvidence": a list of 1 to 6 observable outcomes}. Sources are only where information comes from OUTSIDE the room (an integration, the public web, or material the owner shares); what one responsibility passes to another is NOT a source: give the later one the room-work-items capability instead. Give a source on the public web the key "public-web", and material the owner shares the key "room-material". Use only integration IDs listed below. Use builtin keys open-web-search, room-knowledge, room-work-items, or delegation when no integration is needed. Do not add a room-health responsibility; Tavrin assigns that to the lead.
- "criteriaGuideline": one text of 3 to 6 short lines: what counts as relevant or worth attention.
- "firstWorkflowIntent": at most 600 characters: one bounded task to do now, with input scope and a useful output.
- "classification": "program" for a standing area; "single_task" for one one-shot or single recurring task.
- "pipelineShaped": true when the intent tracks items through stages.`;

function proposalSystemPrompt(
  roster: readonly RosterEntry[],
  capabilities: readonly CapabilityOption[],
): string {
  // A line reads like "- notion — Notion (notes), connected"; the brackets are left out when there
  // are no categories.
  const integrations = capabilities.map(
    ({ id, name, categories, isConnected }) =>
      `- ${id} — ${name}${categories.length > 0 ? ` (${categories.join(', ')})` : ''}${isConnected ? ', connected' : ''}`,
  );
  // Runs of whitespace, line breaks included, become one space, so a description of several lines
  // cannot break the one-line-per-agent list. An empty role or description leaves no dangling dash
  // or colon.
  const agents = roster.map(({ name, role, description }) =>
    `- ${name}${role && ` — ${role}`}${description && `: ${description.slice(0, 120)}`}`.replaceAll(
      /\s+/g,
      ' ',
    ),
  );
  // Without matching integrations the model is told to keep unknown needs visible with a null id,
  // while without agents the whole section is dropped.
  return [
    TASK,
    '',
    'AVAILABLE INTEGRATIONS for capability requirements. Where a connected one may hold what the work needs, it is the source, not material that the owner would have to share:',
    integrations.join('\n') || '- none matched; keep unknown requirements visible with integrationId null',
    ...(agents.length > 0
      ? [
          '',
          'EXISTING AGENTS in this workspace (reuse the suitable ones by EXACT name in "existingAgents" instead of inventing duplicates):',
          ...agents,
        ]
      : []),
  ].join('\n');
}

/** Null when the fallback is to be used. Never throws. */
export async function draftProposalWithModel(
  workspaceId: string,
  model: string,
  intent: string,
  roster: readonly RosterEntry[],
  signal = AbortSignal.timeout(PROPOSAL_TIMEOUT_MS),
): Promise<ProgramRoomProposal | null> {
  // The intent is used twice: here to pick the integrations worth listing, and below as the user's
  // message.
  const systemPrompt = proposalSystemPrompt(roster, proposalCapabilityOptions(intent));
  try {
    const options = { workspaceId, usageType: 'program_proposal', signal };
    // The await has to stay inside the try: returning the bare promise would let a rejected call
    // get past the catch.
    return readProposal(await callLLMForText(model, systemPrompt, intent, options));
  } catch (err) {
    // An aborted signal is logged without its error, since the abort itself explains the failure.
    // A signal passed in by the caller replaces the default limit of 90 seconds.
    if (signal.aborted) log.warn('program proposal timed out — deterministic fallback');
    else log.warn({ err }, 'program proposal call failed — deterministic fallback');
    return null;
  }
}

/**
 * Null comes from two places, text that is not JSON and a value that the schema refuses. A reply
 * with slips of form can still pass, because it is repaired in between.
 */
function readProposal(text: string): ProgramRoomProposal | null {
  let answer: unknown;
  try {
    // Extraction and parsing share one try, so a failure in either counts as an answer that is not
    // JSON.
    answer = JSON.parse(modelJsonText(text));
  } catch {
    log.warn({ opening: text.slice(0, 120) }, 'program proposal was not JSON — deterministic fallback');
    return null;
  }
  const { value, repaired } = salvageProgramProposal(answer);
  // Logged before validation, so the repairs are on record even when the proposal is then refused.
  if (repaired.length > 0) log.info({ repaired }, 'program proposal repaired on form before validation');
  const { data, error } = programRoomProposalSchema.safeParse(value);
  if (error) {
    log.warn(
      { issues: error.issues.slice(0, 3) },
      'program proposal failed the schema — deterministic fallback',
    );
  }
  // On a schema error data is undefined, which becomes the null that callers expect.
  return data ?? null;
}
