import { createLogger } from '#main/log/index.ts';
import { getCatalogEntry, longContextMultipliers, type ModelPrice } from '#shared/schemas/modelCatalog.ts';

const log = createLogger('model-pricing');

/** US dollars per million tokens, for models that the catalog does not price. */
const ESTIMATE = { inputPer1M: 3, outputPer1M: 15 };

const warnedAbout = new Set<string>();

/** What one call cost, in US dollars. Input tokens count neither cache reads nor cache writes. */
export function computeCost(
  model: string,
  inputTokens: number,
  outputTokens: number,
  cacheCreationInputTokens = 0,
  cacheReadInputTokens = 0,
): number {
  const price = getCatalogEntry(model)?.price;
  if (!price && !warnedAbout.has(model)) {
    warnedAbout.add(model);
    log.warn(
      { model },
      'No catalog price for model — cost is a 3.0/15.0 estimate. Add the model to the catalog.',
    );
  }
  const { inputPer1M, outputPer1M, cachedInputPer1M, cacheWriteInputPer1M }: ModelPrice = price ?? ESTIMATE;
  const factor = longContextMultipliers(price, inputTokens + cacheCreationInputTokens + cacheReadInputTokens);
  const input =
    inputTokens * inputPer1M +
    cacheCreationInputTokens * (cacheWriteInputPer1M ?? inputPer1M) +
    cacheReadInputTokens * (cachedInputPer1M ?? inputPer1M);
  return (input * factor.input + outputTokens * outputPer1M * factor.output) / 1_000_000;
}
