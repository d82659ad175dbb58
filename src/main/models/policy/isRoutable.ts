import { credentialVault } from '#main/contracts/credentials.ts';
import { isManagedRouteAvailable } from '../callAccess.ts';
import { getProviderForModel } from '../gateway/llmGateway.ts';
import { ownKeyProviders } from '../gateway/providers.ts';
import { API_KEY_PROVIDERS, getApiKey } from '../keys/apiKeys.ts';

export const hasOwnKey = (provider: string): boolean =>
  API_KEY_PROVIDERS.some((known) => known === provider && getApiKey(known) !== null);

/** Whether a call to the model could get through now. */
export function isRoutable(model: string): boolean {
  const provider = getProviderForModel(model);
  return provider !== null && (hasOwnKey(provider) || isManagedRouteAvailable());
}

const hasModelKey = (): boolean => ownKeyProviders.some(({ name }) => hasOwnKey(name));

/** Whether any model could be asked, with a key of the owner's or through their account. */
export const canReachModels = (): boolean => hasModelKey() || isManagedRouteAvailable();

/** Whether no model can work until the owner signs in. */
export const signInRequired = (): boolean => !credentialVault.isSignedIn() && !hasModelKey();
