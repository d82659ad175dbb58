import { createHash } from 'node:crypto';
import {
  getCatalogEntry,
  longContextMultipliers,
  MODEL_CATALOG,
  type ModelPrice,
} from '#shared/schemas/modelCatalog.ts';

export interface TokenUsage {
  /** Neither read from a cache nor written to one. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

const anthropic = (inputPer1M: number, outputPer1M: number): ModelPrice => ({
  inputPer1M,
  outputPer1M,
  cachedInputPer1M: inputPer1M / 10,
  cacheWriteInputPer1M: inputPer1M * 1.25,
});
const openai = (inputPer1M: number, outputPer1M: number): ModelPrice => ({
  inputPer1M,
  outputPer1M,
  cachedInputPer1M: inputPer1M / 10,
});

/** Published prices of models that coding agents use and Tavrin does not offer. */
const CODING_AGENT_PRICES: Readonly<Record<string, ModelPrice>> = {
  'claude-3-5-haiku': anthropic(0.8, 4),
  'claude-3-7-sonnet': anthropic(3, 15),
  'claude-opus-4': anthropic(15, 75),
  'claude-opus-4-1': anthropic(15, 75),
  'claude-opus-4-5': anthropic(5, 25),
  'claude-sonnet-4': anthropic(3, 15),
  'claude-sonnet-4-5': anthropic(3, 15),
  'gpt-5': openai(1.25, 10),
  'gpt-5-codex': openai(1.25, 10),
  'gpt-5-mini': openai(0.25, 2),
};

/** Models that their makers give no price for: their tokens are counted, not priced. */
const NO_PUBLISHED_PRICE: readonly string[] = ['codex-auto-review'];

/** Without the date of a release and without a mark such as `[1m]`. */
const familyOf = (model: string): string => model.replace(/\[\w+\]$/, '').replace(/-\d{8}$/, '');

export function codingAgentPrice(model: string): ModelPrice | null {
  if (NO_PUBLISHED_PRICE.includes(model)) return null;
  for (const id of [model, familyOf(model)]) {
    const price =
      getCatalogEntry(id)?.price ?? (Object.hasOwn(CODING_AGENT_PRICES, id) && CODING_AGENT_PRICES[id]);
    if (price) return price;
  }
  return null;
}

/** What a reply costs at published prices, in micro-dollars; null without a price. */
export function catalogMicros(
  model: string,
  { input, output, cacheRead, cacheWrite }: TokenUsage,
): number | null {
  const price = codingAgentPrice(model);
  if (!price) return null;
  const { inputPer1M, outputPer1M, cachedInputPer1M, cacheWriteInputPer1M } = price;
  const factor = longContextMultipliers(price, input + cacheRead + cacheWrite);
  // Dollars per million tokens are micro-dollars per token.
  const forInput =
    input * inputPer1M +
    cacheRead * (cachedInputPer1M ?? inputPer1M) +
    cacheWrite * (cacheWriteInputPer1M ?? inputPer1M);
  return Math.round(forInput * factor.input + output * outputPer1M * factor.output);
}

/** Another one means that a price changed and that what was summarised before is worth nothing. */
export function pricingFingerprint(): string {
  const byId = ([one]: readonly [string, unknown], [other]: readonly [string, unknown]) =>
    one < other ? -1 : 1;
  const lists = [
    MODEL_CATALOG.map(({ id, price }) => [id, price ?? null] as const).toSorted(byId),
    Object.entries(CODING_AGENT_PRICES).toSorted(byId),
    NO_PUBLISHED_PRICE.toSorted(),
  ];
  return createHash('sha256').update(JSON.stringify(lists)).digest('hex').slice(0, 16);
}
