import { KeyFields, useKeyEntry } from '#renderer/chat/keys/KeyFields.tsx';
import { focusCompose } from '../compose/ComposeBar.tsx';
import { SaveRow, type SetupBodyProps } from './setupParts.tsx';

/** The key of an AI provider, without which nothing can be done. Then the owner says what should be done. */
export function ModelKeyBody({ onResolved, exit }: SetupBodyProps) {
  const entry = useKeyEntry(() => {
    onResolved();
    focusCompose();
  });
  return (
    <form
      className="max-w-108 space-y-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (entry.isReady && !entry.isSaving) entry.save();
      }}
    >
      <KeyFields entry={entry} />
      <SaveRow isReady={entry.isReady} isSaving={entry.isSaving} onSave={entry.save} exit={exit} />
    </form>
  );
}
