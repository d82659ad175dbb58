/*
 * Follows an owner-edited plan from checking and ordering its operations, through putting
 * approvals, wires and contracts on physical steps, to turning such steps into those of a
 * playbook. Small builders make operations and steps with matching ids, because the code under
 * test pairs the two by id. The steps are changed in place, so the tests look at the arrays they
 * passed in. A group in between checks when records passed between operations count as durable, on
 * a small plan and then on the packs.
 */
import { describe, expect, it } from 'vitest';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { INBOX_TRIAGE_AUTHORING_REQUIREMENTS as REQUIREMENTS } from '#shared/packs/seeds/inboxSeeds.ts';
import { HANDS_ON_RECORDS, operation } from '#shared/packs/seeds/seedBuilders.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation, SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import type { CatalogTool } from './context/toolCatalog.ts';
import { deriveStepName, projectPhysicalPlanToPlaybookSteps } from './playbookSteps.ts';
import { checkRecordsDurability } from './recordsDurability.ts';
import {
  applyWorkflowGraphBindings,
  applyWorkflowStepContracts,
  prepareWorkflowGraph,
  validateWorkflowGraph,
} from './workflowGraph.ts';

/**
 * The given fields are spread last and so override the defaults; gate relies on this to turn a
 * send_message into an approval.
 */
const op = (id: string, dependsOn: string[] = [], fields: Partial<SemanticOperation> = {}) =>
  operation({ id, type: 'send_message', title: `Title ${id}`, goal: `Goal ${id}`, dependsOn, ...fields });
const gate = (id: string, approvalTarget: string, dependsOn: string[] = []) =>
  op(id, dependsOn, { type: 'ask_approval', approvalTarget });
/**
 * Only operations marked this way have their prerequisites copied to the bound step, and a single
 * one in the plan is enough to have the compiled steps sorted.
 */
const edited = (id: string, dependsOn: string[]) => op(id, dependsOn, { userEditedFields: ['dependsOn'] });
const planOf = (...operations: SemanticOperation[]): SemanticPlan => ({
  version: 'semantic-ir/0.1',
  archetype: 'custom',
  title: '',
  objective: '',
  operations,
});
/**
 * The default toolName lets an approval be put on the step. The read-only case has to clear it and
 * list allowedTools instead.
 */
const step = (id: string, fields: Partial<PhysicalStep> = {}): PhysicalStep => ({
  id,
  goal: `Goal ${id}`,
  stepType: 'tool_call',
  actionType: 'send',
  toolName: 'gmail_send',
  riskLevel: 'low',
  approvalRequired: false,
  successCriteria: [],
  ...fields,
});
const idsOf = (items: readonly { id: string }[]) => items.map(({ id }) => id);
const wireFrom = (fromStepId: string) => [{ fromStepId, fromField: 'draft', toField: 'body' }];

describe('a workflow edited as a graph', () => {
  it('is put in dependency order, and otherwise left in its own', () => {
    // After a, the scan skips b, which waits on c, and takes c. It then starts again from the
    // front and finds b before d. Sorting by depth would have put d ahead of b.
    const plan = planOf(op('a'), op('b', ['c']), op('c', ['a']), op('d'));
    expect(idsOf(validateWorkflowGraph(plan).operations)).toEqual(['a', 'c', 'b', 'd']);
  });

  it("gives its approvals, wires and prerequisites to the bound steps, which follow the owner's order", () => {
    // The gate g waits on f and guards s. So x, which the owner placed after g, has to wait on f
    // once g has no step of its own.
    const plan = planOf(
      edited('x', ['g']),
      op('f'),
      { ...gate('g', 's', ['f']), completionGuidance: ['The sum is right'] },
      op('s', ['g', 'f'], { inputBindings: wireFrom('f') }),
    );
    // Steps and decisions are changed in place but the plan must not be; the copy is compared at
    // the end.
    const before = structuredClone(plan);
    // s names both g and f, and g stands for f, so the two collapse into one. The array lengths
    // have to match as well, which shows that g is gone. The order is still the plan's own, with x
    // before f.
    expect(prepareWorkflowGraph(plan).bindingPlan.operations).toMatchObject([
      { id: 'x', dependsOn: ['f'] },
      { id: 'f' },
      { id: 's', dependsOn: ['f'] },
    ]);
    // x must follow f through its edited dependsOn. For s only the wire counts, as its dependsOn
    // was not edited and is not copied. So f moves to the front while x and s keep their order.
    const steps = [step('x'), step('s'), step('f')];
    const decisions: CompileDecision[] = [];
    applyWorkflowGraphBindings(plan, steps, decisions);
    expect(steps).toMatchObject([
      { id: 'f', title: 'Title f', approvalRequired: false },
      { id: 'x', dependsOn: ['f'], approvalRequired: false },
      {
        id: 's',
        approvalRequired: true,
        humanApproval: {
          operationId: 'g',
          title: 'Title g',
          instructions: expect.stringMatching(/Goal g.*sum/s),
        },
        inputSources: wireFrom('f'),
      },
    ]);
    expect(decisions).toMatchObject([{ kind: 'approval_set', operationId: 'g', stepId: 's' }]);
    expect(plan).toEqual(before);
  });

  // Without a toolName the allowed tools decide, and these two only read, so there is nothing to
  // approve.
  const readOnly = step('s', { toolName: undefined, allowedTools: ['query_records', 'read_document'] });
  // Each row gives a part of the message, the operations and perhaps the steps. Edited, gated or
  // wired operations are used because a plan with none of these is not validated. Rows without
  // steps fail before a step is looked up, except for the unbound approval target, where the empty
  // list is the cause.
  it.each<[string, SemanticOperation[], PhysicalStep[]?]>([
    ['Step IDs must be unique.', [edited('a', []), op('a')]],
    ['A step cannot connect to itself.', [edited('a', ['a'])]],
    ['A connection refers to a missing step.', [edited('a', ['gone'])]],
    ['Approval must guard its target step.', [gate('g', 's'), op('s')]],
    ['Approval must guard its target step.', [op('g', [], { approvalTarget: 's' }), op('s', ['g'])]],
    ['This connection would create a cycle.', [gate('g', 's', ['s']), op('s', ['g'])]],
    ['has no valid target.', [gate('g', 's'), op('s', ['g'], { type: 'search_records' })]],
    ['could not bind approval target s.', [gate('g', 's'), op('s', ['g'])]],
    ['no publication action to approve.', [gate('g', 's'), op('s', ['g'])], [readOnly]],
    ['An input source could not be compiled.', [op('s', [], { inputBindings: wireFrom('a') })], [step('s')]],
    ['A prerequisite could not be compiled.', [op('a'), edited('s', ['a'])], [step('s')]],
    [
      'contains a cycle or unresolved prerequisite.',
      [op('a'), edited('s', ['a'])],
      [step('a', { inputSources: wireFrom('s') }), step('s')],
    ],
  ])('is refused: %s', (message, operations, steps = []) => {
    // The last row passes validation, since its operations form no cycle. The wire already on step
    // a closes one with the edited prerequisite of s, and only the final sort of the steps can see
    // that.
    expect(() => applyWorkflowGraphBindings(planOf(...operations), steps, [])).toThrow(message);
  });

  it('tells each step when it is done and which fields it hands on', () => {
    // Sixty properties exceed the limit of 50 output fields. All but p0 have a list as their type,
    // which comes out as unspecified.
    const properties = Object.fromEntries(
      Array.from({ length: 60 }, (_, index) => [
        `p${index}`,
        { type: index ? ['string', 'null'] : 'string' },
      ]),
    );
    const wide = { name: 'wide', outputSchema: { type: 'object', properties, required: ['p0'] } };
    const tools = new Map([['wide', wide as unknown as CatalogTool]]);
    const plan = planOf(
      op('a', [], { type: 'search_records', outputContract: HANDS_ON_RECORDS }),
      op('b', [], {
        type: 'rank_records',
        outputContract: HANDS_ON_RECORDS,
        completionGuidance: ['All scored'],
      }),
      op('c', [], { type: 'draft_message' }),
    );
    // The tool of a has an output schema, which takes precedence over the entity's shape. The tool
    // of b is not in the map, so its fields come from the entity. For c there is neither a schema
    // nor a contract, only what its type produces.
    const [a, b, c] = [
      step('a', { toolName: 'wide' }),
      step('b', { toolName: 'llm_judgment', staticInputs: { goal: 'Score' } }),
      step('c'),
    ];
    applyWorkflowStepContracts(plan, REQUIREMENTS, [a, b, c], tools);
    expect(a.outputFields).toHaveLength(50);
    expect(a.outputFields?.slice(0, 2)).toEqual([
      { name: 'p0', type: 'string', required: true },
      { name: 'p1', type: 'unspecified', required: false },
    ]);
    // The s flag lets the dots run across line breaks. An llm_judgment step has a second goal in
    // its static inputs, which must get the same ending.
    expect(b).toMatchObject({
      goal: expect.stringMatching(/^Goal b.*All scored$/s),
      staticInputs: { goal: expect.stringMatching(/^Score.*All scored$/s) },
      outputFieldsSource: 'entity_shape',
    });
    // toEqual tolerates no additional values, so this also shows that the goal stayed as it was
    // and that no output fields were added.
    expect(c).toEqual(step('c', { outputContract: { produces: 'message' } }));
  });
});

describe('records between operations', () => {
  // The edge is reported as find → rank although rank depends on check, so records are followed
  // through the verify step. apart ranks records too, but depends on nothing and adds no edge.
  const operations = [
    op('find', [], { type: 'search_records', outputContract: HANDS_ON_RECORDS }),
    op('check', ['find'], { type: 'verify' }),
    op('rank', ['check'], { type: 'rank_records' }),
    op('apart', [], { type: 'rank_records' }),
  ];

  it.each([
    [undefined, /^1 record-carrying edge\(s\) \(e.g. find → rank\) but the plan declares no/],
    [{ type: 'bid', collectionName: 'bids', identityHint: ' ' }, /identityHint is not/],
  ])('are not durable with the entity %j', (entity, reason) => {
    expect(checkRecordsDurability(operations, entity)).toMatchObject({
      durable: false,
      reason: expect.stringMatching(reason),
    });
  });

  it('are durable in every pack', () => {
    // A missing reason becomes an empty array, which flatMap drops. What remains is the list of
    // complaints, so a failure shows their text.
    const reasons = SOLUTION_PACKS.flatMap(({ id, playbooks }) =>
      playbooks.flatMap(
        ({ semanticPlan, requirements }) =>
          checkRecordsDurability(semanticPlan?.operations ?? [], requirements?.entity, id).reason ?? [],
      ),
    );
    expect(reasons).toEqual([]);
  });
});

describe("a plan as a playbook's steps", () => {
  const project = (steps: PhysicalStep[], existingSteps = []) =>
    projectPhysicalPlanToPlaybookSteps({ physicalPlan: { steps }, existingSteps });

  it('is one chain that keeps its approvals', () => {
    // No step names a prerequisite here; the order of the array alone makes the chain, and the
    // last step has no successor.
    const { steps } = project([step('a'), step('b', { approvalRequired: true }), step('c')]);
    expect(
      steps.map(({ nextSteps, approvalMode, autoApprove }) => [nextSteps, approvalMode, autoApprove]),
    ).toEqual([
      [['b'], 'auto', true],
      [['c'], 'before', false],
      [undefined, 'auto', true],
    ]);
  });

  it('keeps what the owner chose, and counts only what the compile has changed', () => {
    const chosen = {
      name: 'Mine',
      outputFormat: 'table',
      agentId: null,
      dataSources: [{ type: 'web' }],
    } as const;
    // Projecting first gives complete existing steps, on which the owner's choices are then laid.
    // Spreading dataSources makes a mutable array of the readonly one.
    const existingSteps = project([step('a'), step('b'), step('gone')]).steps.map((existing) => ({
      ...existing,
      ...chosen,
      dataSources: [...chosen.dataSources],
    }));
    // Only b differs by its tool, new has no counterpart and gone is left out, so each count is
    // one. The owner's own name and format on a must not count as a change.
    const physicalPlan = { steps: [step('a'), step('b', { toolName: 'other' }), step('new')] };
    expect(projectPhysicalPlanToPlaybookSteps({ physicalPlan, existingSteps })).toMatchObject({
      steps: [chosen, { ...chosen, tool: 'other' }, { name: 'Goal new' }],
      changedCount: 1,
      addedCount: 1,
      removedCount: 1,
    });
  });

  // The full stop within grants.gov does not end the name, but the one before a space does. The
  // second goal has 70 + 1 + 29 = 100 characters and is cut at its space. A goal that yields no
  // words before its first mark falls back to the id.
  it.each([
    [' Read grants.gov first. Then write.', 'Read grants.gov first'],
    [`${'x'.repeat(70)} ${'y'.repeat(29)}`, `${'x'.repeat(70)}…`],
    ['', 'Step s3'],
    ['? What now', 'Step s3'],
  ])('names the step of the goal %j', (goal, name) => {
    expect(deriveStepName(goal, 's3')).toBe(name);
  });
});
