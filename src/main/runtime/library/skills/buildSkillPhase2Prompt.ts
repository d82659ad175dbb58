/**
 * Puts together the system prompt that asks a model for a skill's instructions body. The role
 * comes first, then a section on the workspace's resources if there is any context, then the rules
 * with the output schema and the examples. It keeps no state and calls no model, so the same
 * context gives the same prompt.
 */
const ROLE = `You are a skill author. A skill is a reusable capability package: instructions that are injected into an AI agent's context when they are relevant to its task. From the skill's profile, the owner's request and the workspace context, write the skill's full instructions body as markdown.`;

/**
 * The whole literal is sent as it stands, so a note placed inside it would reach the model. The
 * markdown travels as one string in a JSON object, which is why the demand for bare JSON opens the
 * text and closes it.
 */
const RULES = `Return ONLY valid JSON matching this schema:
{
  "instructions": string     // the full markdown body
}

# Rules (from the authoring rubric; follow them strictly)

1. Length and structure
   - Keep the body under about 400 lines. Shorter is better.
   - Begin with a "Quick start" or "When to use" section of 2 to 4 lines.
   - Use "##" headings, so that the agent can skim. In a long skill, put a table of contents after the opening section.
2. Content
   - Every instruction is specific and mechanically checkable. Delete what cannot be checked, such as "be thorough".
   - Match freedom to fragility: loose prose for tasks of judgment; exact commands or field-by-field checklists for fragile or compliance tasks.
   - Give a one-line reason for every rule that is not obvious.
   - One term per concept. Do not explain common concepts.
   - At least one concrete example when the skill has a style or formatting side.
   - Time-bound rules stand only under a "## Legacy" section.
   - Name connections, data sources and other things of the workspace with the terms of the resources section, when there is one.
3. The body is not a general tutorial, not a list of aspirations and not a restatement of the description.

# Weak body (do not imitate)

"Review access requests carefully. Make sure that everything is correct, and be thorough. Ask if something is unclear."

# Strong body (the model to follow)

## When to use
For every SAP access request that is waiting for a decision. One request at a time.

## Checks (run in order)
1. **Requester is active.** The employee record shows an active contract. Otherwise reject: accounts of people who left are the most common finding.
2. **Roles fit the job.** Every requested role is in the role matrix for the requester's position. Exception: project roles with an end date within 90 days.
3. **No segregation-of-duties conflict.** Compare the requested roles with those that the person holds. On a conflict, name both roles.
4. **Approvals are complete.** The line manager and the data owner have both approved. Reason: the data owner answers to the auditor.

## Output format
For each request: request id, requester, requested roles, result of each check, and one recommended action: approve, approve-with-conditions, reject or escalate.

Return ONLY valid JSON, no markdown fences, no commentary.`;

/** How a model is told to write the instructions of a skill that it has designed. */
export function buildSkillPhase2Prompt(workspaceContext: string | null | undefined): string {
  // Null, undefined and an empty string all give an empty array, so no heading stands over
  // nothing.
  const resources = workspaceContext ? [`## Available Workspace Resources\n\n${workspaceContext}`] : [];
  // One blank line separates the parts: three parts with context, two without. RULES stays last so
  // that the prompt ends on the demand for bare JSON.
  return [ROLE, ...resources, RULES].join('\n\n');
}
