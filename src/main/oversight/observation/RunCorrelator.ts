import { bareToolName } from '#shared/toolNames.ts';

export interface CorrelatableStep {
  id: string;
  toolName?: string | undefined;
  allowedTools?: readonly string[] | undefined;
}

const MATCH_SPECIFICITY = { exact: 3, bare: 2, allowed_tools: 1 } as const;
type MatchKind = keyof typeof MATCH_SPECIFICITY;

interface StepMatch {
  step: CorrelatableStep;
  kind: MatchKind;
}

export type CorrelationVerdict = { reasons: string[] } & (
  | { status: 'confident'; stepId: string }
  /** `repeatIndex` is 1 for the step's second call. */
  | { status: 'repeat'; stepId: string; repeatIndex: number }
  | { status: 'ambiguous'; stepId?: undefined; candidateStepIds: string[] }
  | { status: 'scaffolding' | 'unmatched'; stepId?: undefined }
);

const SCAFFOLDING_TOOLS: ReadonlySet<string> = new Set([
  'create_plan',
  'update_plan',
  'report_progress',
  'complete_step',
  'revisit_step',
]);

/** With these an agent only keeps track of its own work. */
const isPlanScaffoldingTool = (toolName: string): boolean => SCAFFOLDING_TOOLS.has(toolName);

function matchKind(step: CorrelatableStep, toolName: string, bareName: string): MatchKind | undefined {
  if (step.toolName === toolName) return 'exact';
  if (step.toolName && bareToolName(step.toolName) === bareName) return 'bare';
  return step.allowedTools?.some((name) => bareToolName(name) === bareName) ? 'allowed_tools' : undefined;
}

/**
 * Follows the calls of one run, in their order, and says which step each of them served. It goes by the names of
 * tools alone, and gives no answer where these do not decide: an agent may work in any order.
 */
export class RunCorrelator {
  readonly #steps: readonly CorrelatableStep[];
  /** The satisfied steps, in the order of their claims, with the number of further calls of each. */
  readonly #repeats = new Map<string, number>();
  readonly #matchesByTool = new Map<string, StepMatch[]>();

  constructor(steps: readonly CorrelatableStep[]) {
    this.#steps = steps;
  }

  get satisfiedStepIds(): string[] {
    return [...this.#repeats.keys()];
  }

  correlate({ toolName }: { toolName: string }): CorrelationVerdict {
    if (isPlanScaffoldingTool(toolName)) {
      const reasons = [
        `"${toolName}" is run bookkeeping, which no compiled plan declares`,
        'not off-contract — excluded from the unmatched count by design',
      ];
      return { status: 'scaffolding', reasons };
    }
    const candidates = this.candidatesFor(toolName);
    const [best] = candidates;
    if (!best) return this.#continueSatisfied(toolName);
    const { step, kind } = best;
    if (candidates.length === 1) {
      this.#repeats.set(step.id, 0);
      const reasons = [`${kind} tool-name match on step "${step.id}"`];
      return { status: 'confident', stepId: step.id, reasons };
    }
    return {
      status: 'ambiguous',
      candidateStepIds: candidates.map((candidate) => candidate.step.id),
      reasons: [
        `${candidates.length} unsatisfied steps match "${toolName}" equally well (${kind})`,
        'declined to guess — plan order is not evidence',
      ],
    };
  }

  candidatesFor(toolName: string): StepMatch[] {
    return this.matchingSteps(toolName, ({ id }) => !this.#repeats.has(id));
  }

  /** Only those of the most specific kind among them, in the order of the plan. */
  matchingSteps(toolName: string, filter: (step: CorrelatableStep) => boolean): StepMatch[] {
    const matches = this.#allMatches(toolName).filter(({ step }) => filter(step));
    const highest = Math.max(...matches.map(({ kind }) => MATCH_SPECIFICITY[kind]));
    return matches.filter(({ kind }) => MATCH_SPECIFICITY[kind] === highest);
  }

  #allMatches(toolName: string): StepMatch[] {
    const known = this.#matchesByTool.get(toolName);
    if (known) return known;
    const bareName = bareToolName(toolName);
    const matches = this.#steps.flatMap((step) => {
      const kind = matchKind(step, toolName, bareName);
      return kind ? { step, kind } : [];
    });
    this.#matchesByTool.set(toolName, matches);
    return matches;
  }

  #continueSatisfied(toolName: string): CorrelationVerdict {
    const owners = this.matchingSteps(toolName, ({ id }) => this.#repeats.has(id));
    const [owner] = owners;
    if (!owner) return { status: 'unmatched', reasons: [`no compiled step declares "${toolName}"`] };
    if (owners.length > 1) {
      const reasons = [
        `${owners.length} already-satisfied steps declare "${toolName}"`,
        'declined to guess which one this call continues',
      ];
      return { status: 'unmatched', reasons };
    }
    const stepId = owner.step.id;
    const repeatIndex = (this.#repeats.get(stepId) ?? 0) + 1;
    this.#repeats.set(stepId, repeatIndex);
    const reasons = [
      `call ${repeatIndex + 1} against step "${stepId}", already satisfied by an earlier match`,
      'plan-relevant, but not a distinct dispatch',
    ];
    return { status: 'repeat', stepId, repeatIndex, reasons };
  }
}
