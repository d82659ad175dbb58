import { getSetting } from '#main/db/index.ts';
import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import { GLM_5_3 } from '#shared/schemas/modelModes.ts';

export type ModelTier = 'reasoning' | 'balanced' | 'economy' | 'normal';

export interface ModelCandidate {
  /** Whose key serves it. */
  provider: 'anthropic' | 'openai' | 'google';
  /** What is called on the owner's account. */
  model: string;
  /** What is called with the owner's own key, when that is another model. */
  byokModel?: string;
}

// In order of preference. The first one also serves an owner without any key.
export const REASONING_CANDIDATES: readonly ModelCandidate[] = [
  { provider: 'anthropic', model: 'claude-opus-5' },
  { provider: 'openai', model: 'gpt-6-sol' },
  { provider: 'google', model: 'gemini-3.1-pro-preview' },
];

export const BALANCED_CANDIDATES: readonly ModelCandidate[] = [
  { provider: 'anthropic', model: 'claude-sonnet-5' },
  { provider: 'openai', model: 'gpt-6-sol' },
  { provider: 'google', model: 'gemini-3.8-flash' },
];

export const ECONOMY_CANDIDATES: readonly ModelCandidate[] = [
  { provider: 'anthropic', model: 'claude-haiku-4-5' },
  { provider: 'openai', model: 'gpt-6-luna' },
  { provider: 'google', model: 'gemini-3.8-flash' },
];

export const NORMAL_CANDIDATES: readonly ModelCandidate[] = [
  { provider: 'anthropic', model: GLM_5_3, byokModel: 'claude-sonnet-5' },
  { provider: 'openai', model: 'gpt-6-sol' },
  { provider: 'google', model: 'gemini-3.8-flash' },
];

export const TIER_CANDIDATES: Record<ModelTier, readonly ModelCandidate[]> = {
  reasoning: REASONING_CANDIDATES,
  balanced: BALANCED_CANDIDATES,
  economy: ECONOMY_CANDIDATES,
  normal: NORMAL_CANDIDATES,
};

/** The provider of the model that the owner chose for the workspace. */
export function getPreferredProvider(workspaceId: string | undefined): string | null {
  const model = workspaceId && getSetting(workspaceId, 'default_model');
  return (model && getCatalogEntry(model)?.provider) || null;
}

/** The preferred provider's candidates come first, the others in the order given. */
export function applyProviderPreference(
  candidates: readonly ModelCandidate[],
  provider: string | null,
): ModelCandidate[] {
  return [
    ...candidates.filter((candidate) => candidate.provider === provider),
    ...candidates.filter((candidate) => candidate.provider !== provider),
  ];
}
