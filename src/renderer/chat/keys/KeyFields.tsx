import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Chip } from '#renderer/ui/Chip.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { PROVIDER_NAMES } from '../composer/modelChoices.ts';
import { ExternalLink } from '../results/ExternalLink.tsx';

/** Where each provider hands out its keys. */
export const KEY_PAGES = {
  anthropic: 'https://platform.claude.com/settings/keys',
  openai: 'https://platform.openai.com/api-keys',
  google: 'https://aistudio.google.com/api-keys',
} as const;
type Provider = keyof typeof KEY_PAGES;

const PROVIDERS = Object.keys(KEY_PAGES) as Provider[];

/** Some keys say by their first letters whose they are. */
const BEGINNINGS: [string, Provider][] = [
  ['sk-ant-', 'anthropic'],
  ['sk-proj-', 'openai'],
  ['AIza', 'google'],
];

/** What the owner enters as the key of an AI provider. It is tried before it counts as saved. */
export function useKeyEntry(onSaved: () => void) {
  const { settings } = api.useUtils();
  const [provider, setProvider] = useState<Provider>('anthropic');
  const [key, setKey] = useState('');
  const name = PROVIDER_NAMES[provider];
  const save = api.settings.tryApiKey.useMutation({
    async onSuccess({ ok, error }) {
      if (ok) toast.success(`${name} accepted your key`);
      else toast.warning('Your key is saved, but it could not be tried', { description: error });
      // Whatever goes on now asks first whether there is a key.
      await settings.getApiKeyStatus.invalidate();
      onSaved();
    },
  });
  return {
    provider,
    key,
    error: save.error?.message,
    isSaving: save.isPending,
    isReady: key.trim() !== '',
    save: () => save.mutate({ provider, key }),
    choose(chosen: Provider) {
      setProvider(chosen);
      save.reset();
    },
    type(text: string) {
      setKey(text);
      const owner = BEGINNINGS.find(([beginning]) => text.trim().startsWith(beginning));
      if (owner) setProvider(owner[1]);
    },
  };
}

interface KeyFieldsProps {
  entry: ReturnType<typeof useKeyEntry>;
  autoFocus?: boolean;
}

export function KeyFields({ entry, autoFocus }: KeyFieldsProps) {
  const { provider, key, error } = entry;
  const name = PROVIDER_NAMES[provider];
  return (
    <>
      <fieldset className="min-w-0">
        <legend className="mb-1 text-ui font-medium">Provider</legend>
        <div className="-ml-1 flex flex-wrap gap-1">
          {PROVIDERS.map((one) => (
            <Chip key={one} on={one === provider} onClick={() => entry.choose(one)}>
              {PROVIDER_NAMES[one]}
            </Chip>
          ))}
        </div>
      </fieldset>
      <Field
        label="Key"
        error={error}
        hint={
          <ExternalLink url={KEY_PAGES[provider]} marked>
            Get a key from {name}
          </ExternalLink>
        }
      >
        <Input
          autoFocus={autoFocus}
          type="password"
          autoComplete="off"
          placeholder={`Paste your ${name} key`}
          value={key}
          onChange={({ target }) => entry.type(target.value)}
        />
      </Field>
    </>
  );
}
