/*
 * Builds complete proposals and jobs for tests, so that a test names only the fields it is about.
 */
import type { ProgramRoomProposal, ProposedResponsibility } from '#shared/rooms/index.ts';

export const proposedJob = (job: Partial<ProposedResponsibility> = {}): ProposedResponsibility => ({
  title: 'Find grants',
  purpose: 'Collect open grant programs',
  accountableAgent: 'Mara',
  requiredCapabilities: [],
  sourceRequirements: [],
  cadence: { mode: 'interval', description: 'Every weekday' },
  firstTask: 'List five open grants.',
  successEvidence: ['Each grant has a deadline'],
  ...job,
});

/**
 * Overrides replace whole fields and are not merged. The default job belongs to Mara, the only
 * crew member, so a test that passes another crew may have to pass matching responsibilities too.
 */
export const proposalOf = (fields: Partial<ProgramRoomProposal> = {}): ProgramRoomProposal => ({
  name: 'Grant Watch',
  roomHandle: '#grants',
  description: 'Watches grants.',
  goalText: 'No grant is missed.',
  guardrailsText: 'Never apply unasked.',
  crew: [{ name: 'Mara', role: 'finds grants', goal: 'Find the grants that fit.', rationale: '' }],
  existingAgents: [],
  responsibilities: [proposedJob()],
  criteriaGuideline: 'Grants over $5,000 matter.',
  firstWorkflowIntent: 'List five open grants.',
  ...fields,
});
