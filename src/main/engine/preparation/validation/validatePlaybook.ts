/*
 * Joins the checks of agent, tools and content into one report. All of them work on the same
 * resolved shape, and the tool check also uses a survey of the workspace that callers may pass in.
 */
import type { CheckedPlaybook, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import type { PlaybookCopy } from '../request.ts';
import { surveyTools, type ToolSurvey } from '../toolSurvey.ts';
import { auditTools } from './auditTools.ts';
import { contentIssues } from './contentIssues.ts';
import { resolveAgent } from './playbookAgent.ts';
import { resolveShape } from './playbookShape.ts';

/** Whether a playbook can run. A copy in memory counts in place of the stored one. */
export function validatePlaybook(
  input: CheckedPlaybook,
  snapshot?: PlaybookCopy,
  survey: ToolSurvey = surveyTools(input.workspaceId),
): PlaybookReport {
  const shape = resolveShape(input, snapshot);
  const { agent, issue } = resolveAgent(shape);
  // A draft has no id, so the tool check gets undefined for it.
  const tools = auditTools(shape, survey, 'playbookId' in input ? input.playbookId : undefined);
  const issues = [...(issue ? [issue] : []), ...tools.issues, ...contentIssues(shape)];
  // Groups without issues are absent from the result, hence the empty defaults. Within a group the
  // order stays agent, tools, content.
  const {
    error: errors = [],
    warning: warnings = [],
    info = [],
  } = Object.groupBy(issues, ({ severity }) => severity);
  // Warnings and info don't keep a playbook from running.
  return {
    ok: errors.length === 0,
    errors,
    warnings,
    info,
    agent: agent ? { id: agent.id, name: agent.name } : null,
    toolAudit: { resolved: tools.resolved },
    connectionHealth: {
      connections: survey.connections.map(({ id, name, status }) => ({ id, name, status })),
    },
  };
}
