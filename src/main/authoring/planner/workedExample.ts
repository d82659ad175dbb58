/*
 * Holds one complete example of requirements and plan, and hands it out whole as JSON text or cut
 * down to the members in which a proposal went wrong. Both halves describe the same weekly digest
 * and refer to each other by plain strings, such as source ids, the entity type and the path of
 * the destination. The type checker does not compare those strings, so a rename in one half has to
 * be repeated in the other. The constants are built once, when the module loads.
 */
import type { z } from 'zod';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import { SEMANTIC_PLAN_VERSION, type SemanticPlanSchema } from '#shared/schemas/semanticPlan.ts';
import { asWritten } from './asWritten.ts';

/**
 * `as const` keeps `mcp_tool` a literal, which the fixture's type needs.
 */
const source = (id: string, label: string, toolName: string) =>
  ({ id, label, kind: 'mcp_tool', toolName, selectedByUser: true }) as const;
/**
 * For fields a record may lack; the required ones are written out in the fixture.
 */
const optional = (name: string, type: string) =>
  ({ name, type, source: 'extracted', required: false }) as const;

/** Two sources, to show how two searches feed one operation. */
const REQUIREMENTS_CANONICAL_FIXTURE: AuthoringRequirements = {
  cadence: {
    kind: 'schedule',
    cron: '0 8 * * 1',
    timezone: 'America/Los_Angeles',
    humanLabel: 'Every Monday at 8:00 AM PT',
  },
  sources: [
    source('federal', 'Federal contract notices', 'search_federal_notices'),
    source('state', 'State contract notices', 'search_state_notices'),
  ],
  entity: {
    type: 'rfp_record',
    pluralLabel: 'Requests for proposals',
    identityHint: 'url',
    fieldShape: [
      {
        name: 'url',
        type: 'url',
        source: 'extracted',
        required: true,
        examples: ['https://example.gov/notice/1'],
      },
      { name: 'title', type: 'string', source: 'extracted', required: true },
      optional('agency', 'string'),
      optional('deadline', 'date'),
      optional('naics', 'string'),
      { name: 'source', type: 'string', source: 'static', required: true, examples: ['federal', 'state'] },
    ],
  },
  window: { kind: 'lookback_days', days: 30 },
  output: { shape: 'email', destination: { kind: 'email', target: 'owner@example.com' } },
  inputs: [
    {
      id: 'lookback_days',
      name: 'lookback_days',
      type: 'number',
      label: 'Lookback days',
      required: true,
      defaultValue: 30,
    },
  ],
  constraints: ['Leave out notices whose deadline has passed.'],
  examples: [],
};

/**
 * The input side of the schema: what may be written before defaults are filled in, which is the
 * form a model has to produce.
 */
type WrittenPlan = z.input<typeof SemanticPlanSchema>;
type WrittenOperation = WrittenPlan['operations'][number];

/**
 * Fills in the members that most steps of the example leave empty. `rest` is spread last and can
 * replace them, as `keep_new` does with `onEmpty`.
 */
const operation = (
  id: string,
  type: WrittenOperation['type'],
  title: string,
  goal: string,
  rest: Partial<WrittenOperation>,
): WrittenOperation => ({
  id,
  type,
  title,
  goal,
  sourceRefs: [],
  dependsOn: [],
  constraints: [],
  unresolvedSlots: [],
  onEmpty: 'continue',
  ...rest,
});

/**
 * Shared by the steps that hand on records. `entityType` repeats `entity.type` of the
 * requirements, and `recordShape` names the place of the field list there.
 */
const records = {
  entityType: 'rfp_record',
  outputContract: { produces: 'records', recordShape: 'entity.fieldShape' },
} as const;

/**
 * One id fills several places: `federal` gives the operation `search_federal` and the source
 * reference `federal`. It must therefore be an id from `sources`, and `join_notices` must name the
 * result in its `dependsOn`. The 30 days in the goal repeat the window of the requirements.
 */
const search = (id: string) =>
  operation(
    `search_${id}`,
    'search_records',
    `Search ${id} notices`,
    `Find ${id} notices for "signage" that were posted in the last 30 days.`,
    { ...records, sourceRefs: [id], query: 'signage' },
  );

/**
 * The steps form one chain after the two searches: join, keep the new, collect, write, send. Each
 * names its forerunner in `dependsOn`, so a step put in between needs the `dependsOn` of its
 * successor changed too. With nothing new, `keep_new` skips the steps after it, so no empty digest
 * goes out.
 */
const SEMANTIC_PLAN_CANONICAL_FIXTURE: WrittenPlan = {
  version: SEMANTIC_PLAN_VERSION,
  archetype: 'record_pipeline',
  title: 'Weekly digest of signage bids',
  objective: 'Every week, search both services for signage bids and e-mail one digest of the new ones.',
  operations: [
    search('federal'),
    search('state'),
    operation(
      'join_notices',
      'aggregate',
      'Join both lists',
      'Join the notices of both services into one list that names each URL once.',
      { ...records, dependsOn: ['search_federal', 'search_state'] },
    ),
    operation(
      'keep_new',
      'filter_unseen',
      'Keep the new ones',
      'Drop records whose URL an earlier run has seen.',
      {
        ...records,
        dependsOn: ['join_notices'],
        onEmpty: 'skip_downstream',
      },
    ),
    operation('collect', 'stage_records', 'Collect them', "Save the new records to this run's collection.", {
      ...records,
      dependsOn: ['keep_new'],
    }),
    operation(
      'write_digest',
      'draft_message',
      'Write the digest',
      'Write a body that lists the title, agency, deadline, NAICS code, source and link of each record.',
      { dependsOn: ['collect'], outputContract: { produces: 'message' } },
    ),
    operation('send_digest', 'send_message', 'Send the digest', 'E-mail the digest to the owner.', {
      dependsOn: ['write_digest'],
      outputContract: { produces: 'none' },
      destinationRef: 'requirements.output.destination',
    }),
  ],
};

export const SEMANTIC_IR_WORKED_EXAMPLE_JSON = JSON.stringify(
  asWritten({ requirements: REQUIREMENTS_CANONICAL_FIXTURE, semanticPlan: SEMANTIC_PLAN_CANONICAL_FIXTURE }),
);

type Path = readonly PropertyKey[];

/** The members in which the paths begin; the whole when they begin in none. */
function narrowFixture(fixture: Record<string, unknown>, pathOrPaths: Path | readonly Path[]): object {
  // Tells one path from a list of paths by the first element, which is an array only in a list. An
  // empty list becomes one empty path, which matches no member and so leads to the whole fixture.
  const paths = (Array.isArray(pathOrPaths[0]) ? pathOrPaths : [pathOrPaths]) as readonly Path[];
  // Only the first key of a path counts: `operations.2.type` and `operations.0.id` both give the
  // whole `operations` list, and `Object.fromEntries` keeps it once. `Object.hasOwn` stops a key
  // such as `constructor` from matching something inherited.
  const members = paths.flatMap(([key]) =>
    typeof key === 'string' && Object.hasOwn(fixture, key) ? [[key, fixture[key]] as const] : [],
  );
  // Paths that match nothing are dropped as long as another one matches.
  return members.length > 0 ? Object.fromEntries(members) : fixture;
}

export const getRequirementsSampleShapeForPath = (paths: Path | readonly Path[]): object =>
  narrowFixture(REQUIREMENTS_CANONICAL_FIXTURE, paths);

export const getSemanticPlanSampleShapeForPath = (paths: Path | readonly Path[]): object =>
  narrowFixture(SEMANTIC_PLAN_CANONICAL_FIXTURE, paths);
