import { useState } from 'react';
import type { Mention } from '#renderer/chat/composer/mentions.ts';
import { useAttachments } from '#renderer/chat/session/useAttachments.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import type { RoomDraft } from './roomDraft.ts';

/** Files that the owner brings into a message, and the question whether the room should keep each. */
export function useRoomFiles(draft: RoomDraft, mentions: readonly Mention[]) {
  const { key } = useRoom();
  const utils = api.useUtils();
  const [queue, setQueue] = useState<string[]>([]);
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

  // A file that was taken out of the message, or sent with it, is not asked about any more.
  const [asked] = queue.flatMap((id) =>
    mentions.filter((known) => known.type === 'artifact' && known.id === id),
  );
  return {
    ...attachments,
    mention,
    question: asked && {
      name: asked.name,
      isKeeping: keep.isPending,
      error: keep.variables?.artifactId === asked.id ? keep.error?.message : undefined,
      keep: () => keep.mutate({ ...key, artifactId: asked.id }),
      useOnce: () => answered(asked.id),
    },
  };
}
