import { inputOutputPricingTable, modelIds } from '#shared/schemas/modelCatalog.ts';

/** US dollars per million tokens of every chat model. A chat model without a price fails the start. */
export const PRICING = inputOutputPricingTable(modelIds());

const ESTIMATE = { input: 1, output: 4 };

/** The price of a one-off generation call, which reports neither cache use nor long prompts. */
export function computeCost(model: string, inputTokens: number, outputTokens: number): number {
  const price = PRICING[model] ?? ESTIMATE;
  return (inputTokens / 1_000_000) * price.input + (outputTokens / 1_000_000) * price.output;
}
