/*
 * Builds the requirements and the plan for QuickBooks report playbooks, which read reports with
 * one tool and write a document from them. Callers supply the texts and the tool, while the
 * read-only constraints and the two steps stay the same for each report. Use both builders with
 * the same primaryTool, so that the declared source and the reading step agree.
 */
import type { AuthoringRequirements } from '../../schemas/authoringRequirements.ts';
import type { SemanticPlan } from '../../schemas/semanticPlan.ts';
import { inSequence, operation, type Schedule } from './seedBuilders.ts';

export interface QbRequirementsOptions {
  /**
   * Leave it out for a playbook that is started by hand; when given, its fields stand beside kind
   * "schedule" in the cadence.
   */
  scheduled?: Schedule;
  primaryTool: string;
  /**
   * Names the document in the workspace that the output goes to.
   */
  docLabel: string;
  periodLabel: string;
}

export const qbRequirements = ({
  scheduled,
  primaryTool,
  docLabel,
  periodLabel,
}: QbRequirementsOptions): AuthoringRequirements => ({
  cadence: scheduled ? { kind: 'schedule', ...scheduled } : { kind: 'manual' },
  sources: [
    { id: 'qbo', label: 'QuickBooks Online', kind: 'mcp_tool', toolName: primaryTool, selectedByUser: true },
  ],
  window: { kind: 'none' },
  output: { shape: 'artifact', destination: { kind: 'workspace', target: docLabel } },
  // Also on a schedule: an unattended run cannot ask for the period.
  inputs: [{ id: 'period', name: 'period', type: 'text', label: periodLabel, required: false }],
  constraints: [
    'Read-only: never create, modify or delete anything in QuickBooks.',
    'Never invent an account, customer, vendor or figure; cite only values that the reports returned.',
  ],
  examples: [],
});

export interface QbPlanOptions {
  title: string;
  objective: string;
  readGoal: string;
  draftGoal: string;
  primaryTool: string;
}

/**
 * The reading step refers to its source as "qbo", the id that qbRequirements gives it, so the two
 * must change together.
 */
export const qbPlan = ({
  title,
  objective,
  readGoal,
  draftGoal,
  primaryTool,
}: QbPlanOptions): SemanticPlan => ({
  version: 'semantic-ir/0.1',
  archetype: 'single_call_delivery',
  title,
  objective,
  operations: inSequence([
    operation({
      id: 'op_read',
      type: 'fetch_records',
      title: 'Read the QuickBooks reports',
      goal: readGoal,
      sourceRefs: ['qbo'],
      inferredTools: [primaryTool],
      outputContract: { produces: 'records' },
    }),
    operation({
      id: 'op_draft',
      type: 'draft_artifact',
      title: 'Write the report document',
      goal: draftGoal,
      outputContract: { produces: 'artifact' },
      onEmpty: 'skip_downstream',
    }),
  ]),
});
