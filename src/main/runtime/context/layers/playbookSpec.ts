/*
 * Renders the playbook of a task as a numbered list of steps for the prompt, in one of two forms.
 * A turn for a single step gets status tags and contracts on the steps, with tools and grounding
 * only for the current one. Any other turn gets the plain list to work through in order. Both
 * forms build on headline and aims, and an empty string means that the layer adds nothing.
 */
import { and, eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, playbooks } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ParsedStep } from '#shared/schemas/playbookStep.ts';
import { LAYER_CAPS } from '../limits.ts';
import type { PromptDraft } from './PromptDraft.ts';

/** As stored: older playbooks lack what later ones say of their steps. */
type StoredStep = Partial<ParsedStep>;

/** The steps of the playbook that the turn runs, and where the work stands. */
export function playbookSpecLayer({ request: { task }, budget }: PromptDraft): string {
  const { playbookId, workspaceId, compiledSteps = [] } = task;
  // A run's briefing holds the plan that it was prepared with, which may have fewer steps.
  if (!playbookId || (compiledSteps.length > 0 && !isGuidedStep(task))) return '';
  // The workspace is part of the condition, so the id of a playbook in another workspace finds no
  // row and the layer stays empty.
  const playbook = getDb()
    .select({ name: playbooks.name, steps: playbooks.steps })
    .from(playbooks)
    .where(and(eq(playbooks.id, playbookId), eq(playbooks.workspaceId, workspaceId)))
    .get();
  if (!playbook?.steps?.length) return '';
  const lines = isGuidedStep(task)
    ? playbook.steps.map((step, index) => guidedLine(step, index, task))
    : playbook.steps.map(openLine);
  const instruction = isGuidedStep(task)
    ? 'Work only on the step marked [CURRENT] or [RETRYING]. The others are there so that you know what comes before and after.'
    : 'Work through these steps in order.';
  return budget.fit(
    `# Playbook Spec — ${playbook.name}\n${instruction}\n${lines.join('\n')}`,
    LAYER_CAPS.tasks,
  );
}

/** A turn for one step of a playbook; a whole run ends with an answer of its own. */
const isGuidedStep = ({ type, currentStepIndex, auditAsTerminal }: AgentTask): boolean =>
  type === 'playbook-step' && currentStepIndex !== undefined && !auditAsTerminal;

function guidedLine(step: StoredStep, index: number, task: AgentTask): string {
  // Indexes count from 0 while the printed numbers count from 1: a currentStepIndex of 2 marks the
  // line that begins with "3.".
  const isCurrent = index === task.currentStepIndex;
  return (
    headline(step, index, statusTag(index, task), isCurrent) +
    contract(step) +
    (isCurrent ? grounding(step) : '') +
    aims(step)
  );
}

function openLine(step: StoredStep, index: number): string {
  // Only an explicit false asks for approval. An older step without the field gets no tag.
  const tag =
    step.autoApprove === false ? ' [requires approval — call `ask_user` after completing this phase]' : '';
  return headline(step, index, tag, true) + aims(step);
}

function headline(step: StoredStep, index: number, tag: string, showTools: boolean): string {
  const { name = '', description, inferredTools = [] } = step;
  const tools =
    showTools && inferredTools.length > 0 ? ` (suggested tools: ${inferredTools.join(', ')})` : '';
  return `${index + 1}. ${name}${description ? ` — ${description}` : ''}${tag}${tools}`;
}

/**
 * A stored 'met' or 'retrying' wins over the position of the step. Without stored statuses the
 * position decides: with currentStepIndex 2, the steps 1 and 2 are [MET], step 3 is [CURRENT] and
 * step 4 is [PENDING]. An earlier step with any other stored status is [PENDING], not [MET].
 */
function statusTag(index: number, { currentStepIndex = 0, stepGoalStatuses }: AgentTask): string {
  // The list may be missing or shorter than the steps. The entry is then undefined, and so is the
  // status below.
  const known = Array.isArray(stepGoalStatuses) ? (stepGoalStatuses[index] as unknown) : undefined;
  const status = isRecord(known) ? known.status : undefined;
  if (status === 'met') return ' [MET]';
  if (status === 'retrying') return ' [RETRYING]';
  if (index === currentStepIndex) return ' [CURRENT]';
  return status === undefined && index < currentStepIndex ? ' [MET]' : ' [PENDING]';
}

const sourceLabels = ({ dataSources = [] }: StoredStep): string =>
  dataSources.map(({ label, type }) => label || type).join(', ');

function contract(step: StoredStep): string {
  const { outputFormat, deliveryDestination } = step;
  const sources = sourceLabels(step);
  // Parts that are absent, and the values 'prose' and 'next_step', turn falsy here and are
  // filtered out. A step with the source "Sales" and the format "table" gives "[Data: Sales |
  // Format: table]", and one with nothing to tell gives no brackets at all.
  const parts = [
    sources && `Data: ${sources}`,
    outputFormat && outputFormat !== 'prose' && `Format: ${outputFormat}`,
    deliveryDestination && deliveryDestination !== 'next_step' && `Delivers to: ${deliveryDestination}`,
  ].filter(Boolean);
  return parts.length > 0 ? `\n   [${parts.join(' | ')}]` : '';
}

function grounding(step: StoredStep): string {
  const sources = sourceLabels(step);
  return sources
    ? `\n   GROUNDING: This step's data MUST come from: ${sources}. If any source is unreachable, report the failure — do not generate synthetic data.`
    : '';
}

function aims({ goal, acceptanceCriteria = [] }: StoredStep): string {
  const lines = [
    ...(goal?.trim() ? [`   Goal: ${goal.trim()}`] : []),
    ...(acceptanceCriteria.length > 0 ? ['   Acceptance criteria (verifier will check these):'] : []),
    ...acceptanceCriteria.map((criterion) => `     - ${criterion}`),
  ];
  // Each line brings its own line break in front, so the result can be appended straight to a
  // headline, and no aims leave no blank line.
  return lines.map((line) => `\n${line}`).join('');
}
