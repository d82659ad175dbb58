/*
 * Pins down the wording and ordering that the details pane shows: crew rows, the sentence for a
 * scheduled check, the sentence for a live one, the tone of an activity label and the time left
 * until a moment. Each case calls a plain function with fixed input, so nothing is rendered and no
 * clock is read. Dates are short ISO strings, which sort as text in the order of time.
 */
import { expect, it } from 'vitest';
import { timeUntil } from '#renderer/ui/formatTimeAgo.ts';
import { activityStatusVariant, liveSentence, scheduledSentence } from './activity/activityWords.ts';
import { crewRows, type Machinery } from './crewRows.ts';

it('shows a ready-made room by its faces, and then whoever has none', () => {
  // Every member is removable here, so a `removable: false` in a result must come from the
  // grouping and not from the member.
  const member = (agentId: string, ...responsibilities: string[]) => ({
    agentId,
    agentName: agentId,
    name: agentId,
    responsibilities,
    removable: true,
  });
  // Each time serves both as the workflow's id and as its last completion; without times the face
  // has no workflows, and its row expects null.
  const face = (name: string, agentIds: string[], ...times: string[]) => ({
    name,
    agentIds,
    workflows: times.map((at) => ({ playbookId: at, lastCompleted: { at } })),
  });
  const machinery = {
    crew: [member('added'), member('a', 'Scan'), member('b', 'Scan', 'Write')],
    personas: [
      face('Scout', ['a', 'a', 'b'], '2030-02', '2030-01'),
      face('Ghost', ['gone']),
      face('Writer', ['b']),
    ],
  } as unknown as Machinery;
  // `toMatchObject` ignores extra fields but compares array length, so this also proves that
  // Ghost, whose one agent is not in the crew, gets no row. Scout names `a` twice and lists it
  // once, `Scan` from two members is merged, and 2030-02 wins over 2030-01. `b` stands under both
  // Scout and Writer.
  expect(crewRows(machinery, true)).toMatchObject([
    {
      key: 'persona-Scout',
      agents: [{ agentId: 'a' }, { agentId: 'b' }],
      lastCompletedAt: '2030-02',
      responsibilities: ['Scan', 'Write'],
      removable: false,
    },
    { key: 'persona-Writer', lastCompletedAt: null },
    { key: 'added', removable: true },
  ]);
  // Without faces there is one row per member, in crew order.
  expect(crewRows(machinery, false).map(({ key }) => key)).toEqual(['added', 'a', 'b']);
});

// The check is dated 2030-01-02: a probe of the 3rd is newer and leads, one of the 1st is older
// and gives way.
it.each([
  ['completed', '2030-01-03', 'Nothing new'],
  ['completed', '2030-01-01', 'Two need you!'],
  ['failed', '2030-01-01', 'The previous check stopped before completion'],
] as const)('leads with the newer of a %s check and a quiet probe of %s', (status, checkedAt, lead) => {
  const probe = { status: 'no_change', checkedAt, detail: 'Nothing new.' } as const;
  // One closing mark is cut before the semicolon: `Two need you!!` keeps a single `!`.
  expect(scheduledSentence(null, { status, summary: 'Two need you!!' }, probe, '2030-01-02')).toBe(
    `${lead}; waiting for the next scheduled check.`,
  );
});

// A status other than running comes before the cut-off, and the cut-off before the calls. After
// that the first call decides, and one that failed reads like one that finished.
it.each([
  ['paused', true, 'running', 'The check stopped; refreshing its outcome.'],
  ['running', true, 'running', 'Reconnecting to the check; live activity is temporarily unavailable.'],
  ['running', false, 'running', 'Reading the new mail.'],
  ['running', false, 'requested', 'Preparing the next action: read new mail.'],
  ['running', false, 'error', 'The last action finished; deciding what to do next.'],
] as const)(
  'follows a %s check (cut off: %s) whose first call is %s',
  (status, isCutOff, first, sentence) => {
    expect(
      liveSentence(status, isCutOff, [
        { tool: 'scan_source', status: first },
        { tool: 'other', status: 'done' },
      ]),
    ).toBe(sentence);
  },
);

it('gives each label of the activity its tone', () => {
  expect(
    ['Queued', 'Done with issues', 'Stopped', 'Needs you', 'Interrupted'].map(activityStatusVariant),
  ).toEqual(['running', 'warning', 'destructive', 'warning', 'warning']);
});

it.each([
  [-5, 'in under a minute'],
  [60, 'in under a minute'],
  [61, 'in 1m'],
  [3599, 'in 59m'],
  [35 * 3600, 'in 1d'],
  [36 * 3600, 'in 2d'],
])('says how long %i seconds are', (seconds, label) => {
  // With 0 as the present, the date lies exactly `seconds` ahead.
  expect(timeUntil(new Date(seconds * 1000).toISOString(), 0)).toBe(label);
});
