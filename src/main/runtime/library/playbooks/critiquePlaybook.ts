/*
 * Checks a playbook by rule and, if the budget allows, has a model suggest changes. The rule
 * report is made first and is part of every answer; the critique beside it says whether a model
 * ran, and why not otherwise. Agent, playbook shape and tools are resolved from the same input
 * before they go to the critic.
 */
import {
  planCritic,
  playbookChecks,
  type CheckedPlaybook,
  type PlaybookCritique,
  type PlaybookReport,
  type PlaybookSuggestion,
} from '#main/contracts/playbookChecks.ts';
import { computeReportCost, recordGenerationUsage, withinBudget } from '#main/models/index.ts';

export interface CritiquedReport extends PlaybookReport {
  /** Only when a model has read the playbook. */
  suggestions?: PlaybookSuggestion[];
  /**
   * Told apart by ran: the cost and the number of issues exist only when a model has run.
   */
  critique:
    | { ran: false; skipped: PlaybookCritique['skipped']; model?: string }
    | { ran: true; model: string | undefined; costUsd: number; issueCount: number };
}

/** What keeps the playbook from running, and while the month's budget allows it what a model would change. */
export async function critiquePlaybook(input: CheckedPlaybook): Promise<CritiquedReport> {
  const report = playbookChecks.validatePlaybook(input);
  const { workspaceId } = input;
  if (!withinBudget(workspaceId)) return { ...report, critique: { ran: false, skipped: 'budget' } };

  const agent = playbookChecks.resolvePlaybookAgent(input);
  const { ran, skipped, model, issues, inputTokens, outputTokens } = await planCritic.review({
    workspaceId,
    playbook: playbookChecks.resolvePlaybookShape(input),
    agent,
    availableTools: playbookChecks.resolveAvailableTools(agent?.enabledSkills ?? null),
  });
  if (!ran) {
    // The key is left out, not set to undefined, when the critic names no model.
    return { ...report, critique: { ran, skipped, ...(model !== undefined && { model }) } };
  }
  // Stays 0, with nothing recorded, unless the model and both token counts are known. A count of 0
  // is known, hence the comparison with undefined.
  let costUsd = 0;
  if (model !== undefined && inputTokens !== undefined && outputTokens !== undefined) {
    costUsd = computeReportCost(model, inputTokens, outputTokens);
    recordGenerationUsage(workspaceId, model, inputTokens, outputTokens, 'plan_critique');
  }
  return { ...report, suggestions: issues, critique: { ran, model, costUsd, issueCount: issues.length } };
}
