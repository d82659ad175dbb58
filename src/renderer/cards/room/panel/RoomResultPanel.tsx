/*
 * Lays out a room's card from top to bottom: finding, source text, cautions, expense, questions,
 * reply, notices, status, buttons and any open confirmation. One panel object from useCardPanel is
 * made first and handed to the other hooks and nearly all the children, so they share the same
 * edits, view and running work. Clicks go back through that panel, and the next render shows their
 * result. Many sections decide for themselves whether they have anything to show.
 */
import { TriangleAlert } from 'lucide-react';
import { useNavigate } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { WorkItemActions } from '../../WorkItemActions.tsx';
import { CardActionStatus } from '../CardActionStatus.tsx';
import { InboxEmailText, readableSource } from '../InboxEmailText.tsx';
import { CardConfirmation } from './CardConfirmation.tsx';
import { DraftField, InstructionField, QuestionField } from './CardFields.tsx';
import { BlockerNotice, Notice, StaleNotice, StoppedWorkNotice } from './CardNotices.tsx';
import { attemptError, statusSentence } from './cardView.ts';
import { ExpenseEntry } from './ExpenseEntry.tsx';
import type { PanelInputs } from './panelInputs.ts';
import { clickProposal, rowActionsOf } from './rowActions.ts';
import { useMoreMenu, useTeaching } from './useCardMenus.ts';
import { useCardPanel } from './useCardPanel.ts';
import { useOfferedButtons } from './useOfferedButtons.ts';

/** The working face of a room's card. Give it the card's id as its key. */
export function RoomResultPanel(host: PanelInputs) {
  const panel = useCardPanel(host);
  const menuItems = useMoreMenu(panel);
  const teaching = useTeaching(panel);
  useOfferedButtons(panel);
  const navigate = useNavigate();
  const { view, work, edits, confirmation } = panel;
  const { card } = edits;
  // For the source text a mail body wins over a provided excerpt, even when the body is an empty
  // string, since only null or undefined falls through. Other kinds of source give an empty text.
  const { cardAction, gmail, source } = card;

  // The answer to a status check that the owner has just asked for replaces the general sentence
  // about the card.
  const sentence = panel.importCheck?.message ?? statusSentence(edits, view, panel);
  // "Try again" is a fresh click on the proposal with the same key as the action on the card. If
  // the card is locked or that proposal is no longer available, there is nothing to click and the
  // button is not offered.
  const failedButton = view.locked
    ? undefined
    : view.availableProposals.find(({ key }) => key === cardAction?.key);
  // The first of these that has text is shown, so a failed click hides an older error of the card.
  // The error of a click is held back while a confirmation is open.
  const error =
    (!confirmation && work.error) ||
    card.error ||
    card.expenseCandidate?.action?.error ||
    attemptError(edits, view);

  // StaleNotice stands above the fields whose edits it speaks of. The hint about other work in the
  // room is left out for expenses and wherever the card's own work, stopped request or action
  // already explains the wait.
  return (
    <div className="space-y-3">
      {card.finding !== host.rowSummary && (
        <p className="text-ui wrap-anywhere whitespace-pre-line">{card.finding}</p>
      )}
      <InboxEmailText
        result={card}
        text={readableSource(gmail?.body ?? (source.kind === 'provided' ? source.excerpt : ''))}
        renderBody={host.emailBody}
        onOpenGmail={gmail && panel.openGmail}
      />
      {card.cautions.map((caution) => (
        <p key={caution} className="flex gap-2 text-ui wrap-anywhere text-needs-ink">
          <TriangleAlert className="mt-0.5" />
          {caution}
        </p>
      ))}
      <ExpenseEntry panel={panel} />
      <StaleNotice panel={panel} />
      {view.requiredFields.map((field) => (
        <QuestionField key={field.key} panel={panel} field={field} />
      ))}
      <DraftField panel={panel} />
      <StoppedWorkNotice panel={panel} />
      <BlockerNotice panel={panel} />
      {cardAction && (
        <CardActionStatus
          progress={cardAction}
          workspaceId={host.workspaceId}
          onChanged={() => void work.refresh()}
          onTryAgain={failedButton && (() => clickProposal(panel, failedButton, navigate))}
        />
      )}
      <p role="status" className="text-ui wrap-anywhere whitespace-pre-line text-ink-2 empty:hidden">
        {sentence}
      </p>
      {error && (
        <p role="alert" className="text-ui wrap-anywhere text-failed-ink">
          {error}
        </p>
      )}
      <WorkItemActions
        actions={rowActionsOf(panel, navigate)}
        menuItems={menuItems}
        teachItems={teaching.teachItems}
      />
      {host.busy &&
        !view.locked &&
        !view.isExpense &&
        !view.working &&
        !view.stoppedRequestId &&
        !cardAction && (
          <p className="text-small text-ink-3">
            The room has other work under way. You can go on with this card once that has ended.
          </p>
        )}
      {panel.instructing && !view.locked && <InstructionField panel={panel} />}
      {teaching.suggestedRule && (
        <Notice
          actions={
            <>
              <Button
                size="sm"
                pending={work.isDoing('rule')}
                onClick={() => void teaching.acceptSuggestedRule()}
              >
                Add standing rule
              </Button>
              <Button size="sm" variant="quiet" onClick={teaching.dropSuggestedRule}>
                Only this time
              </Button>
            </>
          }
        >
          <p>Noted. Make it a rule? “{teaching.suggestedRule}”</p>
        </Notice>
      )}
      {confirmation && <CardConfirmation panel={panel} confirmation={confirmation} />}
    </div>
  );
}
