/*
 * Answers from the static catalog which models to offer, what their tokens cost and how a request
 * to one is shaped. Lookups by id go through one map built when the module loads; lists filter the
 * catalog array and so keep its order. An id that the catalog lacks gets a default or undefined
 * from the readers of request shape, cache minimum and wire id, but `tokenPrice` and the two
 * tables built on it throw.
 */
import {
  MODEL_CATALOG,
  type ModelCatalogEntry,
  type ModelPrice,
  type ModelProvider,
} from './modelCatalogEntries.ts';

export {
  MODEL_CATALOG,
  OPENAI_LONG_CONTEXT,
  type ModelCatalogEntry,
  type ModelPrice,
  type ModelProvider,
} from './modelCatalogEntries.ts';

export const CATALOG_BY_ID: ReadonlyMap<string, ModelCatalogEntry> = new Map(
  MODEL_CATALOG.map((entry) => [entry.id, entry]),
);

export const DEFAULT_CACHE_MIN_TOKENS = 2048;

const CHARS_PER_TOKEN = 4;

export interface ModelFilter {
  /** Chat models when it is left out. */
  kind?: ModelCatalogEntry['kind'];
  provider?: ModelProvider;
  managed?: boolean;
  byok?: boolean;
}

export function getCatalogEntry(id: string): ModelCatalogEntry | undefined {
  return CATALOG_BY_ID.get(id);
}

/** They come in catalog order. */
export function modelIds({ kind = 'chat', provider, managed, byok }: ModelFilter = {}): string[] {
  // A filter left out matches both values, while `managed: false` picks only the entries that are
  // not managed. `selectable` plays no part, so models kept for stored choices are listed too.
  return MODEL_CATALOG.filter(
    (entry) =>
      entry.kind === kind &&
      (provider === undefined || entry.provider === provider) &&
      (managed === undefined || entry.managed === managed) &&
      (byok === undefined || entry.byok === byok),
  ).map((entry) => entry.id);
}

export function selectableChatModels(): ModelCatalogEntry[] {
  return MODEL_CATALOG.filter((entry) => entry.kind === 'chat' && entry.selectable);
}

/** The price of input decides, and on a tie the catalog's order. */
export function cheapestSelectableModel(provider: string): ModelCatalogEntry | undefined {
  // Entries without a price drop out here, and the sort is stable, which keeps catalog order on a
  // tie. For `openai` the result is `gpt-6-luna` at 0.1; `fireworks` has no selectable model and
  // gives undefined.
  return selectableChatModels()
    .flatMap((entry) =>
      entry.provider === provider && entry.price ? [{ entry, rate: entry.price.inputPer1M }] : [],
    )
    .toSorted((one, other) => one.rate - other.rate)[0]?.entry;
}

/** Since when at least one price of a model that can be chosen may have changed; null while all hold. */
export function pricesOutdatedSince(today: string): string | null {
  // Days in YYYY-MM-DD sort as text. The last day itself still holds: with an end of 2027-06-30,
  // that day gives null and 2027-07-01 gives '2027-06-30'.
  const ends = selectableChatModels().flatMap(({ price }) => price?.holdsUntil ?? []);
  return ends.filter((end) => end < today).sort()[0] ?? null;
}

/** Model id to context window, where it is known. */
export function contextWindowTable(): Record<string, number> {
  return Object.fromEntries(
    MODEL_CATALOG.flatMap(({ id, contextWindow }) =>
      contextWindow === undefined ? [] : [[id, contextWindow]],
    ),
  );
}

/** US dollars per million tokens. Fails for a model without a price. */
export function tokenPrice(id: string): { input: number; output: number } {
  const price = getCatalogEntry(id)?.price;
  if (!price) throw new Error(`model-catalog: no token price for "${id}"`);
  return { input: price.inputPer1M, output: price.outputPer1M };
}

export function inputOutputPricingTable(
  ids: readonly string[],
): Record<string, { input: number; output: number }> {
  // One id without a price fails the whole table.
  return Object.fromEntries(ids.map((id) => [id, tokenPrice(id)]));
}

export function inOutPricingTable(ids: readonly string[]): Record<string, { in: number; out: number }> {
  return Object.fromEntries(
    ids.map((id) => {
      const { input, output } = tokenPrice(id);
      return [id, { in: input, out: output }];
    }),
  );
}

export function longContextMultipliers(
  price: ModelPrice | undefined,
  totalInputTokens: number,
): { input: number; output: number } {
  const rule = price?.longContext;
  // The limit itself is still at the normal rate: under `OPENAI_LONG_CONTEXT`, 272,000 tokens give
  // 1 and 1, and 272,001 give 2 and 1.5.
  return rule && totalInputTokens > rule.aboveInputTokens
    ? { input: rule.inputMultiplier, output: rule.outputMultiplier }
    : { input: 1, output: 1 };
}

export function modelCacheMinTokens(id: string): number {
  return getCatalogEntry(id)?.cacheMinTokens ?? DEFAULT_CACHE_MIN_TOKENS;
}

export function modelCacheMinChars(id: string): number {
  // For `claude-haiku-4-5` this is 4096 * 4 = 16,384 characters; a model without a minimum of its
  // own gets 8,192.
  return modelCacheMinTokens(id) * CHARS_PER_TOKEN;
}

/** The id by which the provider is asked: that of the successor, once a model is retired. */
export function modelWireId(id: string): string {
  // Takes one step only: a successor of the successor is not looked up.
  return getCatalogEntry(id)?.successor ?? id;
}

export function modelThinkingApi(id: string): 'adaptive' | 'budget_tokens' {
  return getCatalogEntry(id)?.requestShape?.thinking ?? 'budget_tokens';
}

export function modelThinksUnasked(id: string): 'unless_disabled' | 'always' | undefined {
  return getCatalogEntry(id)?.requestShape?.thinksUnasked;
}

export function modelAcceptsSampling(id: string): boolean {
  return getCatalogEntry(id)?.requestShape?.sampling ?? true;
}

export function modelMaxTokensParam(id: string): 'max_tokens' | 'max_completion_tokens' {
  return getCatalogEntry(id)?.requestShape?.maxTokensParam ?? 'max_tokens';
}

export function modelReasoningEffortNone(id: string): boolean {
  return getCatalogEntry(id)?.requestShape?.reasoningEffortNone ?? false;
}

export function modelTakesCacheBreakpoints(id: string): boolean {
  return getCatalogEntry(id)?.requestShape?.cacheBreakpoints ?? false;
}
