import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import type { StagedWordFile, UploadResult } from '#shared/documents/index.ts';
import type { Mention } from '../composer/mentions.ts';

type Documents = { id: string; name: string }[];

/** Brings files of the owner's into the next message. */
export function useAttachments(
  addMentions: (mentions: Mention[], sessionId: string | null) => void,
  activeSessionId: string | null = null,
) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const [isUploading, setUploading] = useState(false);
  const [pendingDocxBatch, setPendingDocxBatch] = useState<StagedWordFile[] | null>(null);

  /** Large files take their time, and another chat may be open by then. */
  const askedIn = useRef<string | null>(null);

  const attach = async (documents: Documents) => {
    if (documents.length === 0) return;
    addMentions(
      documents.map(({ id, name }) => ({ type: 'artifact', id, name })),
      askedIn.current,
    );
    await utils.artifacts.list.invalidate();
  };

  const receiveUpload = async ({ files, failures, pendingDocx }: Omit<UploadResult, 'canceled'>) => {
    for (const { name, reason } of failures) toast.error(`${name}: ${reason}`);
    if (pendingDocx.length > 0) setPendingDocxBatch((waiting) => [...(waiting ?? []), ...pendingDocx]);
    await attach(files);
  };

  return {
    receiveUpload,
    isUploading,
    /** What was attached before the chat was begun is for its next message. */
    followBegun: (sessionId: string) => void (askedIn.current ??= sessionId),
    pendingDocxBatch,
    handleAttach: async (): Promise<void> => {
      askedIn.current = activeSessionId;
      setUploading(true);
      try {
        const picked = await utils.client.artifacts.pickAndUpload.mutate({ workspaceId });
        if (!picked.canceled) await receiveUpload(picked);
      } catch (error) {
        toast.error((error instanceof Error && error.message) || 'Failed to upload file');
      } finally {
        setUploading(false);
      }
    },
    /** The Word files that were kept, once the owner has decided about each. */
    resolveDocxBatch: async (kept: Documents): Promise<void> => {
      setPendingDocxBatch(null);
      await attach(kept);
    },
  };
}
