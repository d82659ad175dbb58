import { KeyRound } from 'lucide-react';
import { hasScreen } from '#renderer/shell/screens.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ApiKeyButton } from './ApiKeyButton.tsx';

/** Why nothing can be sent, and what to do about it. */
export function MissingKeyNotice({ onOpenSettings }: { onOpenSettings: () => void }) {
  const hasSettings = hasScreen('/settings');
  return (
    <section className="flex items-center gap-3 rounded-3 border border-line bg-well p-4 text-ui">
      <KeyRound className="text-ink-2" />
      <p className="flex-1">
        <b className="block font-medium">Add an AI key to get started</b>
        <span className="text-ink-2">
          Agents need an API key to run.{hasSettings && ' You add one in Settings.'}
        </span>
      </p>
      {hasSettings ? (
        <Button size="sm" onClick={onOpenSettings}>
          Open Settings
        </Button>
      ) : (
        <ApiKeyButton />
      )}
    </section>
  );
}
