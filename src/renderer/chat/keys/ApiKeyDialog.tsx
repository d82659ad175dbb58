import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { PROVIDER_NAMES } from '../composer/modelChoices.ts';
import { ExternalLink } from '../results/ExternalLink.tsx';

/** Where each provider hands out its keys. */
export const KEY_PAGES = {
  anthropic: 'https://platform.claude.com/settings/keys',
  openai: 'https://platform.openai.com/api-keys',
  google: 'https://aistudio.google.com/api-keys',
} as const;
type Provider = keyof typeof KEY_PAGES;

const providers = (Object.keys(KEY_PAGES) as Provider[]).map((value) => ({
  value,
  label: PROVIDER_NAMES[value],
}));

/** Takes the owner's key for an AI provider, and tries it before it closes. */
function ApiKeyDialog({ onClose }: { onClose: () => void }) {
  const { settings } = api.useUtils();
  const [provider, setProvider] = useState<Provider>('anthropic');
  const [key, setKey] = useState('');
  const name = PROVIDER_NAMES[provider];

  const save = api.settings.tryApiKey.useMutation({
    onSuccess: ({ ok, error }) => {
      if (ok) toast.success(`${name} accepted your key`);
      else toast.warning('Your key is saved, but it could not be tried', { description: error });
      onClose();
    },
    onSettled: () => settings.getApiKeyStatus.invalidate(),
  });
  return (
    <FormDialog
      title="Add an AI key"
      description="Agents think with a model of an AI provider, which bills you for what they use. The key stays on this computer."
      submitLabel="Save"
      disabled={!key.trim()}
      pending={save.isPending}
      onSubmit={() => save.mutate({ provider, key })}
      onClose={onClose}
    >
      <Field label="Provider">
        <Select
          options={providers}
          value={provider}
          onValueChange={(chosen) => {
            setProvider(chosen);
            save.reset();
          }}
        />
      </Field>
      <Field label="Key" error={save.error?.message}>
        <Input
          autoFocus
          type="password"
          autoComplete="off"
          value={key}
          onChange={({ target }) => setKey(target.value)}
        />
      </Field>
      <p className="-mt-2 text-small">
        <ExternalLink url={KEY_PAGES[provider]} marked>
          Get a key from {name}
        </ExternalLink>
      </p>
    </FormDialog>
  );
}

/** The way on where an answer needs a key of the owner's. */
export function ApiKeyButton() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="sm" onClick={() => setOpen(true)}>
        Enter a key
      </Button>
      {isOpen && <ApiKeyDialog onClose={() => setOpen(false)} />}
    </>
  );
}
