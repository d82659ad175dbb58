import {
  contextWindowTable,
  getCatalogEntry,
  selectableChatModels,
  type ModelProvider,
} from '#shared/schemas/modelCatalog.ts';
import { isModeSentinel } from '#shared/schemas/modelModes.ts';

/** It says for which providers the owner stored a key. */
export interface KeyStatus {
  anthropic: boolean;
  openai: boolean;
  google: boolean;
}

/** A model as the picker lists it. */
interface ModelChoice {
  id: string;
  name: string;
  /** In tokens. */
  contextWindow: number;
  provider: ModelProvider;
  description: string;
}

const DEFAULT_CONTEXT_WINDOW = 200_000;
const MODEL_CONTEXT_WINDOWS = contextWindowTable();

export const PROVIDER_NAMES: Readonly<Record<ModelProvider, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google',
  fireworks: 'Tavrin',
};

export const modelDisplayName = (id: string): string => getCatalogEntry(id)?.displayName ?? id;

const windowOf = (id: string): number => MODEL_CONTEXT_WINDOWS[id] ?? DEFAULT_CONTEXT_WINDOW;

const describeWindow = (tokens: number): string =>
  tokens >= 1_000_000
    ? `${Math.round(tokens / 1_000_000)}M context`
    : `${Math.round(tokens / 1000)}K context`;

/** The models that can be reached now, in the order of the catalog. */
export const offeredModels = (keys: KeyStatus, isManaged: boolean): ModelChoice[] =>
  selectableChatModels()
    .filter(
      ({ provider, managed, byok }) =>
        (managed && isManaged) || (byok && provider !== 'fireworks' && keys[provider]),
    )
    .map(({ id, displayName, provider }) => ({
      id,
      name: displayName,
      contextWindow: windowOf(id),
      provider,
      description: describeWindow(windowOf(id)),
    }));

/** The entry for a stored choice that the picker lists no more; undefined when it needs none. */
export function orphanModelEntry(
  value: string | null | undefined,
  models: readonly Pick<ModelChoice, 'id'>[] = selectableChatModels(),
): ModelChoice | undefined {
  if (!value || isModeSentinel(value) || models.some(({ id }) => id === value)) return undefined;
  const entry = getCatalogEntry(value);
  return {
    id: value,
    name: `${modelDisplayName(value)} — no longer offered`,
    contextWindow: windowOf(value),
    provider: entry?.provider ?? 'anthropic',
    description: entry
      ? 'Still runs, but new selections are not available'
      : 'Unrecognized model — it may come from a newer version of Tavrin',
  };
}

const DEFAULTS = [
  ['anthropic', 'claude-sonnet-5'],
  ['openai', 'gpt-6-sol'],
  ['google', 'gemini-3.1-pro-preview'],
] as const;

/** What answers when the owner chose no model. */
export function describeSystemDefault(keys: KeyStatus, isLoading: boolean): string {
  const own = isLoading ? undefined : DEFAULTS.find(([provider]) => keys[provider]);
  return own ? modelDisplayName(own[1]) : 'Tavrin Auto';
}
