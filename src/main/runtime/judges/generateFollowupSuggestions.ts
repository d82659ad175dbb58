/*
 * Asks a light model what the owner could ask next and returns a few short requests. A missing
 * model or a spent budget gives an empty list before any call is made. The model's answer is
 * parsed against a schema and then filtered, because the prompt alone does not make a model keep
 * to the rules.
 */
import { z } from 'zod';
import { asksToRemember } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import { callLLMAndParse, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { websitesMadeUpIn } from '#main/tools/index.ts';
import type { GenerateFollowupSuggestions } from '../turn/hooks.ts';

const log = createLogger('followup-suggestions');

const USER_MESSAGE_SLICE = 1000;
const ANSWER_SLICE = 3000;
const MAX_SUGGESTIONS = 3;
const MAX_SUGGESTION_CHARS = 80;
const MAX_ANSWER_TOKENS = 300;
const TIMEOUT_MS = 15_000;

/**
 * Sets no limit on number or length, so an answer that overshoots is trimmed afterwards and does
 * not fail as a whole.
 */
const SuggestionsSchema = z.object({ suggestions: z.array(z.string()) });

/**
 * The limits come from the same constants as the filter, so what the model is told and what is
 * kept cannot drift apart.
 */
export const SUGGESTION_RULES = `Write up to ${MAX_SUGGESTIONS} requests as the owner would type them, in the language of the owner's message, each under ${MAX_SUGGESTION_CHARS} characters.
Each must follow from the last answer and ask for something that is still open. No thanks, no questions to the owner, nothing
that has been answered. When nothing useful follows, give an empty list.`;

const SYSTEM_PROMPT = `You suggest what the owner of a small business could ask an assistant next, after the answer below.
${SUGGESTION_RULES}
Answer with one JSON object and nothing else: {"suggestions": ["..."]}`;

/**
 * What the owner sends counts as his own word: a fact is then remembered as his, an address opened unasked. A model that
 * a text has misled must not put either into his mouth.
 */
const isHisToSay = (suggestion: string): boolean =>
  asksToRemember(suggestion) || websitesMadeUpIn(suggestion, () => false).length > 0;

/**
 * Length is measured after trimming, and a request that is too long is dropped, since a cut one
 * would no longer make sense. The limit comes last so that dropped entries take no place: of five
 * with the first too long, the second to fourth remain.
 */
export const tidySuggestions = (suggestions: readonly string[]): string[] =>
  suggestions
    .map((suggestion) => suggestion.trim())
    .filter(
      (suggestion) => suggestion && suggestion.length <= MAX_SUGGESTION_CHARS && !isHisToSay(suggestion),
    )
    .slice(0, MAX_SUGGESTIONS);

/** What the owner could ask next. Fails only when the model call does. */
export const generateFollowupSuggestions: GenerateFollowupSuggestions = async ({
  workspaceId,
  userMessage,
  assistantAnswer,
  modelOverride,
}) => {
  const model = resolveModelForTask('suggestion_light', {
    workspaceId,
    modelOverride: modelOverride ?? null,
  });
  if (!model) return [];
  if (!withinBudget(workspaceId)) {
    log.debug({ workspaceId }, 'Skipping follow-up suggestions — over budget');
    return [];
  }
  // Only the beginnings of long texts are sent, which bounds the size of the prompt.
  const content = [
    `User's last message:\n${userMessage.slice(0, USER_MESSAGE_SLICE)}`,
    `Assistant's answer:\n${assistantAnswer.slice(0, ANSWER_SLICE)}`,
  ].join('\n\n');
  // Nothing is caught here, so the caller must handle a failed call.
  const { data } = await callLLMAndParse(model, SYSTEM_PROMPT, content, SuggestionsSchema, {
    maxTokens: MAX_ANSWER_TOKENS,
    timeoutMs: TIMEOUT_MS,
    skipRepair: true,
    workspaceId,
    usageType: 'followup_suggestions',
  });
  return tidySuggestions(data.suggestions);
};
