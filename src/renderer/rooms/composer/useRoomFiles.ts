import { useState } from 'react';
import { toast } from 'sonner';
import type { Mention } from '#renderer/chat/composer/mentions.ts';
import { useAttachments } from '#renderer/chat/session/useAttachments.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { BINARY_FORMATS } from '#shared/documents/importFormats.ts';
import { useRoom } from '../screen/roomContext.ts';
import { messageOf } from '../screen/useRoomSending.ts';
import type { RoomDraft } from './roomDraft.ts';

const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(['txt', 'md', 'markdown', 'csv']);

/** Files that the owner brings into a message, and the question whether the room should keep each. */
export function useRoomFiles(draft: RoomDraft, mentions: readonly Mention[]) {
  const { key, workspaceId } = useRoom();
  const utils = api.useUtils();
  const [queue, setQueue] = useState<string[]>([]);
  const [importing, setImporting] = useState(0);
  const mention = (files: Mention[]) => {
    draft.addMentions(files);
    setQueue((known) => [...new Set([...known, ...files.map(({ id }) => id)])]);
  };
  const attachments = useAttachments(mention);
  const answered = (id: string) => setQueue((known) => known.filter((other) => other !== id));
  const keep = api.programs.addMaterial.useMutation({
    // Only now: a file that is neither kept nor mentioned would not reach the room at all.
    onSuccess(_kept, { artifactId: id }) {
      draft.dropMention({ type: 'artifact', id });
      answered(id);
      return utils.programs.roomExtras.invalidate(key);
    },
  });

  async function importFile(file: File): Promise<void> {
    const extension = file.name.slice(file.name.lastIndexOf('.') + 1).toLowerCase();
    const name = file.name.replace(/\.[^.]*$/, '') || file.name;
    const { artifacts } = utils.client;
    if (TEXT_EXTENSIONS.has(extension)) {
      const text = await file.text();
      if (text.trim() === '') throw new Error(`${file.name} is empty.`);
      mention([
        { type: 'artifact', ...(await artifacts.createTextArtifact.mutate({ workspaceId, name, text })) },
      ]);
      void utils.artifacts.list.invalidate();
      return;
    }
    if (!BINARY_FORMATS[`.${extension}`]) {
      throw new Error(
        `Can't read .${extension} files. Drop PDF, Word, Excel, PowerPoint, HTML, or a text/markdown file.`,
      );
    }
    const sourcePath = await window.desktopApi?.getPathForFile(file);
    if (!sourcePath) throw new Error('Drop needs the desktop app — use the paperclip instead.');
    await attachments.receiveUpload(await artifacts.uploadFile.mutate({ workspaceId, name, sourcePath }));
  }

  // A file that was taken out of the message, or sent with it, is not asked about any more.
  const [asked] = queue.flatMap((id) =>
    mentions.filter((known) => known.type === 'artifact' && known.id === id),
  );
  return {
    ...attachments,
    isUploading: attachments.isUploading || importing > 0,
    mention,
    async drop(files: readonly File[]): Promise<void> {
      setImporting((count) => count + 1);
      for (const file of files) {
        await importFile(file).catch((error: unknown) =>
          toast.error(messageOf(error, `Could not read ${file.name}`)),
        );
      }
      setImporting((count) => count - 1);
    },
    question: asked && {
      name: asked.name,
      isKeeping: keep.isPending,
      error: keep.variables?.artifactId === asked.id ? keep.error?.message : undefined,
      keep: () => keep.mutate({ ...key, artifactId: asked.id }),
      useOnce: () => answered(asked.id),
    },
  };
}
