/*
 * Fits a playbook copy to the sources of one scan task, in two stages. The first takes out the
 * kind of discovery that the task does not include and adds an instruction that says so; a mixed
 * task skips it. The second applies only to collectors whose findings a reducer takes over, and
 * cuts the copy down to searching. It replaces name, description and instructions, so for such a
 * run the texts of the first stage do not last.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { FEDERAL_SCORING_TITLE, SLED_SCORING_TITLE } from '#shared/packs/texts/rfpTexts.ts';
import { rfpSourceRole } from '#shared/rfp/index.ts';
import { readCompiledPlan, toolsOfStep, type PlanStep } from '../compiledPlan.ts';
import type { PlaybookCopy, RunPreparationRequest } from '../request.ts';
import { keepSteps, removeDiscoveryBranch } from './removeDiscoveryBranch.ts';
import { reservedTask, type CollectorTask, isReducerCollector } from './reservedTask.ts';
import { isApiDiscovery, isWebDiscovery, type ToolFamily } from './toolFamilies.ts';

/**
 * Says which tools a collector step may keep in each mode; `narrowPlan` drops a step that has none
 * of them.
 */
const ASSIGNED_TOOLS: Readonly<Record<SourceMode, ToolFamily>> = {
  api: isApiDiscovery,
  web: isWebDiscovery,
  mixed: (toolName) => isApiDiscovery(toolName) || isWebDiscovery(toolName),
};

/**
 * Matches beginnings of words in any case, so "Evaluate", "qualified" and "Publishing" all count.
 */
const SPEAKS_OF_ASSESSMENT = /\b(assess|evaluat|judg|qualif|rank|scor|publish|publication)/i;
export const PUBLIC_WEB = 'public-web';

export interface WorkerSourceScope {
  task: CollectorTask;
  mode: SourceMode;
  /** The run only collects. */
  collectorSnapshot: boolean;
}

/** Cuts the copy down to the sources of the scan's task that the run carries out; null for every other run. */
export function prepareRfpWorkerSourceScope(
  request: RunPreparationRequest,
  playbook: PlaybookCopy,
): WorkerSourceScope | null {
  const task = reservedTask(request);
  if (!task) return null;
  const apiSources = task.expectedSources.filter((source) => source !== PUBLIC_WEB);
  const searchesWeb = task.expectedSources.includes(PUBLIC_WEB);
  // ['public-web'] gives 'web', ['highergov.api'] gives 'api', and both together give 'mixed'. An
  // empty list gives 'api' too, since it does not name the web.
  const mode = !searchesWeb ? 'api' : apiSources.length > 0 ? 'mixed' : 'web';
  // Both are done: the steps leave the plan, and the instruction tells the agent not to call those
  // tools on its own.
  if (mode === 'api') {
    removeDiscoveryBranch(playbook, isWebDiscovery);
    addInstruction(
      playbook,
      `Runtime source assignment: search only ${apiSources.join(', ')}. Do not call web_search, fetch_web, or resolve_procurement_domains in this worker; public-web discovery has its own run.`,
    );
  } else if (mode === 'web') {
    removeDiscoveryBranch(playbook, isApiDiscovery);
    playbook.name = 'Search Public-Web RFPs';
    playbook.description = 'Search public procurement pages outside the structured HigherGov source.';
    addInstruction(
      playbook,
      'Runtime source assignment: search public-web procurement sources only. Do not call search_rfps; HigherGov discovery has its own run. Keep to the bounded web-search plan and retain only pages that show procurement intent.',
    );
  }
  // Has to come last, because it replaces the instructions that `addInstruction` has just
  // extended. In the other order a collector would keep the added paragraph.
  return { task, mode, collectorSnapshot: applyCollectorOnlySnapshot(playbook, task, mode) };
}

/** Where a collector searches: the data sources, the public web, or both. */
type SourceMode = 'api' | 'web' | 'mixed';

/**
 * Leaves only the search to a run whose findings another run assesses and publishes. False, and nothing is
 * changed, for every other scan.
 */
function applyCollectorOnlySnapshot(playbook: PlaybookCopy, task: CollectorTask, mode: SourceMode): boolean {
  // Past this point every path changes the copy and returns true, also when the plan can't be
  // read.
  if (!isReducerCollector({ scanId: task.scanId, workspaceId: playbook.workspaceId })) return false;
  const { expectedSources } = task;
  // The narrowed plan is the one source for `requiredTools` and `allowedToolNames`, so both hold
  // the same sorted list.
  const tools = narrowPlan(playbook, ASSIGNED_TOOLS[mode]).toSorted();
  playbook.name = collectorName(mode, expectedSources);
  playbook.description = `Collect source observations for ${expectedSources.join(', ')}. Relevance assessment and publication are handled by the unified reducer.`;
  playbook.instructions = collectorInstructions(expectedSources, mode);
  playbook.requiredTools = tools;
  const excludeContextIds = scoringGuidelines(playbook.workspaceId);
  // The spread keeps the other settings, such as the `inputs` that `isRoomJob` reads. The two
  // named fields are replaced, not merged with earlier values.
  playbook.taskConfig = { ...playbook.taskConfig, allowedToolNames: tools, excludeContextIds };
  playbook.successCriteria = [
    'The assigned source was searched and returned observations or an explicit coverage/failure receipt.',
  ];
  playbook.outputs = ['Persisted source observations and coverage receipts'];
  // Its last words are no digest.
  playbook.outputDestination = null;
  return true;
}

/** They are long, and a collector judges nothing. */
const scoringGuidelines = (workspaceId: string): string[] =>
  getDb()
    .select({ id: knowledgeDocs.id })
    .from(knowledgeDocs)
    .where(
      and(
        eq(knowledgeDocs.workspaceId, workspaceId),
        inArray(knowledgeDocs.title, [FEDERAL_SCORING_TITLE, SLED_SCORING_TITLE]),
      ),
    )
    .all()
    .map(({ id }) => id);

/** The tools that are left. */
function narrowPlan(playbook: PlaybookCopy, isAssigned: ToolFamily): string[] {
  // Returns early without touching `planData` if there is no plan or it has no steps; the
  // collector's tool lists are empty then.
  const plan = readCompiledPlan(playbook.planData);
  if (!plan || plan.steps.length === 0) return [];
  // One tool may appear in a step more than once, hence the set. It keeps first occurrences in
  // order, which matters because `collectorStep` may fall back on the first.
  const assignedTools = (step: PlanStep) => [...new Set(toolsOfStep(step).filter(isAssigned))];
  const steps = keepSteps(
    plan.steps,
    (step) => step.stepType !== 'judgment' && assignedTools(step).length > 0,
  ).map((step) => collectorStep(step, assignedTools(step)));

  // Evidence is tied to step ids, and a required step that was dropped could never deliver it. So
  // the old entry is left out and each remaining step becomes required. For three steps of which
  // one is a judgment and two search, the list holds the two.
  const { outcomeEvidence: _, ...rest } = plan;
  playbook.planData = {
    ...rest,
    steps,
    ...(steps.length > 0 && { outcomeEvidence: { requiredRetrievalStepIds: steps.map(({ id }) => id) } }),
  };
  // Taken from the narrowed steps, not the original ones, so tools that were cut do not come back
  // through this list.
  return [...new Set(steps.flatMap(toolsOfStep))];
}

/**
 * Returns a new step and leaves the given one alone. Its own success criteria are emptied, as the
 * playbook's single criterion takes their place. A main tool outside the assigned ones is swapped
 * for the first assigned tool, which is there because steps without any were filtered out before.
 */
function collectorStep(step: PlanStep, tools: string[]): PlanStep {
  const { toolName = '', title = '', goal = '', allowedTools } = step;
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

/**
 * The mode is asked first, so a web collector gets its name without a look at the roles. A mixed
 * one is named after its data sources: one federal source makes it federal.
 */
function collectorName(mode: SourceMode, sources: readonly string[]): string {
  if (mode === 'web') return 'Collect Public-Web RFP Sources';
  return sources.some((id) => rfpSourceRole(id) === 'federal')
    ? 'Collect Federal RFP Sources'
    : 'Collect State and Local RFP Sources';
}

/**
 * The wording differs by mode because a data source matches every word, so a long query finds less
 * there, while a web search gains from a fuller phrase.
 */
const QUERIES: Readonly<Record<SourceMode, string>> = {
  api: 'Each query is one common word for what the owner sells, since every word of it must match.',
  web: 'Each query names one thing that the owner sells, such as "school signs request for proposals Texas".',
  mixed:
    'A query for the data sources is one common word for what the owner sells; one for the web names it with "request for proposals".',
};

/**
 * Names the sources but no tools; the limits on those are set through `taskConfig` and the
 * narrowed steps.
 */
const collectorInstructions = (sources: readonly string[], mode: SourceMode): string =>
  [
    `Collect procurement notices from these sources only: ${sources.join(', ')}.`,
    `Make three to five searches, all in one answer. ${QUERIES[mode]}`,
    'Whatever a search returns is saved by itself. Do not judge, list or publish it: another run does that for all sources together. Your work ends with the searches.',
  ].join('\n\n');

/**
 * Appends and never replaces, so calls add up in their order. Null instructions count as empty
 * text, and the result then begins with the blank line.
 */
export function addInstruction(playbook: PlaybookCopy, instruction: string): void {
  playbook.instructions = `${playbook.instructions ?? ''}\n\n${instruction}`;
}
