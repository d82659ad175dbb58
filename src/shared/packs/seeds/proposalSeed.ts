/*
 * Defines the playbook that turns one scoped request into a reviewed proposal draft, packaged as a
 * DOCX. The requirements take a single text input and name a file in the workspace as the result.
 * The plan is a chain of eight stages, made by one helper, in which each works on what the earlier
 * ones saved. Drafting comes in two parts, and review comes both before and after a single repair.
 */
import type { AuthoringRequirements } from '../../schemas/authoringRequirements.ts';
import type { SemanticOperationType } from '../../schemas/planVocabulary.ts';
import type { SemanticPlan } from '../../schemas/semanticPlan.ts';
import { inSequence, operation } from './seedBuilders.ts';

/** A workspace's proposal playbook is found by this name: never change it. */
export const RFP_PROPOSAL_WORKFLOW_NAME = 'Draft and Review RFP Proposal';

/**
 * The source and the required input share the id proposal_request, since the request that is typed
 * in is itself the source. Keep the two ids equal.
 */
export const RFP_PROPOSAL_AUTHORING_REQUIREMENTS: AuthoringRequirements = {
  cadence: { kind: 'manual' },
  sources: [
    { id: 'proposal_request', label: 'Scoped proposal request', kind: 'user_input', selectedByUser: false },
  ],
  output: { shape: 'file', destination: { kind: 'workspace' } },
  inputs: [
    {
      id: 'proposal_request',
      name: 'proposalRequest',
      type: 'text',
      label: 'Proposal request',
      required: true,
    },
  ],
  constraints: [
    'The result is a draft for human review only, never a submitted bid.',
    'Use only the solicitation material of this run and approved company evidence.',
    'A passing current review is required before packaging.',
  ],
  examples: [],
};

/**
 * The stage id also goes into the definition id: "review" becomes "rfp-proposal:review:v1", so
 * renaming a stage changes both. An empty result fails the run, as a proposal cannot go on without
 * one of its stages.
 */
const stage = (id: string, type: SemanticOperationType, title: string, goal: string) =>
  operation({ id, type, title, goal, onEmpty: 'fail', stageDefinitionId: `rfp-proposal:${id}:v1` });

/**
 * Repair happens once and does not loop. A draft accepted at the first review passes through
 * unchanged, and the final review may reuse that verdict. A repaired draft needs a new one,
 * because packaging takes only a draft whose current review passes.
 */
export const RFP_PROPOSAL_SEMANTIC_PLAN: SemanticPlan = {
  version: 'semantic-ir/0.1',
  archetype: 'evidence_document',
  title: 'Draft and Review RFP Proposal',
  objective: 'Prepare an evidence-grounded, independently reviewed proposal draft and an editable DOCX.',
  operations: inSequence([
    stage(
      'prepare_sources',
      'read_artifact',
      'Preparing sources',
      'Prepare the saved solicitation and the approved company evidence.',
    ),
    stage(
      'prepare_requirements',
      'aggregate',
      'Preparing requirements',
      'Extract requirements, deadlines, source locators, gaps and a response outline.',
    ),
    stage(
      'draft_response',
      'draft_artifact',
      'Drafting response',
      'Draft the first bounded part of the proposal from the saved outline and evidence.',
    ),
    stage(
      'complete_response',
      'draft_artifact',
      'Completing response',
      'Complete the remaining sections, forming revision one.',
    ),
    stage(
      'review',
      'verify',
      'Reviewing draft',
      'Review revision one against every mandatory requirement and saved source locator.',
    ),
    stage(
      'repair_once',
      'edit_artifact',
      'Repairing draft',
      "Apply the reviewer's issue list once, or pass an accepted draft through unchanged.",
    ),
    stage(
      'final_review',
      'verify',
      'Final review',
      'Review the repaired revision, or reuse the current verdict when the draft is unchanged.',
    ),
    stage(
      'package',
      'write_artifact',
      'Packaging proposal',
      'Package only a passing current draft as an editable DOCX for human review.',
    ),
  ]),
};
