/*
 * Tests the rules between the fields of a report by laying changed fields over a sound one for
 * March 2026 and comparing the complete list of messages, in order. The fixtures share `counts`
 * and `cost`, so their sums agree on every level. A case that alters one sum therefore has to
 * alter those above it too, or further messages appear.
 */
import { expect, test } from 'vitest';
import { canonicalOrgArmPayload, OrgArmPayloadSchema, orgArmUtcMonth } from './orgArmPayload.ts';

const counts = {
  jobsStarted: 2,
  jobsFinished: 1,
  jobsClean: 1,
  jobsFailed: 0,
  questionsRecorded: 0,
  questionsAnswered: 0,
};
const none = { ...counts, jobsStarted: 0, jobsFinished: 0, jobsClean: 0 };
const cost = { costUsdMicros: 500, daily: [{ day: '2026-03-02', costUsdMicros: 500 }] };
const agent = {
  localAgentId: 'a',
  counts,
  ...cost,
  paidFor: [{ usageClass: 'work', costUsdMicros: 500 }],
};
const workflows = {
  id: 'group:workflows',
  kind: 'workflows',
  name: 'W',
  counts,
  ...cost,
  agents: [agent],
  outcome: null,
};
/**
 * A bucket with the same cost and jobs but no agent rows; each case gives it the kind under test.
 */
const shared = { ...workflows, agents: [], id: 'group:other' };
const payload = {
  ...orgArmUtcMonth(new Date('2026-03-05T08:00:00Z')),
  inventory: [{ localAgentId: 'a', name: 'A', origin: null }],
  groups: [workflows],
  totals: { costUsdMicros: 500, counts },
};

/**
 * The totals of two such groups. With a `building` group the cost still doubles to 1000, but the
 * counts stay single.
 */
const doubled = {
  costUsdMicros: 1000,
  counts: Object.fromEntries(Object.entries(counts).map(([name, count]) => [name, count * 2])),
};

// The day after the cutoff is reported twice because the group and its agent each carry a bucket
// for 2026-03-02. The report at the first instant of the month has no groups for the same reason:
// that bucket would lie after its cutoff.
test.each<[string, object, string[]]>([
  ['a sound report', {}, []],
  [
    'the first instant of a month',
    { reportAsOf: payload.periodStart, groups: [], totals: { costUsdMicros: 0, counts: none } },
    [],
  ],
  ['jobs of the chat', { groups: [workflows, { ...shared, kind: 'documents_chat' }], totals: doubled }, []],
  [
    'jobs of tests',
    { groups: [workflows, { ...shared, kind: 'building' }], totals: { ...doubled, counts } },
    [],
  ],
  [
    'a cutoff after the month',
    { reportAsOf: payload.periodEnd },
    ['Mixed reporting range: use the current UTC month and a cutoff within it'],
  ],
  [
    'an end without milliseconds',
    { periodEnd: '2026-04-01T00:00:00Z' },
    ['Mixed reporting range: use the current UTC month and a cutoff within it'],
  ],
  [
    'a day after the cutoff',
    { reportAsOf: '2026-03-01T12:00:00.000Z' },
    ['Daily bucket is outside the reporting range', 'Daily bucket is outside the reporting range'],
  ],
  [
    'an agent twice',
    { inventory: [payload.inventory[0], payload.inventory[0]] },
    ['Duplicate inventory or group identity'],
  ],
  [
    'a group that costs more than its agents',
    { groups: [{ ...workflows, costUsdMicros: 600 }], totals: { ...payload.totals, costUsdMicros: 600 } },
    ['Group and agent cost do not reconcile', 'Daily cost does not reconcile'],
  ],
  [
    'work without a kind',
    { groups: [{ ...workflows, agents: [{ ...agent, paidFor: [] }] }] },
    ['Usage-class cost does not reconcile'],
  ],
  [
    'a wrong total',
    { totals: { costUsdMicros: 1, counts: none } },
    ['Total cost does not reconcile', 'Total counts do not reconcile'],
  ],
  [
    'a question to upkeep',
    {
      groups: [{ ...shared, kind: 'upkeep', counts: { ...none, questionsRecorded: 1 } }],
      totals: { costUsdMicros: 500, counts: { ...none, questionsRecorded: 1 } },
    },
    ['Upkeep contains cost only', 'Shared buckets do not contain agent questions'],
  ],
])('%s', (_what, changes, messages) => {
  // The spread is shallow, so a case replaces whole top-level fields. A report that passes has no
  // error, which reads as an empty list.
  const { error } = OrgArmPayloadSchema.safeParse({ ...payload, ...changes });
  expect(error?.issues.map(({ message }) => message) ?? []).toEqual(messages);
});

// Only the outermost `digest` is left out; one deeper down is content. Keys are sorted, while
// arrays keep their order.
test('the same content has the same text', () => {
  expect(canonicalOrgArmPayload({ b: [1, null, { z: 'ä', digest: 1 }], a: true, digest: 'x' })).toBe(
    '{"a":true,"b":[1,null,{"digest":1,"z":"ä"}]}',
  );
});
