/*
 * Builds the plans, setups, accounts and work contract that the setup tests share. The plan
 * builders return plain objects with defaults that a test overrides field by field, while the two
 * add functions write rows to the current test database and need one to be in place. Setups go
 * through the regular draft functions, whereas accounts are inserted directly as rows.
 */
import { connections, getDb, timestamp } from '#main/db/index.ts';
import {
  programRoomProposalSchema,
  type ProgramRoomCapability,
  type ProgramRoomOperationalPlan,
  type ProgramRoomResponsibility,
  type ProgramRoomSource,
  type ProgramWorkContract,
} from '#shared/rooms/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { createProgramRoomSetup, markProgramRoomSetupActivated, type SetupRevisionRef } from './drafts.ts';

const workspaceId = 'default';
/**
 * Shared by the proposal and by each job of a plan, so the two describe the same work unless a
 * test overrides it.
 */
const job = {
  title: 'Answer orders',
  purpose: 'No order waits',
  firstTask: 'Read the open orders',
  cadence: { mode: 'manual' as const, description: '' },
  successEvidence: ['Replies'],
};

/**
 * Parsed when the module loads, so a proposal that the schema rejects fails every test that
 * imports this fixture.
 */
export const PROPOSAL = programRoomProposalSchema.parse({
  name: 'Orders',
  roomHandle: '#orders',
  description: '',
  goalText: 'Answer every order',
  crew: [{ name: 'Penny', role: 'Clerk', goal: 'Answer' }],
  responsibilities: [{ ...job, accountableAgent: 'Penny' }],
});

/** Of an integration, unless `more` says otherwise. */
export const sourceOf = (id: string, more: Partial<ProgramRoomSource> = {}): ProgramRoomSource => ({
  key: id,
  label: id,
  kind: 'integration',
  integrationId: id,
  required: true,
  rationale: '',
  ...more,
});

export const capabilityOf = (
  id: string,
  more: Partial<ProgramRoomCapability> = {},
): ProgramRoomCapability => ({
  ...sourceOf(id),
  kind: 'integration',
  access: 'read',
  ...more,
});

/**
 * Each argument becomes one job, with keys counted from job-0. The overrides are spread last, so
 * they can replace even the key; a changed accountable agent has to match the one team member,
 * penny.
 */
export const planOf = (...jobs: Partial<ProgramRoomResponsibility>[]): ProgramRoomOperationalPlan => ({
  goalText: PROPOSAL.goalText,
  team: [
    {
      key: 'penny',
      kind: 'new',
      existingAgentId: null,
      name: 'Penny',
      role: 'Clerk',
      goal: 'Answer',
      rationale: '',
      isLead: true,
    },
  ],
  responsibilities: jobs.map((more, place) => ({
    ...job,
    key: `job-${place}`,
    kind: 'operational',
    accountableAgentKey: 'penny',
    requiredCapabilities: [],
    sourceRequirements: [],
    ...more,
  })),
});

/** A draft at its first revision; with a program, activated for it. */
export function addSetup(plan: ProgramRoomOperationalPlan, programId?: string): SetupRevisionRef {
  // The same proposal and plan serve as draft and as accepted version, so activation changes
  // nothing in the content.
  const content = { proposal: PROPOSAL, operationalPlan: plan, capabilityNotes: {} };
  const { id } = createProgramRoomSetup({ workspaceId, originalIntent: 'Answer my orders', ...content });
  const at = { workspaceId, setupId: id, expectedRevision: 1 };
  if (programId) {
    markProgramRoomSetupActivated({
      ...at,
      acceptedProposal: PROPOSAL,
      acceptedPlan: plan,
      result: { programId },
    });
  }
  // Fits wherever a setup revision is asked for, so tests spread it into their calls.
  return at;
}

/** The row of a connection, with no server behind it. */
export function addAccount(
  id: string,
  integrationId?: string,
  more: Partial<typeof connections.$inferInsert> = {},
) {
  // The cast skips the type check of the config; what the tests need from it is the integration
  // id.
  const config = { transport: 'stdio', command: 'none', integrationId } as unknown as ConnectionConfig;
  getDb()
    .insert(connections)
    .values({
      id,
      workspaceId,
      name: id,
      type: 'mcp',
      status: 'connected',
      config,
      createdAt: timestamp(),
      ...more,
    })
    .run();
  // Returning the id lets a test add the account in the middle of an expression.
  return id;
}

/**
 * The limits differ on purpose-sized steps: a review takes 20 items, an incremental scan 30, and a
 * full scan asks for 200 but is cut to the page size of 50.
 */
export const GMAIL_CONTRACT: ProgramWorkContract = {
  version: 1,
  unit: { singular: 'mail', plural: 'mails' },
  sourceKey: 'primary-inbox',
  sourceLabel: 'Gmail',
  sourceAdapter: {
    integrationId: 'google-workspace',
    searchTool: 'gmail_search',
    limitInputKey: 'maxResults',
    pageSizeMax: 50,
  },
  firstTask: { title: 'Review', prompt: 'Review the mail', maxItems: 20 },
  scanOptions: { incrementalMaxItems: 30, fullMaxItems: 200, incrementalPrompt: 'New', fullPrompt: 'All' },
  dispositions: [
    { key: 'answer', label: 'Answer', bucket: 'needs_user' },
    { key: 'noise', label: 'Noise', bucket: 'cleared' },
  ],
  capabilities: [],
};
