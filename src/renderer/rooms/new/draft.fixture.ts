/*
 * Sample plan for the tests beside it: one new teammate, who leads and answers for both jobs.
 */
import type { ProgramRoomOperationalPlan, ProgramRoomResponsibility } from '#shared/rooms/index.ts';

/**
 * The one source is of kind `unsupported`, so a test can drop it. The cadence is an interval
 * without a schedule, described in words that `CADENCES` lacks.
 */
const job: ProgramRoomResponsibility = {
  key: 'orders',
  kind: 'operational',
  title: 'Watch orders',
  purpose: 'Find the late ones',
  accountableAgentKey: 'new-mara',
  firstTask: 'List them',
  cadence: { mode: 'interval', description: 'Every evening' },
  requiredCapabilities: [],
  sourceRequirements: [
    { key: 'fax:1', label: 'Fax', kind: 'unsupported', integrationId: null, required: true, rationale: '' },
  ],
  successEvidence: ['A list'],
};

/**
 * The second job copies the first under its own key and kind, without sources.
 */
export const PLAN: ProgramRoomOperationalPlan = {
  goalText: 'Track orders',
  team: [
    {
      key: 'new-mara',
      kind: 'new',
      existingAgentId: null,
      name: 'Mara',
      role: 'Clerk',
      goal: 'No late orders',
      rationale: '',
      isLead: true,
    },
  ],
  responsibilities: [job, { ...job, key: 'room-health', kind: 'stewardship', sourceRequirements: [] }],
};
