/*
 * Validates a playbook first and then, if the budget permits, has a model look at it too. Each
 * outcome carries the full validation report; what differs is `critique` and whether `suggestions`
 * is there. Agent, shape and tools are resolved from the same input that was validated.
 */
import type { CheckedPlaybook, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { computeReportCost, withinBudget } from '#main/models/index.ts';
import { planCritic, type Critique, type PlaybookSuggestion } from '#main/plans/index.ts';
import { resolveAvailableTools, resolvePlaybookAgent } from './playbookAgent.ts';
import { resolveShape } from './playbookShape.ts';
import { validatePlaybook } from './validatePlaybook.ts';

export interface CritiquedReport extends PlaybookReport {
  /** Only when a model has read the playbook. */
  suggestions?: PlaybookSuggestion[];
  /**
   * `ran` tells the two forms apart: a reason exists only without a critique, a cost and a count
   * only with one.
   */
  critique:
    | { ran: false; skipped: Critique['skipped']; model?: string }
    | { ran: true; model: string | undefined; costUsd: number; issueCount: number };
}

/** What keeps the playbook from running, and while the month's budget allows it what a model would change. */
export async function critiquePlaybook(input: CheckedPlaybook): Promise<CritiquedReport> {
  const report = validatePlaybook(input);
  const { workspaceId } = input;
  // Leaves before the agent is looked up or a model is asked, so no model is named here.
  if (!withinBudget(workspaceId)) return { ...report, critique: { ran: false, skipped: 'budget' } };

  const agent = resolvePlaybookAgent(input);
  const {
    ran,
    skipped,
    model,
    issues,
    inputTokens = 0,
    outputTokens = 0,
  } = await planCritic.review({
    workspaceId,
    playbook: resolveShape(input),
    agent,
    availableTools: resolveAvailableTools(agent?.enabledSkills ?? null),
  });
  if (!ran) {
    return { ...report, critique: { ran, skipped, ...(model !== undefined && { model }) } };
  }
  // Without a model name there is no price to look up, and the cost counts as 0.
  const costUsd = model === undefined ? 0 : computeReportCost(model, inputTokens, outputTokens);
  return { ...report, suggestions: issues, critique: { ran, model, costUsd, issueCount: issues.length } };
}
