import { isManagedRouteAvailable } from '../callAccess.ts';
import { getProviderForModel } from '../gateway/llmGateway.ts';
import { API_KEY_PROVIDERS, getApiKey } from '../keys/apiKeys.ts';

export const hasOwnKey = (provider: string): boolean =>
  API_KEY_PROVIDERS.some((known) => known === provider && getApiKey(known) !== null);

/** Whether a call to the model could get through now. */
export function isRoutable(model: string): boolean {
  const provider = getProviderForModel(model);
  return provider !== null && (hasOwnKey(provider) || isManagedRouteAvailable());
}
