/*
 * Checks how tool calls are put into words: one call, a group of calls, the outcome of a result,
 * the line that says what an agent is at, and the pieces that a reply shows. Small builders make
 * calls, groups and narration nodes, and the tables compare compact strings made from the results.
 * Groups are built by the real grouping code, so these cases cover its counts along with the
 * wording.
 */
import { describe, expect, it } from 'vitest';
import {
  initialTraceState,
  type NarrationNode,
  type ToolCallEntry,
  type ToolCallStatus,
} from '../activity/activityState.ts';
import { NEVER_RAN } from '#shared/schemas/agentEvent.ts';
import { deriveOutcome } from './deriveOutcome.ts';
import { getGroupNarration, groupCalls, groupConsecutiveTools } from './getGroupNarration.ts';
import { getToolNarration, latestNarrationLine, shortenUrl } from './getToolNarration.ts';
import { renderNarration, splitFinishedNarration, type NarrationPiece } from './renderNarration.ts';

/**
 * The status is "done" unless given, and the id stays undefined, which the cases for calls without
 * ids rely on.
 */
const call = (tool: string, status: ToolCallStatus = 'done', id?: string): ToolCallEntry => ({
  tool,
  status,
  id,
});
/**
 * Goes through groupCalls so that the summary is counted from the statuses and cannot disagree
 * with them.
 */
const group = (tool: string, ...statuses: ToolCallStatus[]) =>
  groupCalls(
    tool,
    statuses.map((status) => call(tool, status)),
  );

it('folds only calls that follow each other', () => {
  // The last call of "a" stays on its own because "b" lies between, and a run of one is not
  // wrapped in a group. The requested call counts as running.
  const grouped = groupConsecutiveTools([call('a'), call('a', 'requested'), call('b'), call('a')]);
  expect(grouped).toMatchObject([
    { tool: 'a', summary: { total: 2, done: 1, error: 0, running: 1 } },
    { tool: 'b', status: 'done' },
    { tool: 'a', status: 'done' },
  ]);
  expect(groupConsecutiveTools([])).toEqual([]);
});

// Each line reads verb|target|outcome. One running call keeps the whole group in the present tense
// and shows its progress, "2/3…". Where something failed, the failure takes the place of the
// progress, as with the invoices. A suppressed tool such as update_plan gives no line at all.
it.each([
  [group('web_search', 'done', 'done', 'running'), 'Searching the web|3 ways|2/3…'],
  [group('fetch_web', 'done', 'done'), 'Read|2 pages|'],
  [group('mcp_1-2_list_invoices', 'error', 'requested'), 'Using|List invoices ×2|1 failed'],
  [group('mcp_mail_gmail_search', 'done', 'done'), 'Searched your mail|×2|'],
  [group('mcp_files_list_directory', 'done', 'done'), 'Looked into your folder|×2|'],
  [group('mcp_nameless', 'done', 'done'), 'Used|mcp_nameless ×2|'],
  [group('update_plan', 'done', 'done'), undefined],
])('tells a group in words: %#', (calls, line) => {
  const told = getGroupNarration(calls);
  // join writes undefined as an empty string, so a line that ends in a bar has no outcome.
  expect(told && [told.verb, told.target, told.outcome].join('|')).toBe(line);
});

// "generate" contains "rate", but not at the start of a word, so that error is a plain failure.
// The fetched page has empty content, which gives way to the snippet: 5000 / 1024 rounds to 5 KB.
it.each([
  ['x', { error: 'Timeout after 429' }, 'rate limited'],
  ['x', { error: 'Rate limit reached' }, 'rate limited'],
  ['x', { error: 'Could not generate the file' }, 'failed'],
  ['x', { error: 'HTTP 404' }, 'not found'],
  ['x', { error: 'Forbidden' }, 'denied'],
  ['x', { error: 'Nobody is there to approve it', heldBack: true }, 'held back'],
  ['x', { error: NEVER_RAN }, 'not done'],
  ['web_search', { results: [1] }, '1 result'],
  ['web_search', { count: 4 }, '4 results'],
  ['fetch_web', { content: '', snippet: 'x'.repeat(5000) }, '5 KB'],
  ['search_workspace', { items: [] }, '0 matches'],
  ['list_evidence', { evidence: [1, 2] }, '2 found'],
  ['x', { results: [1] }, undefined],
  ['web_search', [1], undefined],
])('sums up how a call of %s went: %o', (tool, result, outcome) =>
  expect(deriveOutcome(tool, result)).toBe(outcome),
);

it.each([
  ['https://www.example.com/?a=1#b', 'example.com'],
  ['http://example.com:8080/prices?x', 'example.com:8080/prices'],
  ['x'.repeat(100), `${'x'.repeat(55)}…`],
])('shortens %s', (url, short) => expect(shortenUrl(url)).toBe(short));

it('says what an agent is at', () => {
  const state = { ...initialTraceState, currentStep: { stepId: 's', stepName: 'Report', stepIndex: 0 } };
  const searching = { ...call('web_search', 'running'), input: { query: 'acrylic' } };
  // The cast allows a browser state with only the fields that are read here. The tool's name has a
  // prefix and must still be taken for a browser tool, or the action's label would not be used.
  const browsing = {
    ...state,
    toolCalls: [call('mcp_1_browser_click', 'running')],
    browser: { runs: [{ actions: [{ status: 'running', runningLabel: 'Clicking "Buy"' }], downloads: [] }] },
  } as unknown as typeof state;
  expect(latestNarrationLine(initialTraceState)).toBeUndefined();
  expect(latestNarrationLine(state)).toBe('Report');
  // The search is told although the fetch comes after it, because a live call goes before a
  // finished one.
  expect(latestNarrationLine({ ...state, toolCalls: [searching, call('fetch_web')] })).toBe(
    'Searching the web for "acrylic"',
  );
  expect(latestNarrationLine(browsing)).toBe('Clicking "Buy"');
});

// Covers the path from narration nodes and known calls to the pieces of a reply, and then the
// split of a finished reply into work and answer.
describe('what a reply shows', () => {
  const action = (tool: string, id?: string): NarrationNode => ({ kind: 'action', tool, id });
  const prose = (content: string): NarrationNode => ({ kind: 'prose', content });
  const search = (id: string, status: ToolCallStatus = 'done') => call('web_search', status, id);
  const browserCall = call('browser_click', 'done', 'b');

  /** "word" prose, "word…" live prose, "tool" or "tool×n" actions. */
  const brief = (pieces: NarrationPiece[]) =>
    pieces.map((piece) => {
      if (piece.kind === 'prose') return piece.content + (piece.live ? '…' : '');
      if (piece.kind !== 'action') return `<${piece.kind}>`;
      const { toolCall } = piece;
      return 'calls' in toolCall
        ? `${toolCall.tool}×${toolCall.summary.total}`
        : `${toolCall.tool}#${toolCall.id}`;
    });

  // Each row gives a title, the narration, the known calls and the pieces expected in brief form.
  // A node finds its call by id first, which is why "old_name" shows up as web_search; nodes
  // without an id take the calls in order. In the last row, call 1 failed before call 3 succeeded
  // and vanishes, while call 4 failed after it and stays.
  it.each<[string, NarrationNode[], ToolCallEntry[], string[]]>([
    [
      'like calls in one line',
      [action('web_search', '1'), action('web_search', '2')],
      [search('1'), search('2', 'requested')],
      ['web_search×2'],
    ],
    [
      'prose between like calls',
      [action('web_search', '1'), prose('So'), action('web_search', '2')],
      [search('1'), search('2')],
      ['web_search#1', 'So', 'web_search#2'],
    ],
    ['a call by its id, whatever its tool', [action('old_name', '1')], [search('1')], ['web_search#1']],
    [
      'calls without ids in their order',
      [action('web_search'), prose('So'), action('web_search')],
      [search('1'), search('2')],
      ['web_search#1', 'So', 'web_search#2'],
    ],
    ['nothing for a call that is not known yet', [action('web_search', '1'), prose('So')], [], ['So']],
    [
      'nothing for what the browser row shows',
      [action('browser_click', 'b'), { kind: 'browser', run: 0 }],
      [browserCall],
      ['<browser>'],
    ],
    [
      'no failure to keep a card that another way made up for, but one to send',
      [
        action('publish_room_result', '1'),
        action('send_room_reply', '2'),
        action('record_room_answers', '3'),
        action('publish_room_result', '4'),
      ],
      [
        call('publish_room_result', 'error', '1'),
        call('send_room_reply', 'error', '2'),
        call('record_room_answers', 'done', '3'),
        call('publish_room_result', 'error', '4'),
      ],
      ['send_room_reply#2', 'record_room_answers#3', 'publish_room_result#4'],
    ],
  ])('%s', (_, narration, calls, expected) =>
    expect(brief(renderNarration(narration, calls, false, true, ''))).toEqual(expected),
  );

  // The text is what has arrived beyond the narration. Space alone neither lengthens the prose nor
  // opens a new piece, yet the prose before it still counts as live.
  it.each([
    ['joins text to the prose before it', [prose('One ')], 'two', ['One two…']],
    ['marks prose as live while nothing new has come', [prose('One')], ' \n', ['One…']],
    [
      'starts a piece after anything else',
      [{ kind: 'reasoning', blockIndex: 0 } as const],
      'One',
      ['<reasoning>', 'One…'],
    ],
    ['adds nothing for space alone', [], ' ', []],
  ])('%s', (_, narration, text, expected) => {
    expect(brief(renderNarration(narration, [], true, false, text))).toEqual(expected);
    // The same input with the third argument false must show no live prose, whatever the row.
    expect(brief(renderNarration(narration, [], false, false, text)).join('')).not.toContain('…');
  });

  // The numbers are the pieces of work and of answer. Prose after the last call is the answer, so
  // the first row parts into 2 and 1. When the reply ends in a call there is no such prose, and
  // both pieces go to the answer.
  it.each([
    [[prose('a'), action('web_search'), prose('b')], 2, 1],
    [[prose('a'), action('web_search')], 0, 2],
    [[prose('a')], 0, 1],
  ])('parts the work from the answer: %#', (narration, work, answer) => {
    const split = splitFinishedNarration(renderNarration(narration, [search('1')], false, false, ''));
    expect([split.work.length, split.answer.length]).toEqual([work, answer]);
  });
});

// The result is undefined in each row, so "failed" can only come from the status. Without a name
// the tool's unnamed wording steps in, such as "an item". write_file has no words of its own and
// falls back to "Using" and its label. A question that ended in an error keeps the past tense, as
// it was asked all the same.
it.each<[string, object, ToolCallStatus, string]>([
  ['output', {}, 'error', 'Creating an item failed'],
  ['output', { payload: { name: 'Price list' } }, 'error', 'Creating Price list failed'],
  ['output', { payload: { title: 'Call Ines' } }, 'done', 'Created Call Ines'],
  ['save_file', { filename: 'prices.csv' }, 'done', 'Saved prices.csv'],
  ['output_artifact', {}, 'done', 'Saved a document'],
  ['write_file', {}, 'error', 'Using Write file failed'],
  ['ask_user', { question: 'Which one?' }, 'error', 'Asked you no answer'],
])('%s with %j, %s, reads "%s"', (tool, input, status, line) => {
  const told = getToolNarration(tool, input, undefined, status);
  expect([told?.verb, told?.target, told?.outcome].filter(Boolean).join(' ')).toBe(line);
});

it('names what an answer names, and each thing of a group that was made', () => {
  // The input holds just an id, so the name has to come from the result.
  const read = getToolNarration('get_entity', { id: '1' }, { id: '1', name: 'Price list' }, 'done');
  expect(read).toMatchObject({ verb: 'Looked up', target: 'Price list' });
  // The status says "done" but nothing was saved, so the verb must stay in the present tense.
  const withheld = { saved: false, name: 'Offer' };
  expect(getToolNarration('output', { name: 'Offer' }, withheld, 'done')).toEqual({
    verb: 'Creating',
    target: 'Offer',
    outcome: 'not saved',
  });
  const made = (name: string, status: ToolCallStatus = 'done') => ({
    ...call('output', status),
    input: { payload: { name } },
  });
  // One call failed and two were made, which puts the group in the past tense. The target then
  // lists the two alone, or "Created" would claim the failed offer too.
  const several = groupCalls('output', [made('Price list'), made('Offer', 'error'), made('Mondays')]);
  expect(getGroupNarration(several)).toMatchObject({
    verb: 'Created',
    target: 'Price list, Mondays',
    outcome: '1 failed',
  });
});

it('a group says nothing as done that was not, and nothing as failed that was declined or waits', () => {
  // A declined call has the status "error" as well; groupCalls takes it out of the errors so that
  // it is not told twice.
  const declined = { ...call('output_artifact', 'error'), declined: true as const };
  const tell = (other: ToolCallStatus) =>
    getGroupNarration(groupCalls('output_artifact', [declined, call('output_artifact', other)]));
  expect(tell('done')).toMatchObject({ verb: 'Saved', outcome: '1 declined' });
  // Two errors less one declined leave one failure, and with nothing done the verb stays in the
  // present tense.
  expect(tell('error')).toMatchObject({ verb: 'Drafting', outcome: '1 failed, 1 declined' });
  // The hold is read from the result and not from the status: two errors less two held back leave
  // no failure to report.
  const held = { ...call('output_artifact', 'error'), result: { error: 'Nobody is there', heldBack: true } };
  const told = getGroupNarration(groupCalls('output_artifact', [held, held]));
  expect(told).toMatchObject({ verb: 'Drafting', outcome: '2 held back' });
});
