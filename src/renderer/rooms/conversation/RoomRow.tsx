/*
 * Fits something said in a room into the general chat row: the speaker becomes its name, the tile
 * its avatar, and the formatted time and remaining article props go along.
 */
import type { ComponentProps, ReactNode } from 'react';
import { ChatRow } from '#renderer/chat/thread/ChatRow.tsx';
import { formatMessageTime } from '#renderer/chat/thread/formatMessageTime.ts';
import { useDay } from '#renderer/ui/useMinute.ts';

interface RoomRowProps extends ComponentProps<'article'> {
  speaker: string;
  at: string;
  tile: ReactNode;
}

/** Something that was said in a room. */
export function RoomRow({ speaker, at, tile, ...rest }: RoomRowProps) {
  useDay();
  return <ChatRow {...rest} avatar={tile} name={speaker} time={formatMessageTime(at)} />;
}
