import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { diagnosticsText } from './diagnosticsText.ts';

/** Puts the state of this installation on the clipboard. */
export function useCopyDiagnostics(doneText = 'Diagnostics copied — paste them into this message.') {
  const utils = api.useUtils();
  const [isCopying, setIsCopying] = useState(false);
  const copy = async () => {
    setIsCopying(true);
    try {
      const status = await utils.diagnostics.getStatus.fetch(undefined, { staleTime: 0 });
      await navigator.clipboard.writeText(diagnosticsText(status, new Date()));
      toast.success(doneText);
    } catch (error) {
      toast.error('Could not copy diagnostics', {
        description: error instanceof Error ? error.message : String(error),
      });
    } finally {
      setIsCopying(false);
    }
  };
  return { copy, isCopying };
}
