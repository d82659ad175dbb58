/*
 * Builds one Markdown text for the agent from a goal and whatever else is given: work spec, plan,
 * run inputs and charter. Each formatter returns its part as a list of lines, and an empty list
 * when it has nothing to say, so renderBriefing can spread them in a fixed order and join them
 * once at the end.
 */
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { criterionText, formatPlanSteps, truncate, valueText, type BriefedPlan } from './planLines.ts';

/** An input may be the very text to work on, such as a mail. */
const MAX_FIELD_VALUE_CHARS = 20_000;

const ORDER_NOTE =
  'The steps are a *plan*, not a script: deviate when you know better at run time, such as when an earlier result makes a step unnecessary. Otherwise keep their order, so that none acts before what it needs is there.';
const VALUES_NOTE =
  'The compiled values are different. What is marked `use exactly:` and what `comes from` a step is wired to other steps, which break when you put your own in its place. Only a name in double braces is yours to fill in, with the run input, record field or step output that it names, and what the owner has told otherwise since; pass a credential reference on unchanged.';
const LIMITS_NOTE =
  'The forbidden actions are not negotiable, and neither is any criterion marked (blocking). Only a fact in one that the owner has changed since is as he told it last.';

export interface BriefingArgs {
  goal: string;
  workSpec?: WorkSpec | undefined;
  physicalPlan?: BriefedPlan | undefined;
  runInputs?: Record<string, unknown> | undefined;
  omitDeviationNote?: boolean;
  /** The owner's standing guidance for the room that the run works for. */
  charterBlock?: string | null;
  /** False where the result goes elsewhere than into the documents. */
  savesDocument?: boolean;
}

/** The document that the agent of a playbook's run executes. */
export function renderBriefing(args: BriefingArgs): string {
  const { goal, workSpec, physicalPlan, runInputs, omitDeviationNote, charterBlock } = args;
  const { savesDocument = true } = args;
  // Left out below when the goal already holds it word for word: the goal "Sort the mail. Then
  // stop." makes the objective "Sort the mail" redundant.
  const objective = workSpec?.intent.objective;
  // Absent parts leave empty strings behind, which join as runs of blank lines. The replacement
  // shrinks three or more line breaks to two, also inside the goal and charter.
  return [
    '# Goal',
    '',
    goal.trim(),
    '',
    charterBlock?.trim() ?? '',
    '',
    objective && !goal.includes(objective) ? `Objective: ${objective}` : '',
    '',
    ...(workSpec ? [...formatSuccessCriteria(workSpec), ...formatConstraints(workSpec)] : []),
    ...formatRunInputs(runInputs),
    ...(physicalPlan
      ? [
          ...section('Plan', formatPlanSteps(physicalPlan, savesDocument)),
          ...formatRisk(physicalPlan),
          ...formatForbiddenActions(physicalPlan),
        ]
      : []),
    ...(omitDeviationNote ? [] : formatNote(args)),
  ]
    .join('\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trimEnd();
}

/**
 * No lines means no heading either. The closing empty string keeps the next heading apart from
 * this section.
 */
const section = (heading: string, lines: readonly string[]): string[] =>
  lines.length > 0 ? [`## ${heading}`, '', ...lines, ''] : [];

/**
 * Drops false, undefined and empty items, so callers can write a condition and its text as one
 * expression.
 */
const bullets = (items: (string | false | undefined)[]): string[] =>
  items.flatMap((item) => (item ? `- ${item}` : []));

const formatSuccessCriteria = ({ successCriteria }: WorkSpec): string[] =>
  section('Success criteria', bullets(successCriteria.map((criterion) => criterionText(criterion))));

function formatConstraints({ constraints, outputContract }: WorkSpec): string[] {
  const { allowDestructive, allowExternalSend, requireHumanApproval, forbid } = constraints;
  const { format, destination, description } = outputContract ?? {};
  const place = destination === 'feed' ? 'Home Feed (read-in-place card)' : destination;
  // Joins only the parts that are there: format "markdown" with destination "feed" gives "markdown
  // → Home Feed (read-in-place card)". Without a contract it is empty, and its bullet falls away.
  const output = [format, place && `→ ${place}`, description && `(${description})`].filter(Boolean).join(' ');
  return section(
    'Constraints',
    bullets([
      !allowDestructive && 'No destructive operations.',
      !allowExternalSend && 'No external sends (email, Slack, webhook).',
      requireHumanApproval.length > 0 && `Require human approval for: ${requireHumanApproval.join(', ')}`,
      forbid.length > 0 && `Forbidden: ${forbid.join(', ')}`,
      output && `Output: ${output}`,
    ]),
  );
}

/** An input may be a stranger's text: its further lines are indented, so that none passes for a section of ours. */
const formatRunInputs = (runInputs: Record<string, unknown> = {}): string[] =>
  section(
    'Run inputs',
    bullets(
      Object.entries(runInputs).map(([name, value]) => {
        const text = valueText(value);
        // Inputs whose name begins with an underscore are kept out of the text, whatever they
        // hold.
        if (name.startsWith('_') || text === undefined) return undefined;
        // Cut before indenting, so the added spaces do not count against the limit. A Windows line
        // break is matched as one, not two.
        return `**${name}**: ${truncate(text, MAX_FIELD_VALUE_CHARS)}`.replaceAll(/\r\n?|\n/g, '\n      ');
      }),
    ),
  );

function formatRisk({ riskSummary }: BriefedPlan): string[] {
  const { overall = 'low', highRiskSteps = [] } = riskSummary ?? {};
  // A missing summary counts as low risk. Low risk with a high-risk step listed still gets the
  // section.
  if (overall === 'low' && highRiskSteps.length === 0) return [];
  return section(
    'Risk profile',
    bullets([
      `Overall risk: **${overall}**`,
      highRiskSteps.length > 0 && `High-risk steps: ${highRiskSteps.join(', ')}`,
    ]),
  );
}

function formatForbiddenActions({ forbiddenActions = [] }: BriefedPlan): string[] {
  // Needed although section skips empty lists: the introductory sentence would otherwise stand
  // there with no tools below it.
  if (forbiddenActions.length === 0) return [];
  return section('Forbidden actions', [
    'These tools are blocked by the runtime gate and will not appear in your tool catalog:',
    '',
    ...bullets(forbiddenActions.map((name) => `\`${name}\``)),
  ]);
}

/** How literally to take all of it, as far as it is there. */
function formatNote({ workSpec, physicalPlan }: BriefingArgs): string[] {
  const { steps = [], forbiddenActions = [] } = physicalPlan ?? {};
  // Gathers the criteria of the spec and of each step in one list. An absent list leaves an
  // undefined entry, which the typeof test below passes over, as it does criteria that are plain
  // strings.
  const criteria = [workSpec?.successCriteria, ...steps.map(({ successCriteria }) => successCriteria)].flat();
  const isLimited =
    forbiddenActions.length > 0 ||
    criteria.some((criterion) => typeof criterion === 'object' && criterion.blocking);
  // The first two notes speak of steps and come only with some. The third needs a forbidden action
  // or one blocking criterion, and so can stand alone.
  const notes = [...(steps.length > 0 ? [ORDER_NOTE, VALUES_NOTE] : []), ...(isLimited ? [LIMITS_NOTE] : [])];
  // With no notes the join gives an empty string, which the filter removes so that no bare heading
  // is left.
  return section('Note', [notes.join('\n\n')].filter(Boolean));
}
