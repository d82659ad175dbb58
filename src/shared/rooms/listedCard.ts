import type { RunStatus } from '../schemas/runStatus.ts';
import type { CardActionProgress, CardButton } from './cardActions.ts';
import type { RoomResult } from './roomResult.ts';

/** So many closed cards come at once. */
export const CLOSED_CARDS_PAGE = 30;

/** How the newest run about a card is doing. */
export interface CardAnswerProgress {
  runId: string;
  /** Of the room request: with `runStatus` "interrupted" or "paused" the owner can resume or dismiss it. */
  requestId: string | null;
  state: 'working' | 'applied' | 'failed';
  kind: 'case' | 'answer';
  runStatus: RunStatus;
  error?: string;
}

export interface ListedRoomResult extends RoomResult {
  proposedActions: CardButton[];
  cardAction?: CardActionProgress;
  answerProgress?: CardAnswerProgress;
  /** Its draft is the owner's own text. */
  ownerEdited?: boolean;
}

/** One element of `programs.roomResults`. */
export interface ListedCard {
  kind: 'record';
  id: string;
  title: string;
  summary: string;
  content: string;
  at: string;
  record: ListedRoomResult;
}
