export type ModelProvider = 'anthropic' | 'openai' | 'google' | 'fireworks';

/** US dollars per million tokens. */
export interface ModelPrice {
  inputPer1M: number;
  outputPer1M: number;
  /** Reading from the prompt cache; the input rate without it. */
  cachedInputPer1M?: number;
  /** Writing to the prompt cache; the input rate without it. */
  cacheWriteInputPer1M?: number;
  longContext?: LongContextPrice;
}

interface CatalogPrice extends ModelPrice {
  /** The last day (YYYY-MM-DD) on which it may be taken for the vendor's own. */
  holdsUntil: string;
}

export interface LongContextPrice {
  aboveInputTokens: number;
  inputMultiplier: number;
  outputMultiplier: number;
}

export interface ModelCatalogEntry {
  id: string;
  kind: 'chat' | 'transcription';
  provider: ModelProvider;
  displayName: string;
  /** False for models kept only so that stored choices still run. */
  selectable: boolean;
  /** Served through the owner's account. */
  managed: boolean;
  /** Can run with the owner's own key. */
  byok: boolean;
  contextWindow?: number;
  price?: CatalogPrice;
  /** The shortest prefix that the provider caches. */
  cacheMinTokens?: number;
  /** The model that its provider answers with since this one is retired, at that one's price. */
  successor?: string;
  capabilities: { thinking: boolean };
  requestShape?: {
    thinking?: 'adaptive' | 'budget_tokens';
    /** For models that think although nobody asked: whether they can be told not to. Others think only when asked. */
    thinksUnasked?: 'unless_disabled' | 'always';
    /** False when the model rejects a temperature. */
    sampling?: boolean;
    maxTokensParam?: 'max_tokens' | 'max_completion_tokens';
    /** The request must ask for no reasoning effort. */
    reasoningEffortNone?: boolean;
    /** A request may mark where a prefix ends that others will repeat. */
    cacheBreakpoints?: boolean;
  };
}

/** Vendors rarely say how long a price holds: half a year after these were read, they have to be read again. */
const HOLDS_UNTIL = '2027-06-30';

export const OPENAI_LONG_CONTEXT: LongContextPrice = {
  aboveInputTokens: 272_000,
  inputMultiplier: 2,
  outputMultiplier: 1.5,
};

const GEMINI_PRO_LONG_CONTEXT: LongContextPrice = {
  aboveInputTokens: 200_000,
  inputMultiplier: 2,
  outputMultiplier: 1.5,
};

const offered = { kind: 'chat', selectable: true, managed: true, byok: true } as const;
const kept = { ...offered, selectable: false } as const;
const speech = { ...kept, kind: 'transcription', capabilities: { thinking: false } } as const;

const anthropicReasoning = {
  provider: 'anthropic',
  contextWindow: 1_000_000,
  capabilities: { thinking: true },
  requestShape: { thinking: 'adaptive', thinksUnasked: 'unless_disabled', sampling: false },
} as const;

const openaiReasoning = {
  provider: 'openai',
  contextWindow: 1_050_000,
  capabilities: { thinking: false },
  requestShape: {
    sampling: false,
    maxTokensParam: 'max_completion_tokens',
    reasoningEffortNone: true,
    cacheBreakpoints: true,
  },
} as const;

function openaiPrice(inputPer1M: number, outputPer1M: number): CatalogPrice {
  return {
    holdsUntil: HOLDS_UNTIL,
    inputPer1M,
    outputPer1M,
    cachedInputPer1M: inputPer1M / 10,
    cacheWriteInputPer1M: inputPer1M * 1.25,
    longContext: OPENAI_LONG_CONTEXT,
  };
}

function anthropicPrice(inputPer1M: number, outputPer1M: number): CatalogPrice {
  return {
    holdsUntil: HOLDS_UNTIL,
    inputPer1M,
    outputPer1M,
    cachedInputPer1M: inputPer1M / 10,
    cacheWriteInputPer1M: inputPer1M * 1.25,
  };
}

const GEMINI_FLASH_PRICE: CatalogPrice = {
  holdsUntil: HOLDS_UNTIL,
  inputPer1M: 1.5,
  outputPer1M: 7.5,
  cachedInputPer1M: 0.15,
};

/** Every model that Tavrin knows, in the order in which they are offered. */
export const MODEL_CATALOG: readonly ModelCatalogEntry[] = [
  {
    ...offered,
    ...anthropicReasoning,
    id: 'claude-opus-5',
    displayName: 'Claude Opus 5',
    price: anthropicPrice(5, 25),
  },
  {
    ...offered,
    ...anthropicReasoning,
    id: 'claude-sonnet-5',
    displayName: 'Claude Sonnet 5',
    price: anthropicPrice(2, 10),
  },
  {
    ...offered,
    id: 'claude-haiku-4-5',
    provider: 'anthropic',
    displayName: 'Claude Haiku 4.5',
    contextWindow: 200_000,
    price: anthropicPrice(1, 5),
    cacheMinTokens: 4096,
    capabilities: { thinking: true },
  },
  {
    ...kept,
    id: 'claude-sonnet-4-6',
    provider: 'anthropic',
    displayName: 'Claude Sonnet 4.6',
    contextWindow: 1_000_000,
    price: anthropicPrice(3, 15),
    capabilities: { thinking: true },
    requestShape: { thinking: 'adaptive' },
  },
  {
    ...kept,
    id: 'gpt-4o',
    provider: 'openai',
    displayName: 'GPT-4o',
    contextWindow: 128_000,
    price: { holdsUntil: HOLDS_UNTIL, inputPer1M: 2.5, outputPer1M: 10, cachedInputPer1M: 1.25 },
    capabilities: { thinking: false },
  },
  {
    ...kept,
    id: 'gpt-4o-mini',
    provider: 'openai',
    displayName: 'GPT-4o mini',
    contextWindow: 128_000,
    price: { holdsUntil: HOLDS_UNTIL, inputPer1M: 0.15, outputPer1M: 0.6, cachedInputPer1M: 0.075 },
    capabilities: { thinking: false },
  },
  { ...offered, ...openaiReasoning, id: 'gpt-6-sol', displayName: 'GPT-6 Sol', price: openaiPrice(2, 10) },
  {
    ...offered,
    ...openaiReasoning,
    id: 'gpt-6-luna',
    displayName: 'GPT-6 Luna',
    price: openaiPrice(0.1, 0.5),
  },
  { ...kept, ...openaiReasoning, id: 'gpt-5.6-sol', displayName: 'GPT-5.6 Sol', price: openaiPrice(4, 20) },
  {
    ...kept,
    ...openaiReasoning,
    id: 'gpt-5.6-terra',
    displayName: 'GPT-5.6 Terra',
    price: openaiPrice(2, 12),
  },
  {
    ...kept,
    ...openaiReasoning,
    id: 'gpt-5.6-luna',
    displayName: 'GPT-5.6 Luna',
    price: openaiPrice(0.2, 1.2),
  },
  {
    ...offered,
    id: 'gemini-3.8-flash',
    provider: 'google',
    displayName: 'Gemini 3.8 Flash',
    contextWindow: 1_000_000,
    price: GEMINI_FLASH_PRICE,
    capabilities: { thinking: false },
  },
  {
    ...offered,
    id: 'gemini-3.1-pro-preview',
    provider: 'google',
    displayName: 'Gemini 3.1 Pro',
    contextWindow: 1_048_576,
    price: {
      holdsUntil: HOLDS_UNTIL,
      inputPer1M: 2,
      outputPer1M: 12,
      cachedInputPer1M: 0.2,
      longContext: GEMINI_PRO_LONG_CONTEXT,
    },
    capabilities: { thinking: false },
  },
  {
    ...kept,
    id: 'gemini-2.5-flash',
    provider: 'google',
    displayName: 'Gemini 2.5 Flash',
    contextWindow: 1_048_576,
    price: { holdsUntil: HOLDS_UNTIL, inputPer1M: 0.3, outputPer1M: 2.5, cachedInputPer1M: 0.03 },
    successor: 'gemini-3.5-flash-lite',
    capabilities: { thinking: false },
  },
  {
    ...kept,
    id: 'gemini-2.5-pro',
    provider: 'google',
    displayName: 'Gemini 2.5 Pro',
    contextWindow: 1_048_576,
    price: GEMINI_FLASH_PRICE,
    successor: 'gemini-3.8-flash',
    capabilities: { thinking: false },
  },
  {
    ...kept,
    byok: false,
    id: 'accounts/fireworks/models/glm-5p3',
    provider: 'fireworks',
    displayName: 'GLM 5.3',
    contextWindow: 1_048_576,
    price: { holdsUntil: HOLDS_UNTIL, inputPer1M: 1.4, outputPer1M: 4.4, cachedInputPer1M: 0.26 },
    capabilities: { thinking: false },
    requestShape: { reasoningEffortNone: true },
  },
  { ...speech, id: 'gpt-live-transcribe', provider: 'openai', displayName: 'GPT Live Transcribe' },
  { ...speech, id: 'whisper-1', provider: 'openai', displayName: 'Whisper' },
];
