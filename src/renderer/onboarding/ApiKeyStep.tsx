/*
 * Lets the owner enter keys for model providers, one card for each, and go on once the typed ones
 * are accepted. The texts live in the step and not in the cards, so that Continue can send
 * whatever is still unsaved. Save on a card and Continue share a single mutation, whose last
 * provider and error decide which card shows a refusal. After each attempt the settings are
 * invalidated, so that the key status is read afresh.
 */
import { useMutation } from '@tanstack/react-query';
import { Check } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { SecretInput } from '#renderer/settings/credentials/SecretForm.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Step } from '#renderer/ui/Step.tsx';

const PROVIDERS = [
  { id: 'anthropic', label: 'Anthropic', description: 'Claude models. Get a key at console.anthropic.com.' },
  { id: 'openai', label: 'OpenAI', description: 'GPT models. Get a key at platform.openai.com.' },
  { id: 'google', label: 'Google', description: 'Gemini models. Get a key at aistudio.google.com.' },
] as const;
type Provider = (typeof PROVIDERS)[number];

interface ApiKeyStepProps {
  /**
   * Called once all typed keys were accepted, or straight away when none was typed.
   */
  onContinue: () => void;
  /** Absent where nothing goes on without a key. */
  onSkip: (() => void) | undefined;
  onBack: () => void;
  error?: string | null;
  title?: string;
  text?: ReactNode;
}

export function ApiKeyStep({ onContinue, onSkip, ...step }: ApiKeyStepProps) {
  const { client, settings } = api.useUtils();
  const { keyStatus, hasAnyApiKey, isManaged } = useModelAccess();
  // Holds only keys not yet sent, by provider. A provider that is absent counts as an empty field.
  const [typed, setTyped] = useState<Partial<Record<Provider['id'], string>>>({});
  // One mutation serves all cards, so it remembers just the latest attempt: its variables name the
  // provider and its error belongs to that card. A new attempt clears the earlier error.
  const save = useMutation({
    async mutationFn(provider: Provider['id']) {
      const verdict = await client.settings.tryApiKey.mutate({ provider, key: typed[provider] ?? '' });
      // The field is emptied whether the key was accepted or refused. If the call itself fails,
      // this is not reached and the text stays for another try. The updater form keeps what was
      // typed in other fields during the wait.
      setTyped((all) => ({ ...all, [provider]: '' }));
      // A refusal arrives as a normal answer, so it has to be thrown to become the mutation's
      // error.
      if (!verdict.ok) throw new Error(verdict.error);
    },
    // Runs after success and failure alike. Returning the promise keeps the mutation pending until
    // the invalidation is done.
    onSettled: () => settings.invalidate(),
  });
  /** A key that was pasted counts, also without a press on Save. */
  async function saveAndContinue() {
    // Keys go one after another in the order of PROVIDERS, and the first failure ends the loop
    // before onContinue. With keys typed for Anthropic and Google, a refused Anthropic key means
    // that Google's is not sent and stays in its field.
    for (const { id } of PROVIDERS) if (typed[id]?.trim()) await save.mutateAsync(id);
    onContinue();
  }
  // The caller's props are spread after the default title and text, so they win over them.
  return (
    <Step
      title="Connect an AI provider"
      text="Add at least one API key so your agents can think. You can add more later in Settings."
      {...step}
      actions={
        <>
          {onSkip && (
            <Button variant="quiet" onClick={onSkip}>
              Skip for now
            </Button>
          )}
          {/* A refusal is shown under its key. */}
          <Button
            variant="accent"
            pending={save.isPending}
            onClick={() => void saveAndContinue().catch(() => {})}
          >
            Continue
          </Button>
        </>
      }
    >
      {PROVIDERS.map((provider) => (
        <ProviderCard
          key={provider.id}
          {...provider}
          isSet={keyStatus[provider.id]}
          value={typed[provider.id] ?? ''}
          error={save.variables === provider.id ? save.error?.message : undefined}
          onChange={(key) => setTyped({ ...typed, [provider.id]: key })}
          onSave={() => !save.isPending && save.mutate(provider.id)}
        />
      ))}
      {!hasAnyApiKey && (
        <p className="rounded-2 bg-well p-3 text-ui text-ink-2">
          {isManaged
            ? 'Without a key of your own, your agents run on the managed model service. You can add your own keys any time in Settings.'
            : 'Your account has no managed model service, so your agents need a key of your own. You can add one any time in Settings.'}
        </p>
      )}
    </Step>
  );
}

type ProviderCardProps = Provider & {
  isSet: boolean;
  value: string;
  error: string | undefined;
  onChange: (key: string) => void;
  onSave: () => void;
};

/**
 * The card keeps no state of its own. A blank value hides the Save button, and the saved mark
 * gives way to an error, even when an earlier key is still set.
 */
function ProviderCard({ label, description, isSet, value, error, onChange, onSave }: ProviderCardProps) {
  const hasText = value.trim() !== '';
  return (
    <form
      className="relative"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page. Enter in the
        // field also lands here, hence the check for text.
        event.preventDefault();
        if (hasText) onSave();
      }}
    >
      {isSet && !error && (
        <span
          role="status"
          className="absolute top-0 right-0 flex items-center gap-1 text-small text-done-ink"
        >
          <Check className="size-3.5" />
          Saved
        </span>
      )}
      <Field label={label} hint={description} error={error}>
        <div className="flex gap-2 *:first:flex-1">
          <SecretInput
            placeholder={isSet ? 'Paste another key to replace it' : 'Paste your API key'}
            value={value}
            onChange={onChange}
          />
          {hasText && <Button type="submit">Save</Button>}
        </div>
      </Field>
    </form>
  );
}

/**
 * The same step in the words of the set-up. Whether a model can be used changes only the second
 * sentence; it does not block Continue.
 */
export function MinimumSetupStep(props: Omit<ApiKeyStepProps, 'title' | 'text'>) {
  const { canUseLLM } = useModelAccess();
  return (
    <ApiKeyStep
      {...props}
      title="One last thing before we start"
      text={`The concierge needs an LLM to research your company and propose a starter kit. ${canUseLLM ? 'You have one, so setup can continue.' : 'Add a provider key so that setup can continue.'}`}
    />
  );
}
