/** The states of the three creation wizards. The events of a generation stream are actions as they stand. */
import type { DocumentOutline } from '#shared/schemas/artifact.ts';
import type {
  GeneratedDocumentSpec,
  GenerationEvent,
  SlideOutline,
  SlideSpec,
  SpreadsheetOutline,
  SpreadsheetSpec,
} from '#shared/schemas/generation.ts';

export type Phase = 'context' | 'spec' | 'outline';

/** The name is the one in `spec`: with one of its own, the next edit there would undo what the owner typed. */
interface PlanState<Spec, Outline, Status = never> {
  /**
   * `Status` adds the states that one wizard has beyond the common ones; the default `never` adds
   * none.
   */
  status: 'idle' | 'generating' | 'review' | 'error' | Status;
  /**
   * Set while something is being generated and cleared by a finished outline or an error.
   */
  activePhase: Phase | null;
  spec: Spec | null;
  outline: Outline | null;
  error: string | null;
}

type PlanAction<Spec, Outline> =
  | GenerationEvent<Spec, Outline>
  | { phase: 'edit-spec'; spec: Spec }
  | { phase: 'edit-outline'; outline: Outline }
  | { phase: 'error'; message: string };

/**
 * Spread into new states to drop a plan. It has no answers or other fields of a single wizard, so
 * those survive when the old state is spread before it.
 */
export const NO_PLAN = { status: 'idle', activePhase: null, spec: null, outline: null, error: null } as const;

/**
 * Clears an earlier error but does not touch `spec` or `outline`.
 */
const generating = (activePhase: Phase) => ({ status: 'generating', activePhase, error: null }) as const;

/**
 * Returns only the fields that an action changes; each reducer spreads them over its own state.
 * That lets three differently shaped wizards share one handling of the stream.
 */
function planChanges<Spec, Outline>(action: PlanAction<Spec, Outline>): Partial<PlanState<Spec, Outline>> {
  switch (action.phase) {
    case 'gathering-context':
      return generating('context');
    case 'generating-spec':
      return generating('spec');
    case 'spec-ready':
      // The status stays "generating": the outline comes next, so its phase is shown as active
      // already.
      return { spec: action.spec, activePhase: 'outline', error: null };
    case 'generating-outline':
      return generating('outline');
    case 'outline-ready':
      return { outline: action.outline, status: 'review', activePhase: null, error: null };
    case 'edit-spec':
      // Edits leave the status alone, so typing does not move the wizard to another step.
      return { spec: action.spec };
    case 'edit-outline':
      return { outline: action.outline };
    case 'error':
      // A spec or outline that had already arrived is kept.
      return { status: 'error', activePhase: null, error: action.message };
  }
}

interface Brief {
  writingContext: {
    guidelines: { id: string; name: string; content: string }[];
    memories: { id: string; content: string }[];
    contextFiles: { id: string; filename: string; content: string }[];
  };
  questions: { question: string; options: string[] }[];
}

export interface DocumentWizardState
  extends Brief, PlanState<GeneratedDocumentSpec, DocumentOutline, 'planning' | 'brief-ready'> {
  /**
   * Keyed by the text of the question, so two questions with the same wording would share an
   * answer.
   */
  answers: Record<string, string>;
  additionalContext: string;
  /**
   * One set for guidelines, memories and files alike. What is absent from it is included, so a new
   * brief starts with everything in.
   */
  excludedContextIds: ReadonlySet<string>;
}

export type DocumentWizardAction =
  | PlanAction<GeneratedDocumentSpec, DocumentOutline>
  | { phase: 'plan-start' | 'plan-error' | 'start' | 'reset-to-brief' | 'edit-intent' | 'reset' }
  | ({ phase: 'plan-ready' } & Brief)
  | { phase: 'set-answer'; question: string; answer: string }
  | { phase: 'set-additional-context'; value: string }
  | { phase: 'toggle-context-item'; id: string };

export const NEW_DOCUMENT: DocumentWizardState = {
  ...NO_PLAN,
  writingContext: { guidelines: [], memories: [], contextFiles: [] },
  questions: [],
  answers: {},
  additionalContext: '',
  excludedContextIds: new Set(),
};

/**
 * Handles the brief itself and passes the rest to `planChanges`. The order of the spreads decides
 * what survives: whatever follows `...state` overrides it.
 */
export function documentWizardReducer(
  state: DocumentWizardState,
  action: DocumentWizardAction,
): DocumentWizardState {
  switch (action.phase) {
    case 'plan-start':
      // Answers belong to the old questions, but the owner's own words still hold.
      return { ...NEW_DOCUMENT, status: 'planning', additionalContext: state.additionalContext };
    case 'plan-ready': {
      const { writingContext, questions } = action;
      // True if there is a question or at least one item of context. With neither there is nothing
      // to show, and the wizard goes straight on to the spec.
      const hasBrief = [questions, ...Object.values(writingContext)].some((list) => list.length > 0);
      const next = hasBrief ? { ...NO_PLAN, status: 'brief-ready' as const } : generating('spec');
      return { ...state, writingContext, questions, ...next };
    }
    case 'plan-error':
      // A failed planning does not stop the wizard: it goes on to the spec without a brief, and
      // the error is not kept.
      return { ...state, ...generating('spec') };
    case 'set-answer':
      return { ...state, answers: { ...state.answers, [action.question]: action.answer } };
    case 'set-additional-context':
      return { ...state, additionalContext: action.value };
    case 'toggle-context-item': {
      const excludedContextIds = new Set(state.excludedContextIds);
      // `delete` tells whether the id was there, so an excluded item is included again and any
      // other is added. The copy is needed because the set may be the one shared through
      // `NEW_DOCUMENT`.
      if (!excludedContextIds.delete(action.id)) excludedContextIds.add(action.id);
      return { ...state, excludedContextIds };
    }
    case 'start':
      return { ...state, ...generating('context') };
    case 'reset-to-brief':
      // Drops plan and error but keeps questions, answers and exclusions, so the owner returns to
      // the brief as it was.
      return { ...state, ...NO_PLAN, status: 'brief-ready' };
    case 'edit-intent':
      return { ...state, ...NO_PLAN };
    case 'reset':
      return { ...NEW_DOCUMENT, additionalContext: state.additionalContext };
    default:
      return { ...state, ...planChanges(action) };
  }
}

interface SlideWizardState extends PlanState<SlideSpec, SlideOutline, 'previewing' | 'preview-ready'> {
  /**
   * Absent until a preview is ready. Starting or resetting drops it, since neither spreads the old
   * state.
   */
  generatedContent?: string;
}

type SlideWizardAction =
  | PlanAction<SlideSpec, SlideOutline>
  | { phase: 'start' | 'previewing' | 'reset' }
  | { phase: 'preview-ready'; content: string };

export function slideWizardReducer(state: SlideWizardState, action: SlideWizardAction): SlideWizardState {
  switch (action.phase) {
    case 'start':
      return { ...NO_PLAN, ...generating('context') };
    case 'previewing':
      // Keeps the plan, so the owner can return to it from the preview.
      return { ...state, status: 'previewing', error: null };
    case 'preview-ready':
      return { ...state, status: 'preview-ready', generatedContent: action.content, error: null };
    case 'reset':
      return NO_PLAN;
    default:
      return { ...state, ...planChanges(action) };
  }
}

type SpreadsheetWizardState = PlanState<SpreadsheetSpec, SpreadsheetOutline>;

export function spreadsheetWizardReducer(
  state: SpreadsheetWizardState,
  action: PlanAction<SpreadsheetSpec, SpreadsheetOutline> | { phase: 'start' } | { phase: 'reset' },
): SpreadsheetWizardState {
  // Begins at the spec, with no phase for gathering context, and drops any earlier plan.
  if (action.phase === 'start') return { ...NO_PLAN, ...generating('spec') };
  return action.phase === 'reset' ? NO_PLAN : { ...state, ...planChanges(action) };
}
