/*
 * Prepares the starter kit and writes the approved one to the workspace. proposeKit runs the
 * concierge, derives the needed connections from the wording and puts a solution pack in place of
 * the agent and playbook where one fits. commitKit stores what was approved in a single
 * transaction and only then tries the connections, whose failure is logged and leaves the kit in
 * place.
 */
import { eq, sql } from 'drizzle-orm';
import { ensureBuiltinConnections, findTemplate } from '#main/connections/index.ts';
import { agents, getDb, playbooks, setAppSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { preloadMarkdownConversion, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { installSolutionPack } from '#main/packs/index.ts';
import { randomAvatar } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import {
  type ApprovedProposalSchema,
  findUseCase,
  type ConciergeInput,
  type ConciergeProposal,
} from '#shared/onboarding/index.ts';
import {
  getSolutionPack,
  matchSolutionPacksByMission,
  requiredConnectionIdsForMission,
} from '#shared/packs/catalog.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import type { z } from 'zod';
import { autoConnectFetch, autoConnectFilesystem } from '../automaticConnections.ts';
import { ConciergeError, runConciergeProposal } from './concierge.ts';

const log = createLogger('onboarding');

type Approved = z.infer<typeof ApprovedProposalSchema>;

/** The concierge's kit, or the ready-made program that takes its place. */
export async function proposeKit(input: ConciergeInput, correlationId: string): Promise<ConciergeProposal> {
  const proposal = await runConciergeProposal(input, { correlationId }).catch((error: unknown) => {
    // Only the concierge's own errors are translated for the caller; anything else is passed on
    // unchanged.
    if (!(error instanceof ConciergeError)) throw error;
    throw new ServiceError(
      error.code === 'no_model' ? 'PRECONDITION_FAILED' : 'INTERNAL_SERVER_ERROR',
      error.message,
    );
  });
  const { agent, playbook } = proposal;
  const { missionIntent, contextInput, priorities = [] } = input;
  // One searchable text for both lookups below. Joining turns null and undefined into empty
  // strings, so a missing agent or playbook needs no check. It is taken from the model's kit
  // before a pack replaces that kit.
  const words = [
    missionIntent,
    contextInput,
    agent?.role,
    agent?.description,
    agent?.tools.join(' '),
    playbook?.name,
    playbook?.instructions,
  ].join(' ');
  const requiredConnections = requiredConnectionIdsForMission(words).map((integrationId) => ({
    integrationId,
    name: findTemplate(integrationId)?.name ?? integrationId,
  }));
  // Keeps the owner's ranking; a priority without a pack drops out.
  const picked = priorities.flatMap((id) => getSolutionPack(findUseCase(id)?.pack ?? '') ?? []);
  // A pack from any chosen priority comes before one that merely matches the wording, so even the
  // third priority's pack wins over a text match.
  const [pack] = [...picked, ...matchSolutionPacksByMission(words)];
  return {
    ...proposal,
    requiredConnections,
    ...(pack && { agent: null, playbook: null, suggestedPackIds: [pack.id] }),
  };
}

/** Makes all that the owner approved, or nothing: another try then makes nothing twice. */
export async function commitKit(workspaceId: string, proposal: Approved, isFirstLaunch = false) {
  // The transaction callback is synchronous and cannot await, so this has to be finished before it
  // opens.
  await preloadMarkdownConversion();
  const made = getDb().transaction(() => {
    const agentId = addAgent(workspaceId, proposal);
    // The agent comes first because its id becomes the playbook's default agent.
    const playbookId = addPlaybook(workspaceId, proposal, agentId);
    const place = { workspaceId, activationMode: 'when_relevant' } as const;
    const contextFileIds = proposal.contextFiles.map(
      (file) => addKnowledgeDoc({ ...place, ...file, folder: KNOWLEDGE_FOLDERS.context }).id,
    );
    for (const guideline of proposal.guidelines)
      addKnowledgeDoc({ ...place, ...guideline, folder: KNOWLEDGE_FOLDERS.guidelines });
    // Written together with the kit: if a later step throws, onboarding does not count as complete
    // either.
    upsertSetting(workspaceId, 'onboardingComplete', 'true');
    if (isFirstLaunch) setAppSetting('hasSeenFirstLaunch', 'true');
    // Last, since it starts programs.
    const pack = proposal.suggestedPackIds
      .map((id) => ({ id, ...installSolutionPack(id, workspaceId) }))
      .at(-1);
    // With several packs all are installed, but only the last is reported. Its landing playbook,
    // if it has one, is returned ahead of the playbook added above.
    return {
      agentId,
      playbookId: pack?.landingPlaybookId ?? playbookId,
      contextFileIds,
      installedPackId: pack?.id ?? null,
      installedPackName: pack ? (getSolutionPack(pack.id)?.name ?? pack.id) : null,
    };
  });
  // Started without waiting, so the owner is not held up; the catch keeps a failure from becoming
  // an unhandled rejection.
  autoConnectFilesystem().catch((err: unknown) =>
    log.warn({ err }, 'Filesystem auto-connect failed (non-fatal)'),
  );
  autoConnectFetch().catch((err: unknown) => log.warn({ err }, 'Fetch auto-connect failed (non-fatal)'));
  try {
    const required = proposal.requiredConnections.map(({ integrationId }) => integrationId);
    if (!made.installedPackId) ensureBuiltinConnections(workspaceId, required);
  } catch (err) {
    log.warn({ err }, 'required-source auto-connect failed (non-fatal)');
  }
  log.info({ workspaceId, ...made }, 'Concierge proposal applied');
  return made;
}

/**
 * The approved fields are spread first, so the id, workspace and status set here win over any of
 * the same name.
 */
function addAgent(workspaceId: string, { agent }: Approved): string | null {
  if (!agent) return null;
  const id = generateId();
  getDb()
    .insert(agents)
    .values({
      ...agent,
      id,
      workspaceId,
      status: 'active',
      avatar: randomAvatar(),
      riskTolerance: 'medium',
      planApproval: 'auto',
      createdAt: timestamp(),
    })
    .run();
  return id;
}

/**
 * The lowest rowid that is not a system agent. The test on ids is a function, so it is applied to
 * the rows after the query.
 */
const firstAgentId = (workspaceId: string): string | undefined =>
  getDb()
    .select({ id: agents.id })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .orderBy(sql`rowid`)
    .all()
    .find(({ id }) => !isSystemAgentId(id))?.id;

function addPlaybook(workspaceId: string, { playbook }: Approved, agentId: string | null): string | null {
  // A playbook needs an agent: the one just made, else the workspace's first. With neither, no
  // playbook is stored and null is returned, while the rest of the kit still goes in.
  const defaultAgentId = playbook && (agentId ?? firstAgentId(workspaceId));
  if (!defaultAgentId) return null;
  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(playbooks)
    .values({
      ...playbook,
      id,
      workspaceId,
      defaultAgentId,
      category: '',
      status: 'active',
      approvalRequired: false,
      createdAt: now,
      lastModified: now,
    })
    .run();
  return id;
}
