import { z } from 'zod';
import { textOf } from '../isRecord.ts';
import { getPackRecordType } from '../packs/records/recordTypes.ts';
import type { SourceLink } from '../schemas/sourceLink.ts';

export const MAX_CARD_ACTIONS = 3;
const MAX_LABEL_CHARS = 60;

/** A button that the writer of a card proposes. */
export const FeedItemActionSchema = z.object({
  type: z.enum(['run_query', 'draft_reply', 'open_source', 'ask_followup', 'view']),
  label: z.string().default(''),
  /** The question of a "run_query". */
  query: z.string().optional(),
});
export type FeedActionType = z.infer<typeof FeedItemActionSchema>['type'];

/** None of these buttons approves, pays or sends anything, so a label that says so would mislead. */
const PROMISES_MORE =
  /\b(?:approve|authori[sz]e|accept|confirm|pay|buy|purchase|transfer|refund|sign|submit|send|publish|forward)\b/i;

/** "view" has no entry: the card itself is that button. */
const CATALOG = new Map<string, { type: FeedActionType; label: string; run: boolean; source: boolean }>(
  (
    [
      { type: 'run_query', label: 'Look into this', run: true, source: false },
      { type: 'draft_reply', label: 'Draft a reply', run: true, source: true },
      { type: 'open_source', label: 'Open source', run: false, source: true },
      { type: 'ask_followup', label: 'Ask a follow-up', run: true, source: false },
    ] as const
  ).map((entry) => [entry.type, entry]),
);

export interface ResolvedFeedAction {
  type: FeedActionType;
  label: string;
  enabled: true;
  sourceLink: SourceLink | null;
  query?: string;
}

export interface FeedActionContext {
  hasRun: boolean;
  sourceRef?: SourceLink | null;
  /** Those among the outputs of the card's run. */
  sourceLinks?: readonly SourceLink[];
}

/** As it is stored: an older card may propose a type that is gone. */
type ProposedAction = { type?: unknown; label?: unknown; query?: unknown };

/** The buttons of a card: only what can be done with it, and each once. */
export function resolveFeedActions(
  proposed: readonly ProposedAction[],
  { hasRun, sourceRef, sourceLinks }: FeedActionContext,
): ResolvedFeedAction[] {
  const sourceLink = sourceRef ?? sourceLinks?.[0] ?? null;
  const buttons = new Map<FeedActionType, ResolvedFeedAction>();
  const take = (action: ProposedAction) => {
    const entry = CATALOG.get(textOf(action.type) ?? '');
    if (!entry || buttons.has(entry.type) || (entry.run && !hasRun) || (entry.source && !sourceLink)) return;
    const label = textOf(action.label);
    const query = entry.type === 'run_query' ? textOf(action.query) : undefined;
    if (entry.type === 'run_query' && !query) return;
    buttons.set(entry.type, {
      type: entry.type,
      label: (label && !PROMISES_MORE.test(label) ? label : entry.label).slice(0, MAX_LABEL_CHARS),
      enabled: true,
      sourceLink: entry.source ? sourceLink : null,
      ...(query && { query }),
    });
  };
  for (const action of proposed) take(action);
  if (buttons.size === 0) take({ type: 'ask_followup' });
  return [...buttons.values()].slice(0, MAX_CARD_ACTIONS);
}

/** What is wrong with a card. The detail is for a log, not for the owner. */
export interface CardIssue {
  code: string;
  detail: string;
}

export const tooManyActions = (count: number): CardIssue[] =>
  count > MAX_CARD_ACTIONS
    ? [{ code: 'too_many_actions', detail: `card has ${count} actions; maximum is ${MAX_CARD_ACTIONS}` }]
    : [];

const requires = (key: string) => (payload: Record<string, unknown>) =>
  textOf(payload[key]) ? undefined : `payload has no ${key}`;

/** What the buttons of a record card can't work without. */
const RECORD_PAYLOAD_REQUIREMENTS = new Map([
  ['email_triage', requires('messageId')],
  ['room_result', requires('programId')],
  ['program_work_session', requires('programId')],
  ['knowledge_gap', requires('gapId')],
]);

export function validateFeedCardActions(row: {
  resolvedActions?: readonly Omit<ResolvedFeedAction, 'enabled'>[];
  recordType?: string | null;
  sourceRef?: unknown;
  payload?: Record<string, unknown> | null;
}): CardIssue[] {
  const { resolvedActions: actions = [], recordType } = row;
  const issues = tooManyActions(actions.length);
  const report = (code: string, detail: string) => issues.push({ code, detail });

  const types = new Set(actions.map(({ type }) => type));
  if (types.size < actions.length) report('duplicate_action', 'an action type appears twice');
  for (const { type, label, sourceLink, query } of actions) {
    if (!textOf(label)) report('empty_label', `${type} has no label`);
    if (CATALOG.get(type)?.source && !sourceLink)
      report('missing_source_link', `${type} has no source to act on`);
    if (type === 'run_query' && !textOf(query)) report('missing_query', 'run_query has no query to run');
  }
  if (!recordType) return issues;

  const descriptor = getPackRecordType(recordType);
  if (!descriptor) report('unknown_record_type', `no descriptor for record type ${recordType}`);
  else if (descriptor.action?.kind === 'draft_reply' && types.has('draft_reply') && !row.sourceRef) {
    report('record_action_without_target', `${recordType} reply has no source thread`);
  }
  const problem = RECORD_PAYLOAD_REQUIREMENTS.get(recordType)?.(row.payload ?? {});
  if (problem) report('invalid_record_payload', problem);
  return issues;
}
