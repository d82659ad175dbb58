/** From the owner's description to a setup draft, or straight to a room. */
import { getProgramFlag, ServiceError, type ProgramFlag } from '#main/lib/index.ts';
import { colleaguesOf, directAgentMembership } from '../../workspace/crew/crewDirectory.ts';
import {
  appendRevisionKeepingAccounts,
  createProgramRoomSetup,
  requireEditableSetup,
  type SetupRevisionRef,
} from '../drafts.ts';
import { bindOnlyAccounts } from '../bindings.ts';
import { withSingleExistingLead } from './buildOperationalPlan.ts';
import { createCustomProgram } from './createCustomProgram.ts';
import { prepareOperationalProposal } from './prepareProposal.ts';
import { listablePackMatches, requireCustomPrograms } from './programListings.ts';

type Prepared = Awaited<ReturnType<typeof prepareOperationalProposal>>;

/**
 * The stored notes also record whether a model or the fallback wrote the proposal, under
 * proposalSource.
 */
const revisionOf = ({ proposal, operationalPlan, capabilityNotes, source }: Prepared) => ({
  proposal,
  operationalPlan,
  capabilityNotes: { ...capabilityNotes, proposalSource: source },
});

/**
 * Only the first match is offered, and null stands for none.
 */
function packSuggestionFor(workspaceId: string, intent: string) {
  const [pack] = listablePackMatches(workspaceId, intent);
  return pack ? { packId: pack.id, name: pack.name, tagline: pack.tagline } : null;
}

/**
 * The draft is stored only after the proposal is ready, so a failure while preparing leaves
 * nothing behind. A matching pack is merely suggested next to the draft, whereas createFromIntent
 * stops at it.
 */
export async function proposeFromIntent(workspaceId: string, originalIntent: string) {
  requireCustomPrograms(workspaceId);
  const prepared = await prepareOperationalProposal({ workspaceId, originalIntent });
  const setup = createProgramRoomSetup({ workspaceId, originalIntent, ...revisionOf(prepared) });
  const packSuggestion = packSuggestionFor(workspaceId, originalIntent);
  return { ...prepared, packSuggestion, setupId: setup.id, setupRevision: setup.currentRevision };
}

/** Drafts team and jobs anew; the room's name, its guardrails and the accounts that were chosen stay. */
export async function reviseRoomSetupGoal({
  goalText,
  ...revision
}: SetupRevisionRef & { goalText: string }) {
  const { workspaceId } = revision;
  requireCustomPrograms(workspaceId);
  // Checked before the model is asked, so an outdated request costs nothing. The same expected
  // revision goes along with the append below, since the draft may change while the model writes.
  const { originalIntent, proposal } = requireEditableSetup(revision);
  // The owner's first words are kept and the new goal is passed next to them; the old proposal
  // supplies the name and guardrails that must survive.
  const prepared = await prepareOperationalProposal({
    workspaceId,
    originalIntent,
    goalText,
    preserveIdentityFrom: proposal,
  });
  const setup = appendRevisionKeepingAccounts({ ...revision, ...revisionOf(prepared) });
  return { ...prepared, setupId: setup.id, setupRevision: setup.currentRevision };
}

/**
 * The agent is looked up among the colleagues of this workspace, so the id of an agent from
 * elsewhere ends in NOT_FOUND.
 */
function requireLead(workspaceId: string, agentId: string) {
  if (!getProgramFlag(workspaceId, 'programs.oneTeammate')) {
    throw new ServiceError('PRECONDITION_FAILED', 'Add to Team is not enabled');
  }
  const agent = colleaguesOf(workspaceId).get(agentId);
  if (!agent) throw new ServiceError('NOT_FOUND', 'That agent is not available to add to your Team.');
  return agent;
}

/**
 * Both are needed: the room is created with its readiness deferred, and without the interview
 * nothing would ask for what is missing.
 */
const ONE_STEP_FLAGS: ProgramFlag[] = ['programs.customPrograms', 'programs.roomSetupInterview'];

/** Creates the room at once; its own interview asks for accounts and whatever else it needs. */
export async function createFromIntent(input: {
  workspaceId: string;
  intent: string;
  /** An agent that becomes the room's one teammate. */
  leadAgentId?: string | undefined;
  /**
   * Creates the room even when a ready-made pack fits the description. It makes no difference when
   * a lead is given, as packs are not looked up then.
   */
  ignorePackMatch?: boolean | undefined;
}) {
  const { workspaceId, intent: originalIntent, leadAgentId } = input;
  if (!ONE_STEP_FLAGS.every((flag) => getProgramFlag(workspaceId, flag))) {
    throw new ServiceError('PRECONDITION_FAILED', 'Creating a room from a description is not enabled');
  }
  // Runs before any model call or stored draft, so an unknown agent fails early.
  const lead = leadAgentId ? requireLead(workspaceId, leadAgentId) : null;
  // A function rather than a value, because the membership must be read afresh after the model has
  // answered. Without a lead it yields null.
  const existingRoom = () => {
    const room = lead && directAgentMembership(workspaceId, lead.id).leads;
    return room && { kind: 'existing_room' as const, programId: room.programId, route: room.route };
  };
  const led = existingRoom();
  if (led) return led;
  const pack = lead || input.ignorePackMatch ? null : packSuggestionFor(workspaceId, originalIntent);
  // Nothing has been drafted or stored at this point; the caller can repeat the request with
  // ignorePackMatch to get a room anyway.
  if (pack) return { kind: 'pack_match' as const, pack };

  const prepared = await prepareOperationalProposal({ workspaceId, originalIntent });
  // The agent may have been given a room while the model wrote.
  const ledMeanwhile = existingRoom();
  if (ledMeanwhile) return ledMeanwhile;
  // With a lead, only the plan's team is replaced and the proposal still lists its drafted crew.
  // The creation below therefore takes its people from the plan: no new colleagues, and the lead's
  // id as the one existing agent.
  const operationalPlan = lead
    ? withSingleExistingLead(prepared.operationalPlan, lead)
    : prepared.operationalPlan;
  const setup = createProgramRoomSetup({
    workspaceId,
    originalIntent,
    ...revisionOf({ ...prepared, operationalPlan }),
  });
  // Must come before the creation, which copies the accounts bound to the setup into the new room.
  await bindOnlyAccounts({ workspaceId, setupId: setup.id, expectedRevision: setup.currentRevision });
  // The fields after the spread override those of the proposal. The first run has no provided
  // text, so it does not count as material, and "defer" lets the room exist before its accounts
  // are complete.
  const { programId } = await createCustomProgram({
    ...prepared.proposal,
    workspaceId,
    newColleagues: operationalPlan.team.filter(({ kind }) => kind === 'new'),
    existingAgentIds: operationalPlan.team.flatMap(({ existingAgentId }) => existingAgentId ?? []),
    firstRun: { originalIntent, sourceMode: 'connected', sourceText: '' },
    setupId: setup.id,
    setupRevision: setup.currentRevision,
    operationalPlan,
    readiness: 'defer',
  });
  return { kind: 'created' as const, programId, proposalSource: prepared.source };
}
