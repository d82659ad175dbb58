/*
 * Starts from one section that satisfies all the rules and replaces some of its fields per row,
 * then compares the messages that come back. Rows that break one rule also adjust the neighbouring
 * fields, so that no second message appears unless the row expects it.
 */
import { expect, test } from 'vitest';
import { codingAgentsSectionSchema, type CodingAgentsSection } from './codingAgentsSection.ts';

/** One priced and one unpriced model, and an agent, on the second of two days. */
const section: CodingAgentsSection = {
  version: 1,
  windowStart: '2026-03-01',
  windowEnd: '2026-03-02',
  excludedSessions: 1,
  tools: [{ tool: 'claude_code', versions: ['2.1.0'], filesRead: 1, filesUnrecognized: 0 }],
  days: [
    {
      day: '2026-03-02',
      tool: 'claude_code',
      sessions: 1,
      costUsdMicros: 500,
      unpricedTokens: 7,
      agentRuns: 2,
    },
  ],
  models: [
    { tool: 'claude_code', model: 'opus', priced: true, days: [[1, 500, 10]] },
    { tool: 'claude_code', model: 'opus', priced: false, days: [[1, 0, 7]] },
  ],
  agents: [{ name: 'Explore', source: 'builtin', description: null, days: [[1, 2]] }],
};

/**
 * The merge is shallow: a changed field replaces the whole list. Repeated messages are folded into
 * one, since a rule may fail for several entries.
 */
const problemsOf = (changes: object) => {
  const parsed = codingAgentsSectionSchema.safeParse({ ...section, ...changes });
  return parsed.success ? [] : [...new Set(parsed.error.issues.map(({ message }) => message))];
};
const [day] = section.days;
const [priced, unpriced] = section.models;
const [agent] = section.agents;

// From 1 December to 2 March, both included, is 31 + 31 + 28 + 2 = 92 days, the longest window;
// one day earlier makes 93. The doubled priced model raises the day's cost to 1000, so that only
// the duplicate is reported.
test.each<[object, string[]]>([
  [{}, []],
  [{ windowStart: '2025-12-01', models: [], days: [], agents: [] }, []],
  [
    { windowStart: '2025-11-30', models: [], days: [], agents: [] },
    ['Coding-agent window must cover 1 to 92 days'],
  ],
  [{ windowStart: '2026-03-03' }, ['Coding-agent window must cover 1 to 92 days']],
  [{ windowStart: '2026-02-30' }, ['Invalid coding-agent window']],
  [{ days: [{ ...day, costUsdMicros: 400 }] }, ['Coding-agent cost does not reconcile with its models']],
  [
    { days: [], models: [unpriced], agents: [] },
    ['Coding-agent unpriced tokens do not reconcile with its models'],
  ],
  [{ models: [priced, { ...unpriced, days: [[1, 3, 7]] }] }, ['Unpriced models carry tokens, not cost']],
  [
    { models: [priced, priced, unpriced], days: [{ ...day, costUsdMicros: 1000 }] },
    ['Duplicate coding-agent model'],
  ],
  [{ agents: [{ ...agent, name: 'mine' }] }, ['Unknown built-in agent']],
  [{ agents: [{ ...agent, name: 'mine', source: 'other' }] }, ['Unlisted agents are reported as other']],
  [{ agents: [{ ...agent, description: 'x' }] }, ['Only repository agents carry a description']],
  [
    { days: [day, { ...day, tool: 'codex', costUsdMicros: 0, unpricedTokens: 0, agentRuns: 1 }] },
    ['Codex has no named agents', 'Coding-agent runs do not reconcile with its agents'],
  ],
])('%o', (changes, problems) => {
  expect(problemsOf(changes)).toEqual(problems);
});

test('nothing that is not listed travels', () => {
  expect(problemsOf({ path: '/home/ann' })).toHaveLength(1);
  expect(problemsOf({ days: [{ ...day, folder: '/home/ann' }] })).toHaveLength(1);
  // Offsets count from 0, so 91 is the last one the schema takes and 92 fails before the window is
  // even considered.
  expect(problemsOf({ models: [{ ...priced, days: [[92, 0, 0]] }] })[0]).toMatch('Too big');
});
