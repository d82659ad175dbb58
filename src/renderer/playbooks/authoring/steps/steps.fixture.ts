/*
 * Builds plan steps, step records and tracks for tests, each from defaults that the caller
 * overrides with the fields that matter.
 */
import { vi } from 'vitest';
import { AuthoringStepStateRecordSchema } from '#shared/schemas/authoringStepState.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { JobStepTrack } from '../stepTrack.ts';

export const card = (key: string, more: Partial<PlanStepView> = {}): PlanStepView => ({
  key,
  label: `Do ${key}`,
  status: 'planned',
  origin: 'validated',
  dependsOn: [],
  ...more,
});

/**
 * Runs through the schema, so invalid overrides throw. `physical` is merged into the default
 * snapshot, whereas a `physicalStepSnapshot` inside `more` replaces it whole, because `more` is
 * spread last.
 */
export const row = (stepId: string, more: object = {}, physical: object = {}) =>
  AuthoringStepStateRecordSchema.parse({
    authoringSessionId: 's',
    stepId,
    ordinal: 0,
    state: 'proposed',
    proposedBy: 'planner_agent',
    physicalStepSnapshot: {
      id: stepId,
      goal: stepId,
      stepType: 'tool_call',
      actionType: 'query',
      toolName: 'search',
      riskLevel: 'low',
      approvalRequired: false,
      ...physical,
    },
    ...more,
  });

/**
 * Sets and mocks are created anew on each call, so recorded calls do not leak from one track to
 * the next. Pass a mock in `more` to hold a reference to it.
 */
export const trackWith = (more: Partial<JobStepTrack> = {}): JobStepTrack => ({
  mode: 'test',
  steps: [],
  testingInFlight: new Set(),
  needsConfirmFor: new Set(),
  sampleInputs: [],
  compilationErrors: [],
  latestFailures: [],
  isTestable: true,
  onTestStep: vi.fn(),
  onTestGraphPrefix: vi.fn(),
  onAcknowledgeSkip: vi.fn(),
  onAcceptRepair: vi.fn(),
  onDeclineRepair: vi.fn(),
  onFixInChat: vi.fn(),
  onFixStepFailure: vi.fn(),
  onAlternativeApplied: vi.fn(),
  onRequestConfirm: vi.fn(),
  onCancelConfirm: vi.fn(),
  onRemoveStep: vi.fn(),
  isRepairPending: false,
  repairTargetStepId: null,
  alternativesSessionId: 's',
  alternativesWorkspaceId: 'w',
  alternativesRevision: 4,
  pendingAlternativesStepId: null,
  onClearPendingAlternatives: vi.fn(),
  compileAgentManaged: true,
  sessionPromoted: false,
  pendingFocusedStepId: null,
  onClearPendingFocusedStepId: vi.fn(),
  ...more,
});
