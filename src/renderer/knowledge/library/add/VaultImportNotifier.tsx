/*
 * Follows folder imports through two subscriptions and reports them as toasts, drawing nothing
 * itself. Progress events keep one loading toast per folder up to date, and the finish event turns
 * that toast into an error, a warning or a success.
 */
import { useRef } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { countOf } from '#shared/countOf.ts';
import { FOLDER_FILE_KINDS } from '#shared/knowledge/index.ts';

/**
 * The same id makes sonner update the toast already shown instead of stacking another.
 */
const toastOf = (vaultId: string) => `vault-import-${vaultId}`;

/** Reports the import of a folder that runs in the background, whichever screen is shown. */
export function VaultImportNotifier() {
  const { knowledgeDocs } = api.useUtils();
  const navigate = useNavigate();
  // Guards against a progress event that arrives after the finish, which would turn the result
  // back into a loading toast.
  const finished = useRef(new Set<string>());

  api.knowledgeDocs.onVaultSyncProgress.useSubscription(undefined, {
    onData({ vaultId, background, processed, total, currentFile }) {
      // Imports in the foreground show their progress in the dialog. At 9 of 10 the toast says "10
      // of 10"; at 10 of 10 nothing more is shown.
      if (!background || processed >= total || finished.current.has(vaultId)) return;
      toast.loading(`Importing notes · ${processed + 1} of ${total}`, {
        id: toastOf(vaultId),
        description: currentFile,
      });
    },
  });

  api.knowledgeDocs.onVaultImportFinished.useSubscription(undefined, {
    onData({ vaultId, folderName, outcome, connected, errors, errorCount, message }) {
      finished.current.add(vaultId);
      // Done for failed imports too, before the outcome is looked at.
      void knowledgeDocs.invalidate();
      const shown = { id: toastOf(vaultId), duration: 10_000 };
      if (outcome === 'failed') {
        toast.error(`Couldn't import ${folderName}`, { ...shown, description: message });
        return;
      }
      const unread =
        errorCount > 0 ? `${countOf(errorCount, 'file')} couldn't be read: ${errors.join('; ')}` : undefined;
      const onClick = () => void navigate('/knowledge');
      // With nothing connected, the unread files are given as the reason if there are some,
      // otherwise the kinds a folder can hold. A success may list unread files as well.
      if (connected === 0) {
        toast.warning(`Nothing imported from ${folderName}`, {
          ...shown,
          description: unread ?? `A connected folder reads ${FOLDER_FILE_KINDS}.`,
          action: { label: 'Add from Knowledge', onClick },
        });
      } else {
        toast.success(
          `${countOf(connected, 'note')} connected — Tavrin reads them when relevant and cites what it uses`,
          { ...shown, description: unread, action: { label: 'See them in Knowledge', onClick } },
        );
      }
    },
  });

  return null;
}
