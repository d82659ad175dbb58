import { KeyRound } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';

/** Why nothing can be sent, and what to do about it. */
export function MissingKeyNotice({ onOpenSettings }: { onOpenSettings: () => void }) {
  return (
    <section className="flex items-center gap-3 rounded-3 border border-line bg-well p-4 text-ui">
      <KeyRound className="text-ink-2" />
      <p className="flex-1">
        <b className="block font-medium">Add an AI key to get started</b>
        <span className="text-ink-2">Agents need an API key to run. You add one in Settings.</span>
      </p>

      <Button size="sm" onClick={onOpenSettings}>
        Open Settings
      </Button>
    </section>
  );
}
