import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { criterionText, formatPlanSteps, truncate, valueText, type BriefedPlan } from './planLines.ts';

/** An input may be the very text to work on, such as a mail. */
const MAX_FIELD_VALUE_CHARS = 20_000;

const DEVIATION_NOTE = [
  'The step goals and their order are a *plan*, not a script: you may deviate when you have better information at run time. But absent a specific reason (a dependency is already satisfied, or an earlier result makes a later step unnecessary), work through the steps in the listed order. Reordering without cause makes the run harder to follow and risks acting before a needed output exists.',
  '',
  "The compiled values are different. Anything marked `use exactly:` is a literal from the playbook's configuration, and the `comes from` lines describe how steps feed each other. They are neither suggestions nor defaults to improve on: substituting your own (a different collection name, stream or threshold) silently breaks the downstream steps, which are wired to the compiled values. Only a name in double braces is yours to fill in, with the run input, record field or step output that it names; pass a credential reference on unchanged.",
  '',
  'The forbidden actions are not negotiable, and neither is any criterion marked (blocking).',
];

export interface BriefingArgs {
  goal: string;
  workSpec?: WorkSpec | undefined;
  physicalPlan?: BriefedPlan | undefined;
  runInputs?: Record<string, unknown> | undefined;
  omitDeviationNote?: boolean;
  /** The owner's standing guidance for the room that the run works for. */
  charterBlock?: string | null;
}

/** The document that the agent of a playbook's run executes. */
export function renderBriefing(args: BriefingArgs): string {
  const { goal, workSpec, physicalPlan, runInputs, omitDeviationNote, charterBlock } = args;
  const objective = workSpec?.intent.objective;
  return [
    '# Goal',
    '',
    goal.trim(),
    '',
    charterBlock?.trim() ?? '',
    '',
    objective ? `Objective: ${objective}` : '',
    '',
    ...(workSpec ? [...formatSuccessCriteria(workSpec), ...formatConstraints(workSpec)] : []),
    ...formatRunInputs(runInputs),
    ...(physicalPlan
      ? [formatSuggestedApproach, formatRisk, formatForbiddenActions].flatMap((format) =>
          format(physicalPlan),
        )
      : []),
    ...section('Note', omitDeviationNote ? [] : DEVIATION_NOTE),
  ]
    .join('\n')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trimEnd();
}

const section = (heading: string, lines: readonly string[]): string[] =>
  lines.length > 0 ? [`## ${heading}`, '', ...lines, ''] : [];

const bullets = (items: (string | false | undefined)[]): string[] =>
  items.flatMap((item) => (item ? `- ${item}` : []));

const formatSuccessCriteria = ({ successCriteria }: WorkSpec): string[] =>
  section('Success criteria', bullets(successCriteria.map((criterion) => criterionText(criterion))));

function formatConstraints({ constraints, outputContract }: WorkSpec): string[] {
  const { allowDestructive, allowExternalSend, requireHumanApproval, forbid } = constraints;
  const { format, destination, description } = outputContract ?? {};
  const place = destination === 'feed' ? 'Home Feed (read-in-place card)' : destination;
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
        if (name.startsWith('_') || text === undefined) return undefined;
        return `**${name}**: ${truncate(text, MAX_FIELD_VALUE_CHARS)}`.replaceAll(/\r\n?|\n/g, '\n      ');
      }),
    ),
  );

const formatSuggestedApproach = (plan: BriefedPlan): string[] => section('Plan', formatPlanSteps(plan));

function formatRisk({ riskSummary }: BriefedPlan): string[] {
  const { overall = 'low', highRiskSteps = [] } = riskSummary ?? {};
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
  if (forbiddenActions.length === 0) return [];
  return section('Forbidden actions', [
    'These tools are blocked by the runtime gate and will not appear in your tool catalog:',
    '',
    ...bullets(forbiddenActions.map((name) => `\`${name}\``)),
  ]);
}
