import { api } from '#renderer/shell/procedures/index.ts';
import type { KeyStatus } from '../composer/modelChoices.ts';

export interface ModelAccess {
  keyStatus: KeyStatus;
  /** Nothing is known yet. */
  isLoading: boolean;
  hasAnyApiKey: boolean;
  /** The owner's account reaches models without a key. */
  isManaged: boolean;
  canUseLLM: boolean;
}

const noKeys: KeyStatus = { anthropic: false, openai: false, google: false };

/** Which models can be reached: with the owner's own keys, or through the account. */
export function useModelAccess(): ModelAccess {
  const keys = api.settings.getApiKeyStatus.useQuery();
  const account = api.auth.getStatus.useQuery(undefined, { staleTime: 300_000 });
  const { anthropic, openai, google } = { ...noKeys, ...keys.data };
  const keyStatus = { anthropic, openai, google };
  const hasAnyApiKey = anthropic || openai || google;
  // The account service on this computer offers no models.
  const isManaged = account.data?.user != null && !account.data.methods.thisComputer;
  return {
    keyStatus,
    isLoading: keys.isLoading || account.isLoading,
    hasAnyApiKey,
    isManaged,
    canUseLLM: hasAnyApiKey || isManaged,
  };
}
