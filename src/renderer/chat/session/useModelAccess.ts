import type { inferRouterOutputs } from '@trpc/server';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { KeyStatus } from '../composer/modelChoices.ts';

interface ModelAccess {
  keyStatus: KeyStatus;
  /** Nothing is known yet. */
  isLoading: boolean;
  hasAnyApiKey: boolean;
  /** The owner's account reaches models without a key. */
  isManaged: boolean;
  canUseLLM: boolean;
  /** No model can be used. While nothing is known, what the owner begins goes ahead. */
  lacksModel: boolean;
  /** Whether a model can be used by now. */
  askAgain: () => Promise<boolean>;
}

const noKeys: KeyStatus = { anthropic: false, openai: false, google: false };

/** Which models can be reached: with the owner's own keys, or through the account. */
export function useModelAccess(): ModelAccess {
  const keys = api.settings.getApiKeyStatus.useQuery();
  const account = api.auth.getStatus.useQuery(undefined, { staleTime: 300_000 });
  const isLoading = keys.isLoading || account.isLoading;
  const access = accessOf(keys.data, account.data);
  return {
    ...access,
    isLoading,
    lacksModel: !access.canUseLLM && !isLoading,
    async askAgain() {
      const [known, signedIn] = await Promise.all([keys.refetch(), account.refetch()]);
      return accessOf(known.data, signedIn.data).canUseLLM;
    },
  };
}

type Answers = inferRouterOutputs<AppRouter>;

function accessOf(
  keys: Partial<Answers['settings']['getApiKeyStatus']> | undefined,
  account: Answers['auth']['getStatus'] | undefined,
) {
  const { anthropic, openai, google } = { ...noKeys, ...keys };
  const hasAnyApiKey = anthropic || openai || google;
  // The account service on this computer offers no models.
  const isManaged = account?.user != null && !account.methods.thisComputer;
  return {
    keyStatus: { anthropic, openai, google },
    hasAnyApiKey,
    isManaged,
    canUseLLM: hasAnyApiKey || isManaged,
  };
}

interface ChatPreferences {
  /** The model that answers in chats; null for the one that Tavrin chooses. */
  model: string | null;
  setModel: (model: string | null) => void;
}

/** What the owner chose in the composer, for every chat from then on. */
export const useChatPreferences = create<ChatPreferences>()(
  persist((set) => ({ model: null, setModel: (model) => set({ model }) }), {
    name: 'tavrin-chat',
    version: 1,
  }),
);
