import type { ReactNode } from 'react';
import type { ListedCard } from '#shared/rooms/index.ts';
import type { WorkItemMenuItem } from '../../WorkItemActions.tsx';

/** What the wall, or Home, gives the panel of a card. */
export interface PanelInputs {
  result: ListedCard;
  workspaceId: string;
  programId: string;
  leadName: string;
  /** The room is at work. */
  busy: boolean;
  /** Whether the room took them. Without it answers are only saved. */
  onSendAnswers?: (
    message: string,
    target: { kind: 'record'; id: string; revision: number },
    options: { answers: true; onRefused: (reason: string) => void },
  ) => Promise<boolean>;
  onNext?: () => void;
  onSaveToKnowledge?: () => void;
  moreItems?: readonly WorkItemMenuItem[];
  exitItems?: readonly WorkItemMenuItem[];
  /** Inside a row of the host's, which handles "no reply" itself. The reply is then reviewed by sending it. */
  rowless?: boolean;
  onNoReply?: (fieldKey: string, choiceValue: string) => void;
  /** The card was opened to write its reply. */
  focusReply?: boolean;
  /** The card was opened to tell the room what to do with it. */
  asking?: { onEnd: () => void };
  /** What the host's row says already, and the card need not repeat. */
  rowSummary?: string | null;
  emailBody?: (text: string) => ReactNode;
}
