/*
 * Drafts a skill with two model calls and reports progress as a stream of events. The owner's
 * intent goes into the first call, which gives a profile; intent and profile then go into the
 * second, which gives the instructions body. The calls cannot be swapped or run side by side,
 * because the second message contains the first result. Each call is framed by an event before it
 * and one with its result after it. The results leave only through these events, and no skill row
 * is written here.
 */
import { draftWithModel, modelForDrafts } from '#main/models/index.ts';
import type { DraftIntent } from '#shared/schemas/guideline.ts';
import { SkillInstructionsSchema, SkillProfileSchema, type SkillProfile } from '#shared/schemas/skill.ts';
import { describeWorkspaceResources } from '#main/lib/index.ts';

/**
 * The keys and the allowed values named here have to agree with SkillProfileSchema, which is
 * handed over with the same call. A change to one needs the same change in the other.
 */
const PROMPT = `You are a skill designer. A skill is a reusable capability package: instructions that are injected into an AI agent's context when they are relevant to its task. Design the profile (the metadata) of the skill that the owner describes. Its instructions are written later.

Return ONLY valid JSON matching this schema:
{
  "name": string,            // kebab-case, gerund form where possible
  "description": string,     // one sentence: what the skill does and when to use it
  "category": "general" | "writing" | "analysis" | "coding" | "research" | "communication" | "data" | "custom",
  "activationMode": "always" | "when_relevant"
}

# Rules (from the authoring rubric)

1. Name
   - Kebab-case in gerund form: "analyzing-sap-access-requests", "drafting-exec-summaries", "reconciling-intercompany-balances". A noun form such as "exec-summary-drafter" is allowed.
   - Never a generic label: "helper", "utils", "skill-1".
   - Named for discovery: use the specific nouns of the owner's own terms.
2. Description
   - Exactly one sentence that says both what the skill does and when to use it.
   - Start with an active verb, and name the domain or data source that the intent implies.
   - Never "helps with", "assists with" or "enables better".
3. Category: the one that fits best; "general" only when nothing else fits.
4. Activation mode: "when_relevant" by default; "always" only for identity or safety-rail skills that every task needs.

# Weak profile (do not imitate)

{"name": "access-helper", "description": "Helps with access requests.", "category": "general", "activationMode": "always"}

# Strong profile (the model to follow)

{"name": "analyzing-sap-access-requests", "description": "Checks SAP access requests for segregation-of-duties conflicts and missing approvals whenever a request is to be approved or rejected.", "category": "analysis", "activationMode": "when_relevant"}

Return ONLY valid JSON, no markdown fences, no commentary.`;

/**
 * Opens the second prompt. It names three sources: profile and request arrive in the user message,
 * the workspace context in the system prompt.
 */
const ROLE = `You are a skill author. A skill is a reusable capability package: instructions that are injected into an AI agent's context when they are relevant to its task. From the skill's profile, the owner's request and the workspace context, write the skill's full instructions body as markdown.`;

/**
 * The single key has to match what SkillInstructionsSchema yields, since draftSkill destructures
 * `instructions` from the result. The rule on workspace terms says "when there is one" because the
 * resources section can be absent.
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

/**
 * A full run yields the four phases in this order, once each. Only the two ready phases carry
 * data, so a consumer has to narrow on `phase` before it reads `profile` or `instructions`.
 */
export type SkillDraftEvent =
  | { phase: 'generating-profile' }
  | { phase: 'profile-ready'; profile: SkillProfile }
  | { phase: 'generating-instructions' }
  | { phase: 'instructions-ready'; instructions: string };

/** Designs a skill from the owner's words: first what it is, then what it says. Nothing is stored. */
export async function* draftSkill(
  { workspaceId, intent }: DraftIntent,
  signal?: AbortSignal,
): AsyncGenerator<SkillDraftEvent> {
  // Shared by both calls, so they use the same model and the same abort signal. As this is a
  // generator, nothing here runs until the consumer asks for the first event, and a failure to
  // find a model surfaces there too.
  const call = { workspaceId, model: modelForDrafts(workspaceId), signal };
  yield { phase: 'generating-profile' };
  // A rejection here ends the stream by throwing to the consumer; there is no event for failure.
  const profile = await draftWithModel({
    ...call,
    systemPrompt: buildSkillPhase1Prompt(),
    userMessage: intent,
    schema: SkillProfileSchema,
  });
  // Handed out before the second call starts, so the consumer has the profile even if writing the
  // instructions fails. A consumer that stops reading here never triggers that call.
  yield { phase: 'profile-ready', profile };
  yield { phase: 'generating-instructions' };
  // The resources are described only now, so they reflect the workspace after the profile is done.
  // The intent goes along with the profile because one sentence of description may drop details
  // that the owner gave.
  const { instructions } = await draftWithModel({
    ...call,
    systemPrompt: buildSkillPhase2Prompt(describeWorkspaceResources(workspaceId)),
    userMessage: `# What the owner asked for\n\n${intent}\n\n# The skill's profile\n\n${JSON.stringify(profile, null, 2)}`,
    schema: SkillInstructionsSchema,
  });
  yield { phase: 'instructions-ready', instructions };
}

/** How a model is told to write the instructions of a skill that it has designed. */
function buildSkillPhase2Prompt(workspaceContext: string | null | undefined): string {
  // An empty description counts as none: the spread below then adds nothing, not even a heading.
  const resources = workspaceContext ? [`## Available Workspace Resources\n\n${workspaceContext}`] : [];
  // With context "A" the order is role, resources heading with "A", rules; without it, the rules
  // follow the role directly.
  return [ROLE, ...resources, RULES].join('\n\n');
}

/** How a model is told to design what a skill is. */
const buildSkillPhase1Prompt = (): string => PROMPT;
