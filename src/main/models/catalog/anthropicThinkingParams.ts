/*
 * Turns a thinking budget into the request fields that a model's thinking API takes: an effort
 * level for adaptive models, the token count itself for the others. A null budget means that no
 * thinking was asked for.
 */
import type Anthropic from '@anthropic-ai/sdk';
import { modelThinkingApi, modelThinksUnasked } from '#shared/schemas/modelCatalog.ts';

/** The effort of models that think as they see fit, when no thinking was asked for. */
export const CHAT_EFFORT = 'low';

function effortFor(budgetTokens: number): 'low' | 'medium' | 'high' {
  if (budgetTokens >= 16_000) return 'high';
  return budgetTokens >= 4000 ? 'medium' : 'low';
}

export function anthropicThinkingParams(
  model: string,
  budgetTokens: number | null,
): Pick<Anthropic.MessageCreateParams, 'thinking' | 'output_config'> {
  const isAdaptive = modelThinkingApi(model) === 'adaptive';
  if (budgetTokens === null) {
    // Either part may be missing. A model that is not adaptive and does not think unasked gets an
    // empty object.
    return {
      ...(modelThinksUnasked(model) === 'unless_disabled' && { thinking: { type: 'disabled' } }),
      ...(isAdaptive && { output_config: { effort: CHAT_EFFORT } }),
    };
  }
  if (!isAdaptive) return { thinking: { type: 'enabled', budget_tokens: budgetTokens } };
  return {
    thinking: { type: 'adaptive', display: 'summarized' },
    output_config: { effort: effortFor(budgetTokens) },
  };
}
