/*
 * Fills inputs that a plan's steps still leave free, using the goal text, the run inputs and the
 * playbook name. A first pass makes fixed guesses for a few tools: a recipient, a key field and a
 * templated stream name. A second pass looks at the fields that the tool catalog declares as
 * required and tries the rule table on them. Each fill replaces the plan with a new copy that
 * later fills build on, and a slot that is already taken is left as it is.
 */
import type { ToolCatalog } from '#main/plans/index.ts';
import { isEmailAddress } from '#shared/emailAddresses.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import {
  composeValueFromTemplate,
  deriveStaticInput,
  goalOf,
  isSlotTaken,
  type DerivationSource,
  type PrefillContext,
} from './staticInputs.ts';

// No row names the date: a weekly playbook would carry the day of its compile for ever.
const PREFILL_RULES = [
  { toolName: 'filter_unseen', field: 'stream', template: '${playbookSlug}' },
  { toolName: 'mark_seen', field: 'stream', template: '${playbookSlug}' },
];

/**
 * Matches whole words only: "new links" counts, "jobless" does not.
 */
const HINTS_AT_URLS = /\b(?:urls?|links?|jobs?|postings?)\b/i;
/**
 * Tested on the words before an address, joined by single spaces, so the cue must stand right
 * before it. "mail a summary to" and "mail me at" match. "messages sent to" does not, because
 * there the address belongs to mail that already exists.
 */
const NAMES_A_RECIPIENT = /(?:^| )(?:(?<!sent |addressed )to|(?:e-?)?mail|send|notify|(?:me|us)(?: at)?)$/i;

interface Derivation {
  source: DerivationSource;
  description: string;
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

function fromRunInput(
  { runInputs }: PrefillContext,
  other: string,
  description: string,
): Derivation | undefined {
  // A value that is blank or no string is passed over. Only the key is returned; deriveStaticInput
  // reads the value itself later.
  const key = ['recipient_email', other].find((name) => isFilled(runInputs[name]));
  return key ? { source: { kind: 'run_input', key }, description } : undefined;
}

function collectionFromGoal(ctx: PrefillContext): Derivation | undefined {
  // Joins the last two words: "Track new remote jobs" gives "remote_jobs". A goal without a single
  // a-z letter or digit gives an empty name, and so no derivation.
  const value = goalOf(ctx)
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .slice(-2)
    .join('_');
  const description = 'Use a collection named after the goal noun.';
  return value ? { source: { kind: 'literal', value }, description } : undefined;
}

/**
 * Several rules may serve the same field, and their order is their priority. For gmail_send this
 * means recipient_email, then recipient, then email.
 */
const RULES: { toolName: string; field: string; derive: (ctx: PrefillContext) => Derivation | undefined }[] =
  [
    {
      toolName: 'gmail_send',
      field: 'to',
      derive: (ctx) => fromRunInput(ctx, 'recipient', 'Use the recipient from your run inputs.'),
    },
    {
      toolName: 'gmail_send',
      field: 'to',
      derive: (ctx) => fromRunInput(ctx, 'email', 'Use the recipient email from your run inputs.'),
    },
    { toolName: 'stage_record', field: 'collection', derive: collectionFromGoal },
    { toolName: 'query_records', field: 'collection', derive: collectionFromGoal },
  ];

export function canDerive(toolName: string, field: string, ctx: PrefillContext): Derivation | undefined {
  return RULES.filter((rule) => rule.toolName === toolName && rule.field === field)
    .map(({ derive }) => derive(ctx))
    .find(Boolean);
}

/** The goal's one address, if the words before it make it a recipient. It may as well be that of a sender. */
function onlyRecipientIn(goal: string): string | undefined {
  // Trimming the end lets an address that closes a sentence lose its full stop before it is
  // checked.
  const words = goal.split(/[\s,;:<>()"]+/).map((word) => word.replaceAll(/^'+|['.!?]+$/g, ''));
  const addresses = words.filter((word) => /@.+\./.test(word) && isEmailAddress(word));
  // Repeats that differ only in case count as one address. With two different ones there is no
  // telling which is meant, so nothing is filled.
  if (new Set(addresses.map((address) => address.toLowerCase())).size !== 1) return undefined;
  // Each mention is tried in turn, so a second mention after "to" qualifies even if the first had
  // no such cue.
  return words.find(
    (word, at) => addresses.includes(word) && NAMES_A_RECIPIENT.test(words.slice(0, at).join(' ')),
  );
}

/** A schema that was only inferred is not trusted to say what is required. */
function declaredRequirements({ toolName }: PhysicalStep, tools: ToolCatalog): string[] {
  const tool = toolName ? tools.get(toolName) : undefined;
  // A tool that states no confidence counts as declared.
  if (!tool || (tool.schemaConfidence ?? 'declared') !== 'declared') return [];
  const schema: unknown = tool.inputSchema;
  const required = isRecord(schema) ? schema.required : undefined;
  return Array.isArray(required) ? required.filter((field) => typeof field === 'string') : [];
}

/** Fills free inputs from what the session knows already, so that the owner is not asked for them. */
export function prefillFromGoal(original: PhysicalPlan, ctx: PrefillContext, availableTools?: ToolCatalog) {
  let plan = original;
  const fills: { stepId: string; field: string; value: string }[] = [];
  const derive = (stepId: string, field: string, source: DerivationSource) => {
    // Reads the current `plan`, not `original`; otherwise each fill would throw away the ones
    // before it.
    const derived = deriveStaticInput({ plan, stepId, fieldName: field, source, ctx });
    if (!derived) return;
    plan = derived.plan;
    fills.push({ stepId, field, value: derived.derivedValue });
  };

  for (const { id: stepId, toolName, goal, rationale = '' } of original.steps) {
    const address = toolName === 'gmail_send' && onlyRecipientIn(goalOf(ctx));
    if (address) derive(stepId, 'to', { kind: 'literal', value: address });
    if (toolName === 'filter_unseen' && HINTS_AT_URLS.test(`${goal} ${rationale}`)) {
      derive(stepId, 'keyField', { kind: 'literal', value: 'url' });
    }
    for (const { field, template } of PREFILL_RULES.filter((rule) => rule.toolName === toolName)) {
      const composed = composeValueFromTemplate({ plan, stepId, fieldName: field, template, ctx });
      if (!composed.ok) continue;
      plan = composed.plan;
      fills.push({ stepId, field, value: composed.composedValue });
    }
  }
  // `step` comes from the list as the first pass left it and may be outdated after a fill here.
  // deriveStaticInput checks the slot again in the current plan, so a field that is listed twice
  // is still filled once.
  for (const step of plan.steps) {
    for (const field of availableTools ? declaredRequirements(step, availableTools) : []) {
      const rule = !isSlotTaken(step, field) && canDerive(step.toolName ?? '', field, ctx);
      if (rule) derive(step.id, field, rule.source);
    }
  }
  return { plan, filled: fills.length, fills };
}
