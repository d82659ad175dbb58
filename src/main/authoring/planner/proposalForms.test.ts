/*
 * These tests cover the way of a model's proposal to a compiled plan: the mending of its wording,
 * the schemas it is shown, the worked example, the lint, the detection of repeated failures and
 * the report. Most give a small input and compare the whole result. The loop test is the
 * exception, because its calls build on one another through a count kept under the same session
 * id. The worked example is taken through the real compiler and the lint, so a change in either
 * that breaks it shows up here.
 */
import { expect, test } from 'vitest';
import { offered, workspaceWith } from '#main/plans/compile.fixture.ts';
import { compileInContext } from '#main/plans/compileSemanticPlan.ts';
import { makeError } from '#main/plans/index.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import { SemanticCompileResultSchema } from '#shared/schemas/semanticCompileResult.ts';
import {
  SEMANTIC_PLAN_VERSION,
  SemanticOperationSchema,
  SemanticPlanSchema,
} from '#shared/schemas/semanticPlan.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { recordSemanticCompileAttempt } from '../pipeline/loopBreaker.ts';
import { proposeSemanticPlanLint } from '../review/semanticPlanLint.ts';
import { shapeCompileReport } from './compileReport.ts';
import { getRequirementsJsonSchema, getSemanticPlanJsonSchema } from './proposalSchemas.ts';
import { fillCadenceTimezone, normalizeRequirements, normalizeSemanticPlan } from './repairProposal.ts';
import { SEMANTIC_IR_WORKED_EXAMPLE_JSON } from './workedExample.ts';

useTestDatabase();

// The first row is JSON text with an alias and a blank zone; both are mended, while UTC in the
// second row stays. "constructor" is a name every plain object inherits, so it would expose an
// alias lookup that also finds inherited keys. Aliases are replaced only where known: "Integer"
// becomes "number", "Text" and the stray 3 stay. Text that holds a list and not an object comes
// back as the same text.
test.each([
  ['{"cadence":{"kind":"cron","timezone":" "}}', { cadence: { kind: 'schedule', timezone: 'Europe/Oslo' } }],
  [{ cadence: { kind: 'schedule', timezone: 'UTC' } }, { cadence: { kind: 'schedule', timezone: 'UTC' } }],
  [{ cadence: { kind: 'constructor' } }, { cadence: { kind: 'constructor' } }],
  [{ entity: { label: 'Lead' } }, { entity: { type: 'Lead' } }],
  [
    { inputs: [{ type: 'Integer' }, { type: 'Text' }, 3] },
    { inputs: [{ type: 'number' }, { type: 'Text' }, 3] },
  ],
  ['[{}]', '[{}]'],
])('the requirements %j are read as %j', (given, read) => {
  // Aliases are mended before the zone is filled in, so "cron" is already "schedule" by then. The
  // "constructor" row shows that a cadence of another kind gets no zone.
  expect(fillCadenceTimezone(normalizeRequirements(given).value, 'Europe/Oslo').value).toEqual(read);
});

test('only an exact alias of an operation type is mended', () => {
  // "Search" differs from a known type only in its capital and is still left alone. The list of
  // repairs names the second operation only, counted from zero.
  expect(normalizeSemanticPlan({ operations: [{ type: 'Search' }, { type: 'send' }] })).toEqual({
    value: { operations: [{ type: 'Search' }, { type: 'send_message' }] },
    applied: [{ path: 'operations[1].type', from: 'send', to: 'send_message' }],
  });
});

test('the model is shown flat, described schemas in which a default makes a field optional', () => {
  const description = expect.any(String);
  // The cadence arrives as one object with its kinds in an enum. Only the kind is required, since
  // the other fields belong to some kinds and not to others.
  expect(getRequirementsJsonSchema()).toMatchObject({
    required: ['cadence', 'output'],
    properties: {
      cadence: {
        required: ['kind'],
        properties: { kind: { enum: ['manual', 'schedule', 'skipped'] }, humanLabel: { description } },
      },
    },
  });
  expect(getSemanticPlanJsonSchema()).toMatchObject({
    properties: {
      operations: {
        items: { required: ['id', 'type', 'title', 'goal'], properties: { goal: { description } } },
      },
    },
  });
  // Searches the whole text, so a leftover key is found at whatever depth it sits.
  expect(JSON.stringify([getRequirementsJsonSchema(), getSemanticPlanJsonSchema()])).not.toMatch(
    /"(oneOf|default|\$schema|\$ref)"|"additionalProperties":false/,
  );
});

test('the example in the prompt compiles, without a question or a finding', () => {
  const { requirements, semanticPlan } = JSON.parse(SEMANTIC_IR_WORKED_EXAMPLE_JSON);
  // The version is supplied here, and one within the example would override it.
  const plan = SemanticPlanSchema.parse({ version: SEMANTIC_PLAN_VERSION, ...semanticPlan });
  // The compiler has to find a tool for every step, so the workspace offers what the example
  // needs.
  const tools = [
    offered('gov', 'search_federal_notices', { query: 'string' }),
    offered('gov', 'search_state_notices', { query: 'string' }),
    offered('mail', 'gmail_send', { to: 'string', subject: 'string', body: 'string' }),
  ];
  const compiled = compileInContext(
    plan,
    AuthoringRequirementsSchema.parse(requirements),
    [],
    workspaceWith(tools),
  );
  expect(compiled).toMatchObject({ status: 'compiled', errors: [] });
  expect(proposeSemanticPlanLint(plan, 'default')).toEqual([]);
});

// In this notation "c<b" is an operation c that depends on b. A single letter becomes a "verify"
// operation, and a longer id is also its type. The fourth row lists c before the b it depends on
// and has no finding, so the order of the list does not matter. The last row passes a recipient,
// which settles the missing destination.
test.each<[string, string, object?]>([
  ['a<x', 'dangling_dependsOn'],
  ['a a b<a', 'dup_op_id'],
  ['a b<x', 'dangling_dependsOn orphan_op unreachable_subgraph'],
  ['a c<b b<a', ''],
  ['search_records send_message<search_records', 'delivery_without_destination producer_missing_query'],
  ['fetch_records send_message<fetch_records', '', { to: 'ada@example.org' }],
])('the lint of "%s" finds "%s"', (plan, rules, toolArgs = {}) => {
  const operations = plan.split(' ').map((text) => {
    const [id = '', ...dependsOn] = text.split('<');
    return SemanticOperationSchema.parse({
      id,
      type: id.length > 1 ? id : 'verify',
      title: '',
      goal: '',
      dependsOn,
      toolArgs,
    });
  });
  const findings = proposeSemanticPlanLint({ operations }, 'default');
  // Joining the rules checks their number and order too; a plan without findings gives an empty
  // text.
  expect(findings.map(({ rule }) => rule).join(' ')).toBe(rules);
});

/**
 * These errors differ in their step alone, so "ab" below stands for two errors, at steps a and b.
 */
const unresolved = (stepId: string) => makeError('tool_unresolved', 'No such tool', { stepId });

test('a loop is the same hard errors in a row, in whatever order', () => {
  // "ab" and "ba" are the same errors, so the count goes 1, 2. An attempt without errors resets it
  // to 0, and "ac" after "ab" starts again at 1. The third "ac" in a row, written "ca", is the
  // loop, after which the count starts afresh at 1.
  const attempts = ['ab', 'ba', '', 'ab', 'ac', 'ac', 'ca', 'ac'].map((steps) => {
    const { streakCount, loopDetected } = recordSemanticCompileAttempt('s', steps.split('').map(unresolved));
    return loopDetected ? 'loop' : streakCount;
  });
  expect(attempts).toEqual([1, 2, 0, 1, 1, 2, 'loop', 1]);
});

test('the report counts an error of both compiles once, and lists only the first', () => {
  const errors = Array.from({ length: 30 }, (_, at) => unresolved(`s${at}`));
  // The semantic result holds s0 and s1, and the diagnostics hold all 30 in reverse, so 32 entries
  // make 30 different errors.
  const report = shapeCompileReport({
    semantic: SemanticCompileResultSchema.parse({ status: 'compiled', errors: errors.slice(0, 2) }),
    diagnostics: {
      compilationErrors: errors.toReversed(),
      advisories: [],
      missingTools: [],
      lastComputedAt: 'now',
    },
  });
  expect(report).toMatchObject({ ok: false, status: 'compiled', source: 'merged', errorCount: 30 });
  // The list is cut to 25 while errorCount still tells the full number.
  expect(report.errors).toHaveLength(25);
  // The semantic errors come first, then the others in their own order, which begins at s29.
  expect(report.errors.slice(0, 3).map(({ stepId }) => stepId)).toEqual(['s0', 's1', 's29']);
});
