/*
 * Tests how a run is judged: by success criteria looked for in its answer and trace, and by
 * evidence that the plan's steps read, saved or sent something. Tables of hand-made traces go
 * through the assessment, whose result is then merged into a verdict or put into words for the
 * owner.
 */
import { expect, test } from 'vitest';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { SuccessCriterion } from '#shared/schemas/successCriterion.ts';
import type { ObservedPlan } from '../observedPlan.ts';
import { called } from '../oversight.fixture.ts';
import {
  assessWorkflowOutcomeEvidence,
  mergeOutcomeEvidenceVerdict,
  missingInWords,
} from './outcomeEvidence.ts';
import { verifyRunOutcome } from './verifyRunOutcome.ts';

// Without slashes a pattern is plain text in either case, so "sent|delivered" would need the bar
// itself. Between slashes it is an expression that minds case unless flagged i, and y ties it to
// the very start. "/(/" does not compile and is looked for as text.
test.each([
  [' ', true],
  ['c++ (', true],
  ['sent|delivered', false],
  ['/sent|delivered/', true],
  ['/SENT/', false],
  ['/SENT/gi', true],
  ['/sent/y', false],
  ['/(/', true],
  ['tool:web_search', true],
  ['"count":3', true],
  ['thought', false],
])('the pattern "%s" matches: %s', (pattern, matched) => {
  // Calls and their output can be searched but reasoning cannot, so "thought" is not found.
  const traceEvents: AgentEvent[] = [
    { type: 'reasoning', content: 'A thought', blockIndex: 0 },
    ...called('web_search', { output: { count: 3 } }),
  ];
  const content = 'The C++ (draft) was sent, see /(/.';
  expect(verifyRunOutcome({ content, successCriteria: [pattern], traceEvents }).criteria).toEqual([
    { pattern, blocking: true, matched },
  ]);
});

const advisory = { pattern: 'thanks', blocking: false };

// Criteria are counted before the answer is measured, so an empty answer without any is
// unverified, not failed. "$" is plain text; as an expression it would match "42". Once a blocking
// criterion is unmet, the advisory one gets no note.
test.each<[string, SuccessCriterion[], string, unknown[]]>([
  ['', [], 'unverified', [expect.stringContaining('No success criteria')]],
  ['  ', [''], 'failed', ['Agent produced no usable output.']],
  ['42', ['42'], 'passed', []],
  ['42', ['42', advisory], 'with_warnings', ['Advisory criterion not met: thanks']],
  ['42', [advisory, { pattern: '$', label: 'Price' }], 'failed', ['Blocking criterion not met: Price']],
  [
    `${'a'.repeat(60)}!`,
    ['/^(a+)+$/'],
    'failed',
    [expect.any(String), expect.stringContaining('took too long')],
  ],
])('the answer "%s" with %j is %s', (content, successCriteria, status, notes) =>
  expect(verifyRunOutcome({ content, successCriteria })).toMatchObject({ status, notes }),
);

/**
 * "mcp_1_list" ties the reading to one connection, while the bare "gmail_send" is met by
 * "mcp_2_gmail_send" too.
 */
const steps = [
  { id: 'read', toolName: 'mcp_1_list' },
  { id: 'save', toolName: 'output' },
  { id: 'send', toolName: 'mcp_1_post', allowedTools: ['gmail_send'] },
];
const saved = { requiredOutputStepIds: ['save'] };
const sent = { requiredDeliveryStepIds: ['send'] };
/**
 * The text breaks off inside a key, so "artifactId" can only be found among the field types.
 */
const cut = {
  output: '{"con',
  outputTruncated: true,
  outputShape: { type: 'object', fieldTypes: { artifactId: 'string' } },
} as const;

// A null contract leaves the verdict alone, while an empty one fails without a criterion to show.
// The doubled "gone" is reported once. A blank text, a number or a sentence that merely mentions a
// key is no reference.
test.each<[ObservedPlan['outcomeEvidence'], AgentEvent[], string, string[]]>([
  [null, [], 'unverified', []],
  [{}, [], 'failed', []],
  [
    { requiredRetrievalStepIds: ['read', 'gone', 'gone'] },
    called('mcp_1_list'),
    'failed',
    ['retrieval:gone'],
  ],
  [
    { requiredRetrievalStepIds: ['read'] },
    [...called('mcp_2_list'), ...called('mcp_1_list', { outcome: 'error' })],
    'failed',
    ['retrieval:read'],
  ],
  [saved, called('output', { output: [{ file: { artifactId: 'a1' } }] }), 'passed', []],
  [saved, called('output', { output: { artifactId: ' ', id: 7 } }), 'failed', ['output:save']],
  [saved, called('output', cut), 'passed', []],
  [sent, called('mcp_1_post', { output: 'messageId: 7' }), 'failed', ['delivery:send']],
  [
    sent,
    called('mcp_2_gmail_send', { output: [{ type: 'text', text: 'Sent to a@b.example.' }] }),
    'passed',
    [],
  ],
])('evidence for %j (case %#)', (contract, traceEvents, status, missing) => {
  const assessment = assessWorkflowOutcomeEvidence({ contract, steps, traceEvents });
  // Without input the verdict is unverified and has no criteria, so those compared here all come
  // from the evidence.
  expect(mergeOutcomeEvidenceVerdict(verifyRunOutcome({}), assessment)).toMatchObject({
    status,
    criteria: missing.map((name) => ({
      pattern: `outcome-evidence:${name}`,
      blocking: true,
      matched: false,
    })),
  });
});

// A mismatch in either direction drops the result before its fields are looked at.
test.each<[Record<string, unknown>, string, string[]]>([
  [{ kind: 'todo' }, 'todo', []],
  [{ kind: 'todo' }, 'artifact', ['“Call them back” was not done: nothing was saved.']],
  [{}, 'todo', ['“Call them back” was not done: nothing was saved.']],
])('a step that saves with %j is not done by saving a %s instead', (staticInputs, entityType, missing) => {
  const step = { id: 'save', title: 'Call them back', toolName: 'output', staticInputs };
  const traceEvents = called('output', { output: { id: 'x', entityType } });
  const assessment = assessWorkflowOutcomeEvidence({ contract: saved, steps: [step], traceEvents });
  expect(missingInWords(assessment, [step])).toEqual(missing);
});

/**
 * The address doubles as the id that pairs a call with its result, so several messages in one
 * trace stay apart.
 */
const mail = (to: string, result: Parameters<typeof called>[1] = {}, more = {}): AgentEvent[] =>
  called('mcp_2_gmail_send', { id: to, ...result }).map((event) =>
    event.type === 'tool_call' ? { ...event, input: { to }, ...more } : event,
  );

// A message to one of two people leaves the step unmet, and the sentence then names both. Changed
// recipients are not compared with the plan, and a held back or declined message is waived.
test.each<[string, AgentEvent[], string[]]>([
  ['everybody', [...mail('Ada <ADA@a.org>'), ...mail('bob@b.org')], []],
  ['only one of them', mail('ada@a.org'), ['The message to ada@a.org, bob@b.org was not sent.']],
  ['others, whom the owner has put there', mail('eve@e.org', {}, { changes: ['to'] }), []],
  [
    'nobody yet: it waits for the owner',
    mail('ada@a.org', { outcome: 'error', output: { heldBack: true } }),
    [],
  ],
  ['nobody, since the owner said no', mail('ada@a.org', { outcome: 'rejected', declined: true }), []],
  [
    'nobody, in a rehearsal',
    [
      ...mail('ada@a.org, bob@b.org', { output: 'Not sent.' }),
      {
        type: 'tool_rehearsal_mock',
        id: 'ada@a.org, bob@b.org',
        tool: 'mcp_2_gmail_send',
        reason: '',
        wouldHaveExecutedWith: {},
      },
    ],
    [],
  ],
])('of those whom the plan names a message has reached %s', (_whom, traceEvents, missing) => {
  const to = { id: 'send', toolName: 'gmail_send', staticInputs: { to: 'ada@a.org, bob@b.org' } };
  const assessment = assessWorkflowOutcomeEvidence({ contract: sent, steps: [to], traceEvents });
  expect(missingInWords(assessment, [to])).toEqual(missing);
});

test('evidence does not make up for an answer that has failed', () => {
  const failed = verifyRunOutcome({ content: 'Nothing', successCriteria: ['total'] });
  // Evidence that passed lifts only an unverified verdict.
  expect(mergeOutcomeEvidenceVerdict(failed, { status: 'passed', requirements: [] })).toEqual(failed);
});
