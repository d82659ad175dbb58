/** The one action that the coordinator may choose for a mail, and how it is read from the model's answer. */
import { z } from 'zod';

const MAX_BODY_CHARS = 12_000;
const MAX_INSTRUCTION_CHARS = 8000;
const MAX_FOCUS_CHARS = 300;
const MAX_REFS = 10;

/**
 * The g flag is for match() in refsIn, which needs every hit; with test() or exec() the regex
 * would carry its lastIndex from one call to the next. The closing \b makes a longer number fail
 * as a whole: "RFP-1234567" gives nothing, not "RFP-123456".
 */
const CONVERSATION_REF = /\bRFP-\d{1,6}\b/gi;
/**
 * A letter must follow the bracket at once, so "a < b" and "<5 days" pass, and so does an
 * autolink, whose colon breaks the pattern. "<br/>" and "</p>" are caught.
 */
const RAW_HTML = /<\/?[a-z][a-z\d-]*(?:\s[^<>]*)?\/?>/i;

const ref = z.string().trim().min(1).max(40);
const refs = z.array(ref).max(MAX_REFS);
const body = z.string().trim().min(1).max(MAX_BODY_CHARS);
const instruction = z.string().trim().min(1).max(MAX_INSTRUCTION_CHARS);
/**
 * An empty list gets through here. For the two kinds that must cite something, citationLabels in
 * actions.ts refuses it later.
 */
const citations = z.array(z.object({ id: z.string(), label: z.string() }));
const requests = z.array(z.object({ ref, instruction })).min(1).max(MAX_REFS);
/** To whatever the mail asks beside its order. */
const answer = { body: body.nullish(), citations: citations.optional() };

/**
 * A missing or blank reason becomes '' and passes the schema, so that parseAction can refuse it
 * with a message of its own.
 */
const shape = <Kind extends string, Fields extends z.ZodRawShape>(kind: Kind, fields: Fields) =>
  z.object({ kind: z.literal(kind), reason: z.string().trim().default(''), ...fields });

/**
 * The kind decides which fields are read. The four drafting and revising kinds may leave out body,
 * since their order is work to queue; each other kind must bring the text of its reply.
 */
export const RfpConversationActionSchema = z.discriminatedUnion('kind', [
  shape('answer_rfp_question', { ref: ref.nullish(), body, citations }),
  shape('compare_opportunities', { refs: refs.min(1), body, citations }),
  shape('explain_capabilities', { body }),
  shape('conversational_reply', { body }),
  shape('search_opportunities', { focus: z.string().trim().max(MAX_FOCUS_CHARS).nullish(), body }),
  shape('draft_proposal', { ref, instruction, ...answer }),
  shape('revise_proposal', { ref, instruction, ...answer }),
  shape('draft_proposals', { requests, ...answer }),
  shape('revise_proposals', { requests, ...answer }),
  shape('resume_proposal', { ref, answer: body, body }),
  shape('cancel_proposals', { refs: refs.min(1), body }),
  shape('ask_clarification', { body, candidateRefs: refs.default([]) }),
]);
export type ConversationAction = z.infer<typeof RfpConversationActionSchema>;
export type ActionOf<Kind extends ConversationAction['kind']> = Extract<ConversationAction, { kind: Kind }>;

const CITATION = { id: 'exact citation id', label: 'exact citation label' };
const DRAFTING = 'specific drafting instruction';
const REVISING = 'specific revision instruction';
const BOTH = ['RFP-1', 'RFP-2'];

/**
 * No type ties these examples to RfpConversationActionSchema: a kind or field that changes in one
 * has to be changed in the other by hand, or the model is shown a shape that parsing refuses.
 */
const EXAMPLES = [
  { kind: 'answer_rfp_question', ref: 'RFP-1', body: 'a concise answer', citations: [CITATION] },
  { kind: 'compare_opportunities', refs: BOTH, body: 'a concise comparison', citations: [CITATION] },
  {
    kind: 'explain_capabilities',
    body: 'a natural explanation of how you can help in this RFP email thread',
  },
  {
    kind: 'conversational_reply',
    body: 'a brief natural reply to a greeting, thanks, or other social message',
  },
  {
    kind: 'search_opportunities',
    focus: "what to look for, in the user's words, when they named something (optional)",
    body: 'a brief acknowledgement that you are starting a fresh RFP search and will reply in this thread with the results',
  },
  {
    kind: 'draft_proposal',
    ref: 'RFP-1',
    instruction: DRAFTING,
    body: 'the answer to what the email asks beside that (optional)',
    citations: [CITATION],
  },
  { kind: 'revise_proposal', ref: 'RFP-1', instruction: REVISING },
  { kind: 'draft_proposals', requests: BOTH.map((each) => ({ ref: each, instruction: DRAFTING })) },
  { kind: 'revise_proposals', requests: BOTH.map((each) => ({ ref: each, instruction: REVISING })) },
  {
    kind: 'resume_proposal',
    ref: 'RFP-1',
    answer: "the user's answer to the saved proposal question",
    body: 'a brief acknowledgement',
  },
  { kind: 'cancel_proposals', refs: ['RFP-1'], body: 'a brief confirmation' },
  { kind: 'ask_clarification', body: 'a concise question or safe refusal', candidateRefs: ['RFP-1'] },
];

/**
 * Each shape becomes one line of JSON, with the reason that parseAction insists on put in last.
 */
export const RFP_COORDINATOR_SHAPES = [
  'Return ONLY one JSON object. It must use exactly one of these shapes:',
  ...EXAMPLES.map((example) =>
    JSON.stringify({ ...example, reason: 'why this action fits the email, in one plain sentence' }),
  ),
].join('\n');

/**
 * The first pattern that matches decides the hint, and the hint ends up in the error text. The
 * patterns with the m flag look at the start of each line, so a fence or a Sources label counts
 * anywhere in the reply.
 */
const FORMATTING: readonly [RegExp, string][] = [
  [RAW_HTML, 'write Markdown, not HTML tags'],
  [/^[ \t]*(?:```|~~~)/m, 'no code blocks; use prose, a list or a table'],
  [/!\[[^\]]*\]\(/, 'no images'],
  [/^[ \t]*:::/m, 'no ::: blocks; they are laid out by the application'],
  // A heading or a label; a sentence that begins "Sources sought notices…" is neither.
  [
    /^[ \t]*(?:#{1,6} )?(?:\*\*)?Sources(?:\*\*)?[ \t]*(?::|$)/im,
    'no Sources list; the application adds one from the citations',
  ],
];
const INTERNAL_LANGUAGE = /\b(?:workflow run|action_json|schema error|tool call|return only json)\b/i;

/**
 * Gives null for a usable reply. Formatting is looked at before wording, so a text with both
 * problems is reported for its formatting.
 */
export function replyProblem(text: string): string | null {
  const detail = FORMATTING.find(([pattern]) => pattern.test(text))?.[1];
  if (detail) return `Coordinator reply used unsupported email formatting: ${detail}`;
  return INTERNAL_LANGUAGE.test(text) ? 'Coordinator reply exposed internal implementation language' : null;
}

export function validateReplyBody(text: string): string {
  const problem = replyProblem(text);
  if (problem) throw new Error(problem);
  return text.trim();
}

/** Whatever stands around the object, such as a code fence, is left aside. */
export function parseAction(content: string): ConversationAction {
  // Cuts from the first opening brace to the last closing one, so 'Sure: {"kind":…} Done.' still
  // parses. Two objects, or a stray brace in the prose, make JSON.parse throw instead.
  const [start, end] = [content.indexOf('{'), content.lastIndexOf('}')];
  if (start < 0 || end < start) throw new Error('RFP conversation coordinator returned no action');
  const { data: action, error } = RfpConversationActionSchema.safeParse(
    JSON.parse(content.slice(start, end + 1)),
  );
  if (!action) throw new Error(`The action is invalid: ${z.prettifyError(error)}`);
  if (!action.reason) throw new Error('The action is missing its one-sentence reason');
  // A drafting or revising action may have no body, and then there is nothing to check.
  if ('body' in action && action.body) validateReplyBody(action.body);
  return action;
}

/**
 * No kind has more than one of these fields, so the order of the tests does not matter. Repeats
 * are kept, because validateActionScope counts them to refuse a reference named twice.
 */
export function actionRefs(action: ConversationAction): string[] {
  if ('requests' in action) return action.requests.map((request) => request.ref);
  if ('refs' in action) return action.refs;
  if ('candidateRefs' in action) return action.candidateRefs;
  return 'ref' in action && action.ref ? [action.ref] : [];
}

/**
 * Upper case makes "rfp-9" in running text comparable with the stored "RFP-9". Repeats stay in; a
 * text without references gives an empty list.
 */
export const refsIn = (text: string): string[] =>
  (text.match(CONVERSATION_REF) ?? []).map((found) => found.toUpperCase());
