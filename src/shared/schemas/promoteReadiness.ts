import type { ChainRehearsalSummary } from './chainRehearsal.ts';
import type { CompilationError } from './compilationError.ts';
import type { OutputJudgeVerdict } from './outputJudgeVerdict.ts';

/** What the main button of the authoring view does. */
export type ReadinessCta = 'test_before_saving' | 'save_playbook' | 'save_and_schedule' | 'save_anyway';

export const CTA_LABELS = {
  test_before_saving: 'Start testing',
  save_playbook: 'Save playbook',
  save_and_schedule: 'Save & schedule',
  save_anyway: 'Save anyway',
} as const satisfies Record<ReadinessCta, string>;

export interface ReadinessDecision {
  canSave: boolean;
  canSchedule: boolean;
  canRunNow: boolean;
  recommendedNextAction:
    | 'answer_questions'
    | 'fix_blockers'
    | 'start_build'
    | 'run_rehearsal'
    | 'promote'
    | 'save_draft';
  reasonCodes: (
    | 'compile_blocked'
    | 'at_risk'
    | 'hard_safety_block'
    | 'open_questions'
    | 'output_contract_missing'
    | 'missing_output_destination'
    | 'schedule_incomplete'
  )[];
}

/** Its amounts are US dollars. */
export interface CostEstimate {
  perRunUsd: number;
  perRunUsdLow: number;
  perRunUsdHigh: number;
  runsPerMonth: number;
  monthlyUsd: number;
  confidence: 'high' | 'low';
  caveat?: string;
}

export interface ReadinessStep {
  stepId: string;
  goal: string;
}

export interface StepAtRisk extends ReadinessStep {
  reason: 'test_failed' | 'blocked' | 'compile_error' | 'stale';
}

/** A value that every scheduled run needs and nobody has given. */
export interface OpenParamQuestion {
  name: string;
  question: string;
  reason: 'time_varying' | 'consequential' | 'ambiguous' | 'not_found';
}

/** How far a draft is proven, and what the owner may do with it. */
export interface PromoteReadiness {
  decision: ReadinessDecision;
  cta: ReadinessCta;
  ctaLabel: (typeof CTA_LABELS)[ReadinessCta];
  totalSteps: number;
  validatedSteps: number;
  untested: ReadinessStep[];
  atRisk: StepAtRisk[];
  hardSafetyBlock: CompilationError[];
  /** Of the compiler. */
  openQuestionsCount: number;
  /** While there are any, the playbook is saved with its schedule switched off. */
  openParamQuestions: OpenParamQuestion[];
  chainRehearsal: ChainRehearsalSummary | null;
  /** Of the rehearsal above, once it is judged. */
  outputJudgeVerdict: OutputJudgeVerdict | null;
  cadenceLabel: string;
  costEstimate: CostEstimate;
}

export type PromoteResult =
  | {
      ok: true;
      playbookId: string;
      /** For the owner: why the playbook will not run on its schedule yet. */
      scheduleWarning?: string;
    }
  | {
      ok: false;
      reason:
        | 'INVALID_SESSION_STATE'
        | 'PROMOTE_LEASE_HELD'
        | 'PROMOTE_PREPARE_FAILED'
        | 'MISSING_FINAL_OUTPUT';
      message: string;
      errors?: CompilationError[];
    };
