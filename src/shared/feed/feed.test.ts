/*
 * Covers the bands, the buttons of feed cards and the checks on decision cards. The feed cases run
 * proposed actions through `resolveFeedActions` and hand the result to `validateFeedCardActions`,
 * so the two must agree. The decision cases start from one valid approval card and change parts of
 * it. Issues are compared as whole lists, so their order counts.
 */
import { expect, test } from 'vitest';
import type { SourceLink } from '../schemas/sourceLink.ts';
import { resolveFeedActions, validateFeedCardActions } from './actions.ts';
import { feedItemBand } from './bands.ts';
import { validateDecisionCardActions, type CheckedDecisionCard } from './decisionCardChecks.ts';

const link = (threadId: string): SourceLink => ({
  kind: 'gmail',
  url: `https://mail.example/${threadId}`,
  label: 'Mail',
  direction: 'inbound',
  threadRef: { kind: 'gmail', threadId },
});

test('a band begins at its score', () => {
  // The lower bound belongs to the band: 75 is in the top one, 74.9 in the next.
  expect([75, 74.9, 50, 25, 24.9].map(feedItemBand).join()).toBe(
    'needs_you,worth_knowing,worth_knowing,context,low',
  );
});

// Proposals can merge or vanish. With a run but no link, three proposals end as a single
// `ask_followup`; with neither, no button is left.
test.each([
  ['open_source open_source view ask_followup', true, true, 'open_source ask_followup'],
  ['run_query investigate draft_reply', true, false, 'ask_followup'],
  ['draft_reply open_source ask_followup', false, true, 'open_source'],
  ['run_query', false, false, ''],
])('the buttons for %s (run: %s, link: %s)', (proposed, hasRun, hasLink, buttons) => {
  // Label and query are blank on purpose: the resolved buttons must still pass the validator
  // below.
  const actions = proposed.split(' ').map((type) => ({ type, label: ' ', query: ' ' }));
  const resolvedActions = resolveFeedActions(actions, { hasRun, sourceLinks: hasLink ? [link('run')] : [] });
  expect(resolvedActions.map(({ type }) => type).join(' ')).toBe(buttons);
  expect(validateFeedCardActions({ resolvedActions })).toEqual([]);
});

test.each([
  ['Approve', 'Ask a follow-up'],
  ['Yes, send the payment', 'Ask a follow-up'],
  ['Ask who approved this', 'Ask who approved this'],
])('a button that only asks is not labelled %j but %j', (label, shown) => {
  expect(resolveFeedActions([{ type: 'ask_followup', label }], { hasRun: true })[0]?.label).toBe(shown);
});

test('a reply goes to the thread of the card, not to another of its run', () => {
  const context = { hasRun: true, sourceRef: link('own'), sourceLinks: [link('run')] };
  expect(resolveFeedActions([{ type: 'draft_reply' }], context)[0]?.sourceLink).toEqual(link('own'));
});

test('what is wrong with a feed card', () => {
  const reply = { type: 'draft_reply', label: 'Reply', sourceLink: link('run') } as const;
  // The second action repeats the type of the first but has neither label nor link, so one card
  // sets off several issues.
  const resolvedActions = [reply, { ...reply, label: '', sourceLink: null }];
  expect(
    validateFeedCardActions({ resolvedActions, recordType: 'email_triage' }).map(({ code }) => code),
  ).toEqual([
    'duplicate_action',
    'empty_label',
    'missing_source_link',
    'record_action_without_target',
    'invalid_record_payload',
  ]);
});

/**
 * The id defaults to the flag, so calling this twice with the same flag also yields a duplicate
 * id.
 */
const approve = (approved: boolean, id = String(approved)) => ({
  id,
  tone: approved ? 'primary' : 'ghost',
  resolves: { via: 'runs.approve', runId: 'r', stepId: 's', approved },
});
/**
 * The blank `sourceId` is what makes the target count as empty.
 */
const start = {
  id: 'go',
  tone: 'ghost',
  resolves: { via: 'commands.start', commandId: 'draft', sourceId: ' ' },
};

test.each<[Partial<CheckedDecisionCard>, string[]]>([
  [{}, []],
  [{ actions: [], lifecycle: 'setup' }, ['card has no action']],
  [
    { actions: [approve(true), approve(true)] },
    [
      'action ids must be unique within a card',
      'card has more than one primary action',
      'approval requires approve and reject actions',
    ],
  ],
  [
    { kind: 'todo', lifecycle: 'awaiting_input', actions: [start] },
    [
      'todo cannot project from workflow_run',
      'todo cannot use lifecycle awaiting_input',
      'commands.start is not allowed for todo',
      'go has an empty resolver target',
      'draft belongs to rfp, not no program',
      'manual todo requires todos.complete',
      'awaiting_input requires runs.provideInput',
    ],
  ],
])('what is wrong with decision card %#', (changes, details) => {
  // Valid as it stands, which the first case proves with no changes. `changes` comes last so that
  // it overrides.
  const card: CheckedDecisionCard = {
    kind: 'approval',
    source: { type: 'workflow_run' },
    lifecycle: 'awaiting_approval',
    actions: [approve(true), approve(false)],
    ...changes,
  };
  // Every command is found and belongs to 'rfp', so a card without a `programId` gets the
  // mismatch.
  expect(validateDecisionCardActions(card, () => ({ programId: 'rfp' })).map(({ detail }) => detail)).toEqual(
    details,
  );
});
