/*
 * Turns an owner's intent into one guideline draft by having a model write it, and reports this in
 * two steps. The generator picks a model for the workspace, yields 'generating', sends the fixed
 * prompt as system message with the intent as user message, and yields 'ready' with the parsed
 * reply. Nothing runs until the first next(), and the model is called only when the caller asks
 * for the second event. A failure ends the iteration with a rejection, not with an event of its
 * own.
 */
import { draftWithModel, modelForDrafts, type TaskKind } from '#main/models/index.ts';
import { GuidelineDraftSchema, type DraftIntent, type GuidelineDraft } from '#shared/schemas/guideline.ts';

/**
 * The reply is read with GuidelineDraftSchema, not with the shape written here, so a field changed
 * in one has to be changed in the other. The doubled backslashes in the strong examples matter: in
 * a template literal they leave the two characters of a JSON escape, which keeps each example
 * valid JSON on one line. A single backslash would put a real line break inside a JSON string.
 */
const PROMPT = `You are a guideline author. A guideline is a single standing rule that is injected into an AI agent's context on every task that it matches. From the owner's intent, write exactly one guideline.

Return ONLY valid JSON matching this schema:
{
  "name": string,            // kebab-case, specific enough to retrieve later
  "rule": string,            // the full rule body; multi-line markdown with numbered sub-points is allowed
  "activationMode": "always" | "when_relevant"
}

# Rules (from the authoring rubric; follow them strictly)

1. One rule per guideline.
   - When the intent joins two concerns ("and also ..."), keep the most important one, and say in the rule body that the others belong in separate guidelines.
   - Never combine tone rules with data rules, or safety rules with formatting rules.
2. Name: kebab-case, specific enough for semantic search, in the owner's own terms.
   - Good: "sap-access-sod-enforcement", "flash-report-distribution", "po-accrual-documentation".
   - Bad, because generic: "important-rule", "policy-1", "rule-about-data".
3. Rule body:
   - Specific and mechanically checkable. "Be careful with X" and "be professional" are rejected.
   - A one-clause "Why:" for every constraint that is not obvious.
   - No time-sensitive content. Dated exceptions stand only in a sub-section labelled "Legacy".
   - One word per concept: do not alternate between synonyms.
   - Numbered sub-points on lines of their own when one concern has several parts.
   - Use common concepts (SOX, SOD, SLA) without explaining them.
4. Activation mode: "when_relevant" by default. "always" only for identity and safety-rail rules that every task needs (never expose credentials, never fabricate data, always cite sources).

# Weak example (do not imitate)

{"name": "customer-data-rule", "rule": "Be careful when handling customer data and always act professionally.", "activationMode": "always"}

Nothing in it can be checked, the name says nothing, and most tasks do not need it.

# Strong examples (models to follow)

{"name": "sap-access-sod-enforcement", "rule": "Never recommend approving an SAP access request that gives one person both sides of a segregation-of-duties conflict.\\nWhy: one person could create and pay the same vendor.\\n1. Compare the requested roles with the roles that the person already holds.\\n2. On a conflict, recommend rejection and name both roles.\\n3. Exception: recommend approval only when a compensating control is documented in the request and the controller has signed it off.", "activationMode": "when_relevant"}

{"name": "flash-report-distribution", "rule": "Every weekly flash report meets this standard before it is sent:\\n1. It goes out by Monday 10:00.\\n2. Each KPI carries a traffic light: green within 2% of plan, amber within 5%, red beyond that.\\n3. Every number names the report or query that it comes from.\\n4. It goes to the leadership distribution list only.\\nWhy: decisions are taken from this report without anyone checking it again.", "activationMode": "when_relevant"}

Return ONLY valid JSON, no markdown fences, no commentary.`;

/**
 * Told apart by phase: the draft can be read only once that is 'ready'.
 */
export type GuidelineDraftEvent = { phase: 'generating' } | { phase: 'ready'; draft: GuidelineDraft };

/** Drafts one guideline from the owner's words. Nothing is stored. */
export async function* draftGuideline(
  { workspaceId, intent }: DraftIntent,
  signal?: AbortSignal,
  task?: TaskKind,
): AsyncGenerator<GuidelineDraftEvent> {
  // Stands before the first yield, so that without a usable key the first next() rejects and the
  // caller never sees 'generating'.
  const model = modelForDrafts(workspaceId, task);
  yield { phase: 'generating' };
  // The signal is handed on, so an abort during this wait rejects the pending next() and drops the
  // request. The prompt builder is a const further down, which works because this body runs only
  // after the module has loaded.
  const draft = await draftWithModel({
    workspaceId,
    model,
    task,
    systemPrompt: buildGuidelinePrompt(),
    userMessage: intent,
    schema: GuidelineDraftSchema,
    signal,
  });
  yield { phase: 'ready', draft };
}

/** How a model is told to draft a guideline. */
const buildGuidelinePrompt = (): string => PROMPT;
