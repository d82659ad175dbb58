/*
 * Builds the text that tells a run's agent what to do. A run with a quick prompt in its inputs, or
 * with a task config of kind `quick`, gets a briefing put together here; the rest goes to
 * playbookBriefing. The quick briefing is a list of sections, of which the title, the prompt and
 * the trigger are fixed and the others depend on the task's settings.
 */
import { isRecord, textOf } from '#shared/isRecord.ts';
import { playbookBriefing } from '../briefing/playbookBriefing.ts';
import type { RunRow } from '../runs.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

/**
 * Kept apart because a bare backtick would end the template literal that uses it.
 */
const FENCE = '```';

const BRIEF_CARD_CONTRACT = [
  '## Output contract',
  'Produce a brief card by returning, in your final message, a fenced JSON block tagged `runSummary` containing:',
  '- `headline`: one short line (≤80 chars) describing what you found',
  '- `teaser`: one sentence (≤200 chars) giving the most useful detail',
  '- `highlights`: array of up to 3 short bullet strings',
  '',
  'Example:',
  `${FENCE}runSummary`,
  '{ "headline": "...", "teaser": "...", "highlights": ["...", "..."] }',
  FENCE,
].join('\n');

const SILENCE_POLICY =
  '## Silence policy\nIf you find no new or changed information compared to a previous run of this task, respond with `{ "silent": true }` only inside the `runSummary` block. Skip the brief — the schedule still records that the tick ran.';

/** What the run's agent is asked to do. */
export function runBriefing(run: RunRow, playbook: PreparedPlaybook): string {
  const { taskConfig } = playbook;
  // Wins over the playbook's own instructions, and makes the briefing a quick one even if the
  // playbook is of another kind.
  const prompt = textOf(run.inputs.quickTaskPrompt);
  if (prompt || taskConfig?.kind === 'quick') {
    const entity = playbook.requirementsSnapshotJson?.entity;
    // The entity can have any shape, hence the check. Both `deduplicate` and the stream id come
    // from this value, so they agree.
    const dedupStreamId = isRecord(entity) ? textOf(entity.dedupStream) : undefined;
    return buildQuickTaskBriefing({
      title: run.taskTitle || run.playbookName,
      prompt: prompt ?? playbook.instructions ?? '',
      successCriteria: taskConfig?.successCriteria,
      outputDestination: taskConfig?.outputDestination,
      silenceWhenUnchanged: taskConfig?.silenceWhenUnchanged,
      deduplicate: dedupStreamId !== undefined,
      dedupStreamId,
      triggeredBy: run.triggeredBy,
      triggeredAt: run.startTime,
    });
  }
  return playbookBriefing(run, playbook);
}

/**
 * The optional fields also accept undefined, so that runBriefing can pass on settings that the
 * playbook lacks.
 */
interface QuickTask {
  title: string;
  prompt: string;
  successCriteria?: readonly unknown[] | undefined;
  /**
   * `brief_card` is the one value that adds a section.
   */
  outputDestination?: string | null | undefined;
  silenceWhenUnchanged?: boolean | undefined;
  /** The task runs again and again and must not act twice on one item. */
  deduplicate?: boolean | undefined;
  /** Where it remembers the items it has handled. */
  dedupStreamId?: string | undefined;
  /** The hook that started the run. */
  triggeredBy?: string | null | undefined;
  triggeredAt: string;
}

/** What the agent of a task without a playbook, or with a one-prompt one, executes. */
export function buildQuickTaskBriefing(task: QuickTask): string {
  // Blank strings and entries of other types drop out: `['', 3, ' ']` leaves no criteria and so no
  // section.
  const criteria = (task.successCriteria ?? []).flatMap((criterion) =>
    typeof criterion === 'string' && criterion.trim() ? [`- ${criterion.trim()} (blocking)`] : [],
  );
  // The order here is the order in the text. A setting that is off leaves a falsy entry, which the
  // filter below removes.
  const sections = [
    `# Task: ${task.title.trim() || 'Quick Task'}`,
    `## Prompt\n${task.prompt.trim()}`,
    criteria.length > 0 && ['## Success criteria', '', ...criteria, ''].join('\n'),
    task.outputDestination === 'brief_card' && BRIEF_CARD_CONTRACT,
    task.silenceWhenUnchanged && SILENCE_POLICY,
    task.deduplicate && task.dedupStreamId && deduplication(task.dedupStreamId),
    `## Trigger context\n${trigger(task)}`,
  ];
  // The criteria end in a line break of their own, so two blank lines follow them instead of one.
  return sections.filter(Boolean).join('\n\n');
}

/**
 * Whatever id is given is worded as a schedule hook; without one the run counts as started by
 * hand.
 */
const trigger = ({ triggeredBy, triggeredAt }: QuickTask): string =>
  triggeredBy
    ? `Triggered by schedule hook \`${triggeredBy}\` at ${triggeredAt}.`
    : `Triggered manually at ${triggeredAt}.`;

const deduplication = (streamId: string): string =>
  [
    '## Deduplication (watch task)',
    'This task runs repeatedly, so avoid re-processing or re-acting on items you have already handled:',
    `- Before acting, call \`filter_unseen\` with stream \`"${streamId}"\`, keying each item by a STABLE id (message id, record id, or URL — never a timestamp, index, or position).`,
    '- Act ONLY on the items `filter_unseen` reports as unseen.',
    '- After handling each item — whether or not it warranted action — call `mark_seen` with the same stream and key so it is not seen again.',
    '- If nothing is unseen, emit `{ "silent": true }` rather than repeating earlier output.',
    'This reduces duplicates; it is not a hard guarantee, so still avoid irreversible actions on ambiguous items.',
  ].join('\n');
