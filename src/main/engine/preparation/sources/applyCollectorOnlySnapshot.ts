/*
 * Rewrites a playbook copy in place so that its run only searches its assigned sources. The plan
 * is narrowed first, because the tools that remain in it then fill `requiredTools` and the
 * instructions. The texts, criteria and outputs are replaced whole, so nothing of their earlier
 * wording carries over.
 */
import { rfpSourceRole } from '#shared/rfp/index.ts';
import { readCompiledPlan, toolsOfStep, type PlanStep } from '../compiledPlan.ts';
import type { PlaybookCopy } from '../request.ts';
import { keepSteps } from './removeDiscoveryBranch.ts';
import { isReducerCollector, type CollectorTask } from './reservedTask.ts';
import { isApiDiscovery, isWebDiscovery, type ToolFamily } from './toolFamilies.ts';

/** Where a collector searches: the data sources, the public web, or both. */
export type SourceMode = 'api' | 'web' | 'mixed';

/**
 * Keyed by every `SourceMode`, so a new mode does not compile until it has a tool family.
 */
const ASSIGNED_TOOLS: Readonly<Record<SourceMode, ToolFamily>> = {
  api: isApiDiscovery,
  web: isWebDiscovery,
  mixed: (toolName) => isApiDiscovery(toolName) || isWebDiscovery(toolName),
};

/**
 * The boundary stands only in front, so word beginnings count: "Scoring" and "ranked" match,
 * "underscore" does not.
 */
const SPEAKS_OF_ASSESSMENT = /\b(assess|evaluat|judg|qualif|rank|scor|publish|publication)/i;

/**
 * Leaves only the search to a run whose findings another run assesses and publishes. False, and nothing is
 * changed, for every other scan.
 */
export function applyCollectorOnlySnapshot(
  playbook: PlaybookCopy,
  task: CollectorTask,
  mode: SourceMode,
): boolean {
  // Must stay ahead of every assignment, since the copy is changed in place and a false result
  // promises an untouched one.
  if (!isReducerCollector({ scanId: task.scanId, workspaceId: playbook.workspaceId })) return false;
  const { expectedSources } = task;
  // Sorted, so the same set of tools gives the same instructions whatever the order of the steps.
  const tools = narrowPlan(playbook, ASSIGNED_TOOLS[mode]).toSorted();
  playbook.name = collectorName(mode, expectedSources);
  playbook.description = `Collect source observations for ${expectedSources.join(', ')}. Relevance assessment and publication are handled by the unified reducer.`;
  playbook.instructions = collectorInstructions(expectedSources, tools);
  playbook.requiredTools = tools;
  playbook.successCriteria = [
    'The assigned source was searched and returned observations or an explicit coverage/failure receipt.',
  ];
  playbook.outputs = ['Persisted source observations and coverage receipts'];
  // Its last words are no digest.
  playbook.outputDestination = null;
  return true;
}

/** The tools that are left. */
function narrowPlan(playbook: PlaybookCopy, isAssigned: ToolFamily): string[] {
  const plan = readCompiledPlan(playbook.planData);
  // `planData` stays as it is here. The caller still rewrites the texts, with an empty tool list.
  if (!plan || plan.steps.length === 0) return [];
  const assignedTools = (step: PlanStep) => [...new Set(toolsOfStep(step).filter(isAssigned))];
  // A judgment step goes even if it has an assigned tool. Tools are collected from the step as it
  // was, before `collectorStep` narrows it.
  const steps = keepSteps(
    plan.steps,
    (step) => step.stepType !== 'judgment' && assignedTools(step).length > 0,
  ).map((step) => collectorStep(step, assignedTools(step)));

  // The old evidence may name steps that are gone, so it is taken out and built anew from those
  // that remain. If a search `a` and a judgment `b` come in, only `a` is required afterwards. With
  // no steps left, the field is missing altogether.
  const { outcomeEvidence: _, ...rest } = plan;
  playbook.planData = {
    ...rest,
    steps,
    ...(steps.length > 0 && { outcomeEvidence: { requiredRetrievalStepIds: steps.map(({ id }) => id) } }),
  };
  return [...new Set(steps.flatMap(toolsOfStep))];
}

function collectorStep(step: PlanStep, tools: string[]): PlanStep {
  const { toolName = '', title = '', goal = '', allowedTools } = step;
  // `tools` has at least one entry, as `narrowPlan` drops steps without any. With `tools` ['y',
  // 'z'], a step whose `toolName` is 'x' gets 'y', and one with 'z' keeps it. `allowedTools` is
  // narrowed only where the step had such a list. Title and goal are replaced together, even if
  // just one of them speaks of assessment.
  return {
    ...step,
    toolName: tools.includes(toolName) ? toolName : tools[0],
    ...(SPEAKS_OF_ASSESSMENT.test(`${title} ${goal}`) && {
      title: 'Search assigned procurement source',
      goal: 'Search the assigned source, save every returned bounded observation, and report continuation or coverage limits.',
    }),
    ...(allowedTools && { allowedTools: tools }),
    successCriteria: [],
  };
}

function collectorName(mode: SourceMode, sources: readonly string[]): string {
  if (mode === 'web') return 'Collect Public-Web RFP Sources';
  // One federal source is enough for the federal name, also in a mixed list.
  return sources.some((id) => rfpSourceRole(id) === 'federal')
    ? 'Collect Federal RFP Sources'
    : 'Collect State and Local RFP Sources';
}

/**
 * Without tools the second entry is false and is filtered out, so no sentence with an empty list
 * appears.
 */
const collectorInstructions = (sources: readonly string[], tools: readonly string[]): string =>
  [
    `Collect procurement notices from these sources only: ${sources.join(', ')}.`,
    tools.length > 0 && `Use only these tools: ${tools.join(', ')}.`,
    'Save every observation that a search returns, within the limits of the search, together with its coverage receipt: what was searched, whether more pages follow, and what failed.',
    'Do not judge whether a notice is relevant, do not leave any out, and publish nothing. Another run assesses and publishes the observations of all sources together.',
    'When a source cannot be searched, say so in its receipt and end. Never put another source in its place.',
  ]
    .filter(Boolean)
    .join('\n\n');
