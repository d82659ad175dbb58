/*
 * Hand-built event logs are fed to the functions that judge a run after the fact: whether
 * finalized records were published, which sources failed, whether a background check read and
 * saved, whether there is work behind an answer, and what still waits for the owner. Small
 * builders make the events, and the tables pair a log with a fragment of the expected sentence, or
 * with undefined where nothing is to be reported. Call ids matter in the held-back cases, where a
 * result finds its input through the call with the same id.
 */
import { expect, it, onTestFinished } from 'vitest';
import { toolRegistry } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { readRun, type RunRow } from '../runs.ts';
import { backgroundSourceCheckFailure } from './backgroundSourceCheckFailure.ts';
import { heldBackReason } from './heldBack.ts';
import {
  cardEmissionShortfallReason,
  extractSourceFailures,
  failedWorkReason,
  reconcileCardEmission,
  runShortfall,
} from './runShortfall.ts';

useTestDatabase();

/**
 * The extra fields are spread last, so a row can replace the id, the outcome and even the output:
 * held puts its own output over the empty one that mail passes.
 */
const result = (tool: string, output: unknown, more: object = {}): AgentEvent => ({
  type: 'tool_result',
  tool,
  output,
  id: '1',
  durationMs: 1,
  outcome: 'ok',
  ...more,
});
const finalized = (counts: object) => result('finalize_records', counts);
/**
 * Unlike a tool result, this event carries its counts and its error at the top level and not under
 * output.
 */
const enforced = (more: object): AgentEvent => ({
  type: 'contract_enforced',
  tool: 'finalize_records',
  ...more,
});
const plan = (more: object = {}) => ({ steps: [{ toolName: 'finalize_records', ...more }] });
const emitAs = { staticInputs: { emitAs: { packId: 'p' } } };

// The first row finalizes 5 records in two calls and reports 2 as published, and still passes: a
// partial gap is no shortfall there. A call that was enforced but ended in an error counts as
// never run.
it.each<[string, AgentEvent[], Parameters<typeof reconcileCardEmission>[1], string | undefined]>([
  ['published', [finalized({ finalized: 3, emitted: 2 }), finalized({ finalized: 2 })], null, undefined],
  ['planned, never run', [], plan(), 'The plan requires finalize_records and it never ran'],
  ['planned to publish, never run', [], plan(emitAs), 'The plan requires finalize_records (with emitAs)'],
  ['a failed call is none', [enforced({ executed: true, error: 'no' })], plan(), 'The plan requires'],
  [
    'an enforced call counts',
    [enforced({ executed: true, finalized: 1, emitted: 1 })],
    plan(emitAs),
    undefined,
  ],
  ['optional', [], plan({ optional: true }), undefined],
  [
    'not asked to publish',
    [finalized({ finalized: 4 })],
    plan(emitAs),
    'Finalized 4 record(s) and published 0',
  ],
  ['all skipped', [finalized({ finalized: 4, emitted: 0, skipped: 4 })], null, '4 failed payload validation'],
  [
    'nothing published',
    [finalized({ finalized: 4, emitted: 0 })],
    null,
    'Verify finalize_records was called',
  ],
])('tells whether staged records became cards: %s', (_what, events, planned, reason) => {
  const text = cardEmissionShortfallReason(reconcileCardEmission(events, planned));
  if (reason) expect(text).toContain(reason);
  else expect(text).toBeUndefined();
});

// Source a fails twice, so its text changes from slow to down while its place before b stays. The
// bare string among the entries has to be passed over.
it('names each source that failed with its last error', () => {
  const errors = (...entries: unknown[]) => result('search_sources', { errors: entries });
  expect(
    extractSourceFailures([
      errors({ source: 'a', error: 'slow' }, { source: 'b', error: 'gone' }, 'noise'),
      errors({ source: 'a', error: 'down' }),
    ]),
  ).toEqual([
    { source: 'a', error: 'down' },
    { source: 'b', error: 'gone' },
  ]);
});

const scan = (candidates: unknown[]) => result('scan_source', { candidates });
/**
 * The log then holds text that is cut off and cannot be parsed. That there were candidates can
 * only be told from the recorded shape, where the field is an array.
 */
const cut = { outputTruncated: true, outputShape: { type: 'object', fieldTypes: { candidates: 'array' } } };

// A read that succeeds with no candidates needs no checkpoint, while a single candidate does. The
// last row has the same empty log as the first, and only its goalPhase keeps it from being
// missing_read.
it.each<[string, AgentEvent[], unknown, string | undefined]>([
  ['never read', [], {}, 'missing_read'],
  ['read in vain', [result('scan_source', { candidates: [] }, { outcome: 'error' })], {}, 'missing_read'],
  ['found nothing', [scan([])], {}, undefined],
  ['saved nothing', [scan([1])], {}, 'missing_checkpoint'],
  ['saved nothing of a long list', [result('scan_source', '{"cand...', cut)], {}, 'missing_checkpoint'],
  ['saved', [scan([1]), result('commit_program_work_batch', {})], {}, undefined],
  ['is more than a check', [], { goalPhase: 'plan' }, undefined],
])('judges a background check that %s', (_what, events, admission, failure) => {
  expect(backgroundSourceCheckFailure(events, admission)).toBe(failure);
});

const ok = (tool: string) => result(tool, {});
const held = { outcome: 'rejected', output: { heldBack: true } };
/**
 * Both events share the id, through which callsHeldBack gets from a result to its input and to the
 * call it repeats. Without a tool_requested event a message counts as asked for at the place of
 * its result, thus after the earlier ones were settled.
 */
const mail = (id: string, to: string, more: object, words = {}, repeats?: string): AgentEvent[] => [
  { type: 'tool_call', tool: 'mcp_c_send', input: { to, ...words }, id, ...(repeats && { repeats }) },
  result('mcp_c_send', {}, { id, ...more }),
];
const failed = (tool: string) => result(tool, {}, { outcome: 'error' });

// All rows share two steps: quote, then render or output. Since a step that may write is proved by
// output alone, a good render followed by a failed output still stops short. A rejected call is no
// failure, and a failure followed by a success of the same tool is forgiven.
it.each<[string, AgentEvent[], string | undefined]>([
  ['its only call failed', [failed('mcp_c_quote')], 'this run tried has worked'],
  ['it wrote a brief of nothing', [failed('mcp_c_quote'), ok('output')], 'outside Tavrin'],
  ['it gave up half way', [ok('mcp_c_quote'), failed('mcp_c_news')], 'before its last step'],
  ['it could not save', [ok('render'), failed('output')], 'before its last step'],
  ['it tried again', [failed('mcp_c_quote'), ok('mcp_c_quote')], undefined],
  ['it found another source', [failed('mcp_c_quote'), ok('web_search'), ok('output')], undefined],
  ['only an afterthought failed', [ok('output'), failed('mark_seen')], undefined],
  ['the owner said no', [result('mcp_c_send', {}, { outcome: 'rejected' })], undefined],
])('tells whether there is work behind an answer: %s', (_what, events, reason) => {
  const text = failedWorkReason(events, [{ toolName: 'quote' }, { allowedTools: ['render', 'output'] }]);
  expect(text).toEqual(reason && expect.stringContaining(reason));
});

// Run, log and answer are the same both times and only the cap differs, so the sentence can come
// from nothing else.
it('does not call work done that stopped at a limit', () => {
  const run = readRun(storeQueuedRun())!;
  const reason = (capped?: true) =>
    runShortfall(run, readPreparedPlaybook(run), [ok('web_search')], { content: 'So far: one.', capped });
  expect([reason(), reason(true)]).toEqual([undefined, expect.stringContaining('stopped at the limit')]);
});

// In the row with several people, the third message is the first one again and replaces it, and
// the one to eve has left since. Bob and ada remain, which reads as bob and 1 more thing. The row
// with rob goes by repeats: the held call is settled although the address has changed.
it.each<[string, AgentEvent[], string | undefined]>([
  [
    'what its room has no leave for',
    [result('mcp_c_open', { heldBack: true, needsStandingApproval: true }, { outcome: 'error' })],
    'tick "Let this room do this from now on',
  ],
  [
    'messages to several people',
    [
      ...mail('1', 'bob@b.org', held),
      ...mail('2', 'eve@e.org', held),
      ...mail('3', 'bob@b.org', held),
      ...mail('1', 'ada@a.org', held),
      ...mail('2', 'eve@e.org', { outcome: 'ok' }),
    ],
    '“Send” was held back (to bob@b.org, and 1 more thing)',
  ],
  [
    'a question whether it may',
    [
      { type: 'tool_call', tool: 'request_review', input: { question: 'Refund $480 to Dana?' }, id: '1' },
      result('request_review', { heldBack: true }),
    ],
    'Nobody was there to answer “Refund $480 to Dana?”, so it was left undone. Choose Review',
  ],
  ['nothing that failed by itself', [failed('mcp_c_quote')], undefined],
  [
    'nothing that has left since without a name',
    [...mail('1', 'Ada <ada@a.org>', held), ...mail('2', 'ada@a.org', { outcome: 'ok' })],
    undefined,
  ],
  [
    'somebody who was left out since',
    [...mail('1', 'ada@a.org, bob@b.org', held), ...mail('2', 'ada@a.org', { outcome: 'ok' })],
    'bob@b.org',
  ],
  [
    'two answers to one customer',
    [
      ...mail('1', 'bob@b.org', held, { inReplyTo: 'm1' }),
      ...mail('2', 'bob@b.org', held, { inReplyTo: 'm2' }),
      ...mail('3', 'bob@b.org', held, { inReplyTo: 'm2', body: 'In better words' }),
    ],
    '“Send” was held back (to bob@b.org, and 1 more thing)',
  ],
  [
    'two messages of one answer',
    [
      ...['1', '2'].map((id): AgentEvent => ({ type: 'tool_requested', tool: 'mcp_c_send', input: {}, id })),
      ...mail('1', 'bob@b.org', held, { body: 'Invoice 12 is due.' }),
      ...mail('2', 'bob@b.org', held, { body: 'Invoice 15 is due.' }),
    ],
    '“Send” was held back (to bob@b.org, and 1 more thing)',
  ],
  [
    'reminders of two invoices under one subject, one in better words',
    [
      ...mail('1', 'bob@b.org', held, { subject: 'Reminder', body: 'Invoice 12 is due.' }),
      ...mail('2', 'bob@b.org', held, { subject: 'Reminder', body: 'Invoice 15 is due.' }),
      ...mail('3', 'bob@b.org', held, { subject: 'Reminder', body: 'Dear Bob, invoice 15 is due.' }),
    ],
    '“Send” was held back (to bob@b.org, and 1 more thing)',
  ],
  [
    'nothing that he has sent to another address',
    [...mail('1', 'bob@b.org', held), ...mail('2', 'rob@b.org', { outcome: 'ok' }, {}, '1')],
    undefined,
  ],
  [
    'nothing that he has declined since',
    [...mail('1', 'bob@b.org', held), ...mail('2', 'bob@b.org', { outcome: 'rejected', declined: true })],
    undefined,
  ],
])('names of what waits for the owner %s', (_what, events, reason) => {
  const playbook = readPreparedPlaybook({ playbookSnapshot: null } as RunRow);
  // Whether a later message replaces a held one depends on its addressees and its matter. The two
  // reminders have the matters Reminder with 12 and Reminder with 15, so the third, again with 15,
  // replaces the second and two remain. Where both were requested up front, the second was asked
  // for at place 1, before the first was held at place 3, and cannot replace it.
  const text = heldBackReason({ approvalPolicy: 'unattended', mode: null }, playbook, events);
  expect(text).toEqual(reason && expect.stringContaining(reason));
  // A rehearsal returns before the log is looked at, so even the rows with held calls must give
  // nothing.
  expect(
    heldBackReason({ approvalPolicy: 'unattended', mode: 'rehearsal' }, playbook, events),
  ).toBeUndefined();
});

it('names the message first of all that waits for the owner', () => {
  const effects = { getSideEffects: (tool: string) => (tool === 'mcp_c_send' ? 'external_send' : undefined) };
  onTestFinished(standIn(toolRegistry, effects));
  // The file is held first, so taking the first waiting call would name it instead of the message.
  const events = [
    result('mcp_files_write_file', { heldBack: true }, { id: 'f' }),
    ...mail('1', 'town@lake.example', held),
  ];
  const playbook = readPreparedPlaybook({ playbookSnapshot: null } as RunRow);
  expect(heldBackReason({ approvalPolicy: 'unattended', mode: null }, playbook, events)).toBe(
    'The message to town@lake.example and 1 more thing were held back, since nobody was there to approve them. Choose Review, and it asks you where it needs your approval.',
  );
});
