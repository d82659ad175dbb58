/*
 * Checks the round trip between the compiler's requirements and the form that the owner edits. One
 * parsed record is turned into a session at load, and the tests spread changes over that shared
 * session before mapping it back. What the form cannot express has to return through the semantic
 * context that the session carries.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { AuthoringRequirementsSchema } from './authoringRequirements.ts';
import { irRequirementsToSession, sessionRequirementsToAuthoringRequirements } from './requirementMapping.ts';

const schedule = {
  kind: 'schedule',
  cron: '0 8 * * 1',
  timezone: 'America/Los_Angeles',
  humanLabel: 'Mondays',
};
/**
 * The first two sources differ only in fields the form drops, so on the way back just their order
 * tells them apart.
 */
const requirements = AuthoringRequirementsSchema.parse({
  cadence: schedule,
  sources: [
    { id: 'govcon', label: 'Tenders', kind: 'mcp_tool', toolName: 'search_federal', selectedByUser: true },
    { id: 'state', label: 'Tenders', kind: 'mcp_tool', toolName: 'search_state' },
    { id: 'src_2', label: 'News', kind: 'web_source', url: 'https://news.example' },
  ],
  entity: { type: 'tender', collectionName: 'tenders', dedupStream: 'tenders:all', identityHint: 'url' },
  window: { kind: 'lookback_days', days: 30 },
  output: {
    shape: 'email',
    destination: { kind: 'email', target: 'me@example.com' },
  },
  inputs: [
    { id: 'i1', name: 'urgent', type: 'boolean', label: 'Urgent only', required: true, defaultValue: true },
    {
      id: 'i2',
      name: 'area',
      type: 'select',
      label: 'Area',
      required: true,
      sampleValue: 'EU',
      options: ['EU', 'US'],
    },
  ],
  constraints: ['No duplicates'],
});
const session = irRequirementsToSession(requirements);

test('what the owner leaves alone comes back as the compiler knew it', () => {
  expect(session).toMatchObject({
    cadence: { kind: 'cron', expression: '0 8 * * 1' },
    outputDestination: { kind: 'email_recipient', target: 'me@example.com' },
    surfaceToPulse: true,
    inputs: [
      { name: 'urgent', type: 'string', sampleValue: true },
      { name: 'area', type: 'enum', sampleValue: 'EU' },
    ],
  });
  // The form has no boolean type, so "urgent" travels as a string and regains its type from the
  // context. Its default of true fills the missing sample value, which is the one difference after
  // the round trip.
  const [urgent, area] = requirements.inputs;
  expect(sessionRequirementsToAuthoringRequirements(session)).toEqual({
    ...requirements,
    inputs: [{ ...urgent, sampleValue: true }, area],
  });
});

test('published records fit the owner’s form, and still go where they went', () => {
  const destination = { kind: 'pack_records', packId: 'tenders', recordType: 'tender' } as const;
  const records = irRequirementsToSession({ ...requirements, output: { shape: 'records', destination } });
  expect(records).toMatchObject({ outputShape: 'artifact', outputDestination: { kind: 'feed' } });
  expect(records.semanticContext?.output.shape).toBe('records');
  expect(sessionRequirementsToAuthoringRequirements(records).output.destination).toEqual(destination);
});

// An unchanged cron expression returns the context's schedule with its time zone; a changed one
// falls back to UTC, and a weekly rhythm reaches the compiler as manual.
test.each([
  [{ kind: 'cron', expression: '0 8 * * 1' }, schedule],
  [
    { kind: 'cron', expression: '0 9 * * 1' },
    { kind: 'schedule', cron: '0 9 * * 1', timezone: 'UTC', humanLabel: 'Cron schedule' },
  ],
  [{ kind: 'weekly', dayOfWeek: 1 }, { kind: 'manual' }],
  [{ kind: 'skipped' }, { kind: 'skipped' }],
] as const)('the owner’s cadence %j', (cadence, expected) => {
  expect(sessionRequirementsToAuthoringRequirements({ ...session, cadence }).cadence).toEqual(expected);
});

test('a source that the owner renames or adds gets an id of its own', () => {
  const [federal, state, news] = session.sources;
  // The new label and connection break the match with "state". Its position would give src_2, but
  // the news source keeps that id, so counting goes on to src_3.
  const sources = [federal!, news!, { ...state!, label: 'State tenders', connectionId: 'c1' }];
  expect(sessionRequirementsToAuthoringRequirements({ ...session, sources }).sources).toMatchObject([
    { id: 'govcon', toolName: 'search_federal' },
    { id: 'src_2' },
    { id: 'src_3', label: 'State tenders', kind: 'mcp_tool', selectedByUser: false },
  ]);
});

test('the requirements can be shown to the planner as JSON Schema', () => {
  const { properties } = z.toJSONSchema(AuthoringRequirementsSchema);
  // The empty objects accept any variant; the list must still have three, with the schedule
  // second.
  expect(properties?.cadence).toMatchObject({
    oneOf: [{}, { required: expect.arrayContaining(['cron']) }, {}],
  });
});
