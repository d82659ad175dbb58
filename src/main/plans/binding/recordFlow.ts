import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { Binding, StepOutput } from './binder.ts';
import type { CollectionInfo } from './collection.ts';
import { buildMergeRecordsStep } from './recordSteps.ts';

/** Where the records of an operation are. */
export interface Feed extends StepOutput {
  /** The ids of the steps whose records these were made from. */
  madeFrom: ReadonlySet<string>;
  /** `exactly`: the collection holds these records; `among`: and others, which a filter has dropped since. */
  staged?: 'exactly' | 'among' | undefined;
}

/** What an operation leaves to those that wait for it. */
export interface Outcome {
  feeds: readonly Feed[];
  /** Text for a message or a document. */
  draft?: StepOutput | undefined;
  artifactStepId?: string | undefined;
}

export const feedOf = (step: PhysicalStep, inputs: readonly Feed[], staged?: Feed['staged']): Feed => ({
  id: step.id,
  field: step.outputKey ?? 'results',
  madeFrom: new Set(inputs.flatMap(({ id, madeFrom }) => [id, ...madeFrom])),
  staged,
});

/** Without those that went into another one. */
const independent = (feeds: readonly Feed[]): Feed[] =>
  feeds.filter(({ id }) => !feeds.some(({ madeFrom }) => madeFrom.has(id)));

const fanInQuestion = ({ id }: SemanticOperation, feeds: readonly Feed[]): CompileQuestion => ({
  id: 'fanin_aggregator_missing',
  prompt: `Op "${id}" is fed by ${feeds.length} record sources (${feeds.map((feed) => feed.id).join(', ')}) and nothing joins them. Add an aggregate or rank_records operation that depends on all of them, and make "${id}" depend on that operation instead.`,
  target: { operationId: id, field: 'dependsOn' },
  audience: 'planner',
});

/** The steps of a pipeline as they are bound, and the way of the records through them. */
export class RecordFlow {
  private readonly binding: Binding;
  private readonly operationIds: ReadonlySet<string>;
  private readonly outcomes = new Map<string, Outcome & { lastStepIds: string[] }>();
  /** What the next step of the operation in hand waits for. */
  private waitsFor: string[] = [];
  private merged: { sources: Set<string>; feed: Feed } | undefined;

  constructor(binding: Binding, operations: readonly SemanticOperation[]) {
    this.binding = binding;
    this.operationIds = new Set(operations.map(({ id }) => id));
  }

  /** Runs `bindSteps` on what the prerequisites have left. What it does not replace is handed on. */
  bind(op: SemanticOperation, bindSteps: (before: Outcome) => Partial<Outcome>): void {
    const prerequisites = op.dependsOn.filter((id) => this.operationIds.has(id));
    const outcomes = prerequisites.flatMap((id) => this.outcomes.get(id) ?? []);
    this.waitsFor = prerequisites.flatMap((id) => this.outcomes.get(id)?.lastStepIds ?? id);
    const byStep = Map.groupBy(
      outcomes.flatMap(({ feeds }) => feeds),
      ({ id }) => id,
    );
    const before: Outcome = {
      feeds: [...byStep.values()].flatMap((same) => same.find(({ staged }) => staged) ?? same[0] ?? []),
      draft: outcomes.findLast(({ draft }) => draft)?.draft,
      artifactStepId: outcomes.findLast(({ artifactStepId }) => artifactStepId)?.artifactStepId,
    };
    const after = bindSteps(before);
    this.outcomes.set(op.id, { ...before, ...after, lastStepIds: this.waitsFor });
  }

  add(step: PhysicalStep): PhysicalStep {
    const dependsOn = [...new Set(step.dependsOn ?? this.waitsFor)];
    const added = dependsOn.length > 0 ? { ...step, dependsOn } : step;
    this.binding.steps.push(added);
    this.waitsFor = [step.id];
    return added;
  }

  /** For a step that has no operation, and whose usual id may be taken. */
  addOwn(step: PhysicalStep): PhysicalStep {
    const isTaken = (id: string) =>
      this.operationIds.has(id) || this.binding.steps.some((other) => other.id === id);
    let { id } = step;
    for (let count = 2; isTaken(id); count++) id = `${step.id}_${count}`;
    return this.add({ ...step, id });
  }

  /** Puts the plan's one merge step behind several sources. Any other feeds are returned as they are. */
  merge(feeds: readonly Feed[], collection: CollectionInfo): readonly Feed[] {
    const sources = independent(feeds);
    if (sources.length < 2) return feeds;
    const ids = new Set(sources.map(({ id }) => id));
    this.merged ??= {
      sources: ids,
      feed: feedOf(this.addOwn(buildMergeRecordsStep(sources, collection)), sources),
    };
    return ids.symmetricDifference(this.merged.sources).size === 0 ? [this.merged.feed] : feeds;
  }

  /** For a step that reads one list. Of several the planner is asked, since all but one would be lost. */
  single(op: SemanticOperation, feeds: readonly Feed[]): Feed | undefined {
    const sources = independent(feeds);
    if (sources.length > 1) this.binding.questions.push(fanInQuestion(op, sources));
    return sources[0];
  }
}
