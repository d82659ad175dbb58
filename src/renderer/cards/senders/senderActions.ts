import type { ReactNode } from 'react';
import type { MarkReadTarget, OwnerRank, SenderCard, SenderLine } from '#shared/rooms/index.ts';

/** What a surface lets the owner do on its sender cards. */
export interface SenderCardActions {
  /** While it holds, no control acts. */
  pending: boolean;
  rankSender?: (sender: SenderCard, rank: OwnerRank | null) => void;
  /** The mail of a line that has no room card. */
  lineBody?: (line: SenderLine) => ReactNode;
  /** For the Inbox room's lines, which have a `row`. */
  lineAction?: (line: SenderLine, action: string) => void;
  /** The address that an unsubscribe writes to; null when it uses the sender's link. */
  unsubscribeAddress?: (line: SenderLine) => Promise<string | null>;
  // For the lines of a review.
  markRead?: (line: SenderLine) => void;
  moveToWork?: (line: SenderLine) => void;
  keepUnread?: (line: SenderLine) => void;
  runProposal?: (line: SenderLine) => void;
}

/** The last mark-all of a surface. */
export interface MarkAllUndo {
  senderKey: string;
  count: number;
  targets?: MarkReadTarget[];
  rowIds?: string[];
}
