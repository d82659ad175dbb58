/** From the owner's request to a plan in two steps: what the thing is, then what stands in it. Nothing is stored. */
import type { z } from 'zod';
import { retrieveWritingContext, type WritingContext } from '#main/knowledge/index.ts';
import { describeWorkspaceResources, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { modelForDrafts } from '#main/models/index.ts';
import { describeToday } from '#shared/describeToday.ts';
import {
  ClarificationSchema,
  type DocumentRequest,
  GeneratedDocumentOutlineSchema,
  GeneratedDocumentSpecSchema,
  type GenerationEvent,
  type GenerationRequest,
  type SlideContentRequest,
  SlideOutlineSchema,
  SlideSpecSchema,
  spreadsheetOutlineSchemaFor,
  SpreadsheetSpecSchema,
} from '#shared/schemas/generation.ts';
import { BUILTIN_THEMES, getDefaultTheme } from '#shared/slides/index.ts';
import { extractFrontmatter, parseSlideMarkdown, splitSlides } from '#shared/slides/slideMarkdown.ts';
import {
  buildDocClarifyPrompt,
  buildDocPhase1Prompt,
  buildDocPhase2Prompt,
  paragraphs,
} from '../authoring/writingPrompts.ts';
import { keepWritingContext } from '../writing/keptContext.ts';
import { formatWritingContext, resolveWritingContext, whatOwnerTold } from '../writing/writingContext.ts';
import { askForRecord, askForText } from './askModel.ts';
import {
  buildSlideContentPrompt,
  buildSlidePhase1Prompt,
  buildSlidePhase2Prompt,
  buildSpreadsheetPhase1Prompt,
  buildSpreadsheetPhase2Prompt,
} from './prompts.ts';

/**
 * Log lines from this module share this logger. The failures noted with it are ones that the plan
 * survives: the caller goes on with an empty context or without questions.
 */
const log = createLogger('generation');

/**
 * Ceilings on one answer, handed over as maxTokens: a few questions, a short spec, then an outline
 * or a whole deck. A spreadsheet's outline holds its rows too, so it needs the largest of the
 * three.
 */
const CLARIFY_TOKENS = 500;
const SPEC_TOKENS = 4000;
const CONTENT_TOKENS = 16_000;
/**
 * Takes the place of a context that could not be retrieved. It is one shared object, and
 * planDocument hands its lists out as they are, so nobody may push into them.
 */
const NO_CONTEXT = {
  guidelines: [],
  memories: [],
  contextFiles: [],
  laterPapers: [],
  knowledge: [],
  totalChars: 0,
};

/**
 * Turns a failed retrieval into an empty context, so that callers need no error path of their own.
 * The warning is a parameter because the log should say which plan went without its context.
 */
const retrieve = ({ intent, workspaceId }: GenerationRequest, warning: string): Promise<WritingContext> =>
  retrieveWritingContext({ query: intent, workspaceId }).catch((err: unknown) => {
    log.warn({ err }, warning);
    return NO_CONTEXT;
  });

/** What the workspace knows of the subject, and what is worth asking first. Fails only for want of a model. */
export async function planDocument(request: GenerationRequest) {
  const { intent, workspaceId } = request;
  // Stands outside both catches below, so an error in choosing the model reaches the caller before
  // anything is retrieved or asked.
  const model = modelForDrafts(workspaceId);
  const found = await retrieve(request, 'planDocument: writing context retrieval failed (non-fatal)');
  const { questions } = await askForRecord(
    { model, workspaceId, maxTokens: CLARIFY_TOKENS },
    buildDocClarifyPrompt(formatWritingContext(found)),
    intent,
    ClarificationSchema,
  ).catch((err: unknown) => {
    // A failed call and an answer that does not fit ClarificationSchema both end here. The context
    // found above is still returned, and the owner goes on without questions.
    log.warn({ err }, 'planDocument: clarify LLM call failed (non-fatal)');
    return { questions: [] };
  });
  // The model that asks the questions has seen the whole context, but the caller gets these three
  // lists and not laterPapers, knowledge or totalChars.
  const { guidelines, memories, contextFiles } = found;
  return { writingContext: { guidelines, memories, contextFiles }, questions };
}

/**
 * Folds the request, the answers and the extra remarks into one message, then leaves the work to
 * generatePlan. The message is built at once, but no model is called until the returned stream is
 * read.
 */
export function generateDocumentPlan(request: DocumentRequest, signal?: AbortSignal) {
  const { intent, clarifications = {}, additionalContext = '', excludedContextIds } = request;
  const answers = Object.entries(clarifications).map(([question, answer]) => `Q: ${question}\nA: ${answer}`);
  return generatePlan(request, signal, {
    context: { excludedIds: new Set(excludedContextIds) },
    message: paragraphs(
      intent,
      answers.length > 0 ? ['Clarifications:', ...answers].join('\n') : '',
      additionalContext.trim() && `Additional context: ${additionalContext.trim()}`,
    ),
    specPrompt: buildDocPhase1Prompt,
    specSchema: GeneratedDocumentSpecSchema,
    // The sections are written later, from the same.
    onSpec: ({ purpose }, context) => keepWritingContext(request.workspaceId, purpose, context),
    // Wrapped in a function so that the workspace's resources are looked up when the outline is
    // due, after the spec. A null from the lookup becomes undefined for the prompt builder.
    outlinePrompt: () => buildDocPhase2Prompt(describeWorkspaceResources(request.workspaceId) ?? undefined),
    outlineSchema: () => GeneratedDocumentOutlineSchema,
  });
}

/**
 * The empty context object is not the same as 'retrieved': it chooses the branch in which a model
 * gathers the context, with nothing excluded.
 */
export const generateSlidePlan = (request: GenerationRequest, signal?: AbortSignal) =>
  generatePlan(request, signal, {
    context: {},
    message: request.intent,
    specPrompt: buildSlidePhase1Prompt,
    specSchema: SlideSpecSchema,
    outlinePrompt: buildSlidePhase2Prompt,
    outlineSchema: () => SlideOutlineSchema,
  });

/**
 * Skips the gathering step, so its stream begins with 'generating-spec'. The outline's schema is
 * made from the spec, which ties the rows to the planned columns: with a field "amount", a row {
 * Amount: 1 } is refused.
 */
export const generateSpreadsheetPlan = (request: GenerationRequest, signal?: AbortSignal) =>
  generatePlan(request, signal, {
    context: 'retrieved',
    message: request.intent,
    specPrompt: buildSpreadsheetPhase1Prompt,
    specSchema: SpreadsheetSpecSchema,
    outlinePrompt: buildSpreadsheetPhase2Prompt,
    outlineSchema: spreadsheetOutlineSchemaFor,
  });

/**
 * What differs between the kinds of document. The order of the steps, the events and the handling
 * of errors belong to generatePlan and are the same for all three.
 */
interface Recipe<Spec, Outline> {
  /** Gathered by a model, unless what retrieval finds is enough. */
  context: 'retrieved' | { excludedIds?: ReadonlySet<string> };
  /**
   * Sent as it is when the spec is asked for, and quoted once more inside the system prompt of the
   * outline.
   */
  message: string;
  specPrompt: (writingContext?: string) => string;
  specSchema: z.ZodType<Spec>;
  /**
   * Runs once the spec has passed its schema and before 'spec-ready' goes out. It is not awaited,
   * and an error thrown in it ends the plan.
   */
  onSpec?: (spec: Spec, writingContext: string | undefined) => void;
  outlinePrompt: () => string;
  /**
   * A function of the spec, since what counts as a valid outline may depend on what was planned.
   */
  outlineSchema: (spec: Spec) => z.ZodType<Outline>;
}

/**
 * Yields an event before each slow step and one with each result. The consumer sets the pace:
 * whoever stops reading after 'spec-ready' never starts the outline call.
 */
async function* generatePlan<Spec, Outline>(
  request: GenerationRequest,
  signal: AbortSignal | undefined,
  recipe: Recipe<Spec, Outline>,
): AsyncGenerator<GenerationEvent<Spec, Outline>> {
  const { intent, workspaceId } = request;
  try {
    // Shared by the calls below, so that one signal can end whichever is running. The model is
    // chosen inside the try, so a failure shows when the stream is first read.
    const call = { model: modelForDrafts(workspaceId), workspaceId, signal };
    let context: string | undefined;
    if (recipe.context === 'retrieved') {
      const warning = 'Writing context retrieval failed for spreadsheet wizard (non-fatal)';
      context = formatWritingContext(await retrieve(request, warning));
    } else {
      yield { phase: 'gathering-context' };
      context = await resolveWritingContext({ ...call, ...recipe.context, intent });
    }

    yield { phase: 'generating-spec' };
    const spec = await askForRecord(
      { ...call, maxTokens: SPEC_TOKENS },
      recipe.specPrompt(context),
      recipe.message,
      recipe.specSchema,
    );
    // Comes before the yield so that the context is kept even when the consumer reads no further
    // than the spec.
    recipe.onSpec?.(spec, context);
    yield { phase: 'spec-ready', spec };

    yield { phase: 'generating-outline' };
    // The user message is the bare spec. The request, today's date and the context therefore
    // travel in the system prompt, or the outline would be made without them.
    const outline = await askForRecord(
      { ...call, maxTokens: CONTENT_TOKENS },
      paragraphs(
        recipe.outlinePrompt(),
        // A spec has no place for the names and figures that the owner gave.
        `The spec was made from this request of the owner. Keep the facts and wishes in it:\n<request>\n${recipe.message}\n</request>`,
        describeToday(new Date()),
        context,
      ),
      JSON.stringify(spec),
      recipe.outlineSchema(spec),
    );
    yield { phase: 'outline-ready', outline };
  } catch (error) {
    // After an abort whatever error comes up is dropped, and the stream simply ends. Without a
    // signal the test is true, so errors are thrown on.
    if (!signal?.aborted) throw error;
  }
}

/** The slide markdown of an approved plan. */
export async function generateSlideContent({ spec, outline, workspaceId }: SlideContentRequest) {
  // The spec may name no preset or one that is not built in. Both give the default theme, so there
  // is an id for the prompt and the frontmatter.
  const theme = BUILTIN_THEMES.find(({ id }) => id === spec.visualStyle.presetId) ?? getDefaultTheme();
  const answer = await askForText(
    { model: modelForDrafts(workspaceId), workspaceId, maxTokens: CONTENT_TOKENS },
    paragraphs(buildSlideContentPrompt(theme.id), whatOwnerTold({ workspaceId, intent: spec.name })),
    JSON.stringify({ spec, outline }),
  );
  // Takes off a fence that wraps the whole answer, with or without a language word: "```markdown",
  // "# One", "```" on three lines leaves "# One". The s flag lets the dot run across lines. An
  // answer without such a fence stays as it is.
  const content = answer.trim().replace(/^```\w*\r?\n(.*)\n```$/s, '$1');
  // The frontmatter has to go first, or its "---" lines would be taken for slide separators and
  // upset the count.
  const written = splitSlides(extractFrontmatter(content).body);
  const titles = new Set(
    written.map((slide, at) => titleKey(parseSlideMarkdown(slide, at, written.length).title)),
  );
  // Compared by titleKey, so a change of case or punctuation does not make a slide missing. With
  // One, Two and Three planned and One and Three written, only Two is missing, and 3 - 2 = 1 slide
  // is lacking. Had three slides been written, one under a new title, none would be lacking.
  const missing = outline.slides.filter(({ title }) => !titles.has(titleKey(title)));
  // A slide under another title is there all the same.
  const lacking = missing.slice(0, Math.max(0, outline.slides.length - written.length));
  // Refuses when more than half would have to be filled in, or when no planned title turns up at
  // all. Of three slides one may be lacking, but two exceed 1.5.
  if (lacking.length > outline.slides.length / 2 || missing.length === outline.slides.length) {
    throw new ServiceError('UNPROCESSABLE_CONTENT', 'The model did not write all of the slides. Try again.');
  }
  if (lacking.length === 0) return { content };
  // The owner has paid for the others, and the outline says what these are to say.
  for (const { title, keyPoints } of lacking) {
    // The lacking slides come in the order of the outline, so those before this one are already in
    // place and its index holds. Two has index 1, which turns One, Three into One, Two, Three.
    const place = outline.slides.findIndex((slide) => slide.title === title);
    written.splice(place, 0, [`# ${title}`, ...keyPoints.map((point) => `- ${point}`)].join('\n'));
  }
  // The deck is put together anew from its slides. The model's own frontmatter was cut off above,
  // so one with the resolved theme is written in its stead.
  return { content: [`---\ntheme: ${theme.id}\n---`, written.join('\n\n---\n\n')].join('\n\n') };
}

/**
 * Keeps letters and digits of any script in lower case: "Costs (net.)" becomes "costsnet". A slide
 * without a title gets the empty key.
 */
const titleKey = (title = ''): string => title.toLowerCase().replaceAll(/[^\p{L}\p{N}]+/gu, '');
