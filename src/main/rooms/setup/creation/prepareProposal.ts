/*
 * Turns an owner's intent into a validated room proposal, an operational plan and notes on what
 * can be worked from. One roster feeds both the model's draft and the plan. The fields come from
 * the model or, failing that, from the rule-based fallback; they then get a free name and handle
 * or keep an earlier identity. Only the parsed proposal goes on to the plan.
 */
import { resolveModelForTask } from '#main/models/index.ts';
import { programRoomProposalSchema, type ProgramRoomProposal } from '#shared/rooms/index.ts';
import { colleaguesOf } from '../../workspace/crew/crewDirectory.ts';
import { buildOperationalPlan, type RosterEntry } from './buildOperationalPlan.ts';
import { draftProposalWithModel } from './draftProposal.ts';
import { fallbackProposalFields } from './fallbackProposal.ts';
import { deriveCapabilityNotes } from './intentServices.ts';
import { uniqueProgramNameAndHandle } from './programNames.ts';

const MAX_ROSTER = 15;

const proposalRoster = (workspaceId: string): RosterEntry[] =>
  [...colleaguesOf(workspaceId).values()].slice(0, MAX_ROSTER);

const identityOf = ({ name, roomHandle, description, guardrailsText }: ProgramRoomProposal) => ({
  name,
  roomHandle,
  description,
  guardrailsText,
});

/** Drafts a room from the owner's words: by a model where one answers usefully, else by rule. */
export async function prepareOperationalProposal(input: {
  workspaceId: string;
  originalIntent: string;
  /** A revised goal. */
  goalText?: string;
  preserveIdentityFrom?: ProgramRoomProposal;
}) {
  const { workspaceId, originalIntent, goalText, preserveIdentityFrom } = input;
  // Taken once and passed to both steps, so that the plan looks up agents in the same list of at
  // most fifteen that the model was given.
  const roster = proposalRoster(workspaceId);
  const intent = goalText
    ? `${originalIntent}\n\nThe owner revised the goal to: ${goalText}`
    : originalIntent;
  const model = resolveModelForTask('program_proposal', { workspaceId });
  const drafted = model === null ? null : await draftProposalWithModel(workspaceId, model, intent, roster);
  // Null stands both for having no model and for a draft that could not be used, so the two cases
  // share the fallback.
  const fields = drafted ?? fallbackProposalFields(intent);

  // The order of the spreads decides. An earlier identity replaces the drafted one and skips the
  // search for a free name, and a revised goal comes last so that the owner's own words win over
  // the model's. An empty goalText counts as no revision. The parse throws if the combined fields
  // break the schema.
  const proposal = programRoomProposalSchema.parse({
    ...fields,
    ...(preserveIdentityFrom
      ? identityOf(preserveIdentityFrom)
      : uniqueProgramNameAndHandle(workspaceId, fields.name, fields.roomHandle)),
    ...(goalText && { goalText }),
  });
  const { plan, suggestedExistingAgentIds } = buildOperationalPlan(proposal, roster);
  return {
    source: drafted ? ('llm' as const) : ('fallback' as const),
    proposal,
    operationalPlan: plan,
    suggestedExistingAgentIds,
    capabilityNotes: deriveCapabilityNotes(workspaceId, `${originalIntent} ${proposal.goalText}`),
  };
}
