/*
 * Turns picked or dropped files into artifacts and mentions them in the message being written.
 * Both ways in note the chat that asked, then run their steps through `uploading`, which counts
 * them and turns a failure into a toast. Finished files go through `attach`. Word files reported
 * as pending wait in state until `resolveDocxBatch` hands back the kept ones, which take the same
 * path.
 */
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { BINARY_FORMATS } from '#shared/documents/importFormats.ts';
import type { StagedWordFile, UploadResult } from '#shared/documents/index.ts';
import type { Mention } from '../composer/mentions.ts';

const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(['txt', 'md', 'markdown', 'csv']);

type Documents = { id: string; name: string }[];

/** Brings files of the owner's into the next message. */
export function useAttachments(
  addMentions: (mentions: Mention[], sessionId: string | null) => void,
  activeSessionId: string | null = null,
) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const [uploads, setUploads] = useState(0);
  const [pendingDocxBatch, setPendingDocxBatch] = useState<StagedWordFile[] | null>(null);

  /** Large files take their time, and another chat may be open by then. */
  const askedIn = useRef<string | null>(null);

  const attach = async (documents: Documents) => {
    // Reached with nothing when an upload brought only failures or pending Word files; the
    // artifact list is then not read again.
    if (documents.length === 0) return;
    addMentions(
      documents.map(({ id, name }) => ({ type: 'artifact', id, name })),
      askedIn.current,
    );
    await utils.artifacts.list.invalidate();
  };

  const receiveUpload = async ({ files, failures, pendingDocx }: Omit<UploadResult, 'canceled'>) => {
    for (const { name, reason } of failures) toast.error(`${name}: ${reason}`);
    // Appended, not replaced: with two files still waiting and one more arriving, the owner
    // decides about three.
    if (pendingDocx.length > 0) setPendingDocxBatch((waiting) => [...(waiting ?? []), ...pendingDocx]);
    await attach(files);
  };

  async function importFile(file: File): Promise<void> {
    // Without a dot, `lastIndexOf` gives -1 and the whole name counts as the extension: `README`
    // becomes `readme`.
    const extension = file.name.slice(file.name.lastIndexOf('.') + 1).toLowerCase();
    // Only the last extension goes: `a.tar.gz` becomes `a.tar`. For `.txt` nothing would be left,
    // so the full name stays.
    const name = file.name.replace(/\.[^.]*$/, '') || file.name;
    const { artifacts } = utils.client;
    if (TEXT_EXTENSIONS.has(extension)) {
      const text = await file.text();
      if (text.trim() === '') throw new Error(`${file.name} is empty.`);
      return attach([await artifacts.createTextArtifact.mutate({ workspaceId, name, text })]);
    }
    if (!BINARY_FORMATS[`.${extension}`]) {
      throw new Error(
        `Can't read .${extension} files. Drop PDF, Word, Excel, PowerPoint, HTML, or a text/markdown file.`,
      );
    }
    const sourcePath = await window.desktopApi?.getPathForFile(file);
    if (!sourcePath) throw new Error('Drop needs the desktop app — use the paperclip instead.');
    await receiveUpload(await artifacts.uploadFile.mutate({ workspaceId, name, sourcePath }));
  }

  /** Tells the owner of a failure. */
  async function uploading(otherwise: string, steps: () => Promise<void>): Promise<void> {
    // A count, not a flag: when two uploads overlap, the first to end must not clear `isUploading`
    // for the other.
    setUploads((count) => count + 1);
    try {
      await steps();
    } catch (error) {
      toast.error((error instanceof Error && error.message) || otherwise);
    } finally {
      setUploads((count) => count - 1);
    }
  }

  return {
    isUploading: uploads > 0,
    /** What was attached before the chat was begun is for its next message. */
    followBegun: (sessionId: string) => void (askedIn.current ??= sessionId),
    pendingDocxBatch,
    handleAttach(): Promise<void> {
      askedIn.current = activeSessionId;
      return uploading('Failed to upload file', async () => {
        const picked = await utils.client.artifacts.pickAndUpload.mutate({ workspaceId });
        if (!picked.canceled) await receiveUpload(picked);
      });
    },
    // An explicit null means the chat not begun yet; only a missing argument falls back to the
    // active one.
    async handleDrop(files: readonly File[], sessionId = activeSessionId): Promise<void> {
      askedIn.current = sessionId;
      // One after another; `uploading` catches each failure, so a bad file does not stop those
      // behind it.
      for (const file of files) await uploading(`Could not read ${file.name}`, () => importFile(file));
    },
    /** The Word files that were kept, once the owner has decided about each. */
    resolveDocxBatch: async (kept: Documents): Promise<void> => {
      setPendingDocxBatch(null);
      await attach(kept);
    },
  };
}
