import { lazy, Suspense } from 'react';
import { useKeyRequest } from './keyRequest.ts';

const ApiKeyDialog = lazy(async () => ({ default: (await import('./ApiKeyDialog.tsx')).ApiKeyDialog }));

/** Asks for a key where work cannot begin without one, whichever screen is shown, and lets it begin then. */
export function KeyRequestHost() {
  const { begin } = useKeyRequest();
  if (!begin) return null;
  return (
    <Suspense>
      <ApiKeyDialog
        title="Add an AI key to get started"
        onClose={() => useKeyRequest.setState({ begin: undefined })}
        onSaved={begin}
      />
    </Suspense>
  );
}
