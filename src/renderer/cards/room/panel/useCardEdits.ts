import { useState } from 'react';
import {
  useDraftCache,
  type CardContent,
  type RoomKey,
  type UnsavedEdits,
} from '#renderer/shell/unsentWork.ts';
import type { ListedCard, ListedRoomResult, RoomResult } from '#shared/rooms/index.ts';
import { answerTo, type Answers } from '../answers.ts';

export function sameAnswers(a: Answers, b: Answers): boolean {
  return Object.keys({ ...a, ...b }).every((key) => answerTo(a, key) === answerTo(b, key));
}

const sameContent = (a: CardContent, b: CardContent) =>
  a.draft === b.draft && sameAnswers(a.values, b.values);

/** The owner's changes, and only those, on top of a newer card. An answer whose question has gone is dropped. */
function carriedOver(edits: CardContent, base: CardContent, card: RoomResult): UnsavedEdits {
  const answered = card.missing
    .filter(({ key }) => answerTo(edits.values, key) !== answerTo(base.values, key))
    .map(({ key }) => [key, answerTo(edits.values, key)] as const);
  return {
    draft: edits.draft === base.draft ? card.draft : edits.draft,
    values: { ...card.values, ...Object.fromEntries(answered) },
    revision: card.revision,
    base: { draft: card.draft, values: card.values },
  };
}

/** A card as the owner has it before them. */
export function useCardEdits({ id, record: listed }: ListedCard, room: RoomKey) {
  // What an operation answered, until the list has caught up with it.
  const [written, setWritten] = useState<RoomResult>();
  const { proposedActions, cardAction, answerProgress, ownerEdited } = listed;
  const card: ListedRoomResult =
    written && written.revision > listed.revision
      ? { ...written, proposedActions, cardAction, answerProgress, ownerEdited }
      : listed;
  const edits = useDraftCache((cache) => cache[id]);
  const keep = (next: UnsavedEdits | undefined) =>
    useDraftCache.setState({
      [id]: next && !sameContent(next, next.base) ? { ...next, ...room } : undefined,
    });
  const { draft, values, revision } = edits ?? card;

  return {
    card,
    draft,
    values,
    revision,
    dirty: edits !== undefined,
    unsavedText: edits !== undefined && edits.draft !== edits.base.draft,
    stale: revision !== card.revision,
    change: (change: Partial<CardContent>) =>
      keep({ draft, values, revision, base: edits?.base ?? { draft, values }, ...change }),
    show: setWritten,
    /** What was typed while the save was under way stays, as a change of the saved card. */
    markSaved(saved: RoomResult) {
      const now = useDraftCache.getState()[id];
      setWritten(saved);
      keep(now && carriedOver(now, { draft, values }, saved));
    },
    keepMine: () => keep(edits && carriedOver(edits, edits.base, card)),
    discard: () => keep(undefined),
  };
}
export type CardEdits = ReturnType<typeof useCardEdits>;
