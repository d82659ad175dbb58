/*
 * Shows what holds up a card and offers the ways out: a newer card under the owner's edits, work
 * that stopped, or a blocker. The three notices that take the panel check their own condition and
 * return null when it does not hold, so a caller can mount them without tests of its own. They
 * read the card through the panel's edits and view, and their server calls go through the panel's
 * work or change under a short name. That same name is asked of isDoing to hold the buttons back
 * while the call runs.
 */
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Letter } from '#renderer/ui/Letter.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { REASSIGN } from '#shared/expenses/index.ts';
import { programCardIsLocked } from '#shared/rooms/index.ts';
import { isToldByAttempt } from './cardView.ts';
import { CONNECTIONS_ADDRESS } from './rowActions.ts';
import type { CardPanel } from './useCardPanel.ts';

/** Something on a card that stands in the owner's way, with its ways out. */
export const Notice = ({ children, actions }: { children: ReactNode; actions?: ReactNode }) => (
  <div role="status" className="space-y-2 rounded-2 bg-well px-3 py-2.5 text-ui wrap-anywhere">
    {children}
    {actions && <div className="flex flex-wrap gap-2">{actions}</div>}
  </div>
);

/** The card has moved on under the owner's edits. Neither side is dropped until they say which. */
export function StaleNotice({ panel }: { panel: CardPanel }) {
  const { card, draft, unsavedText, keepMine } = panel.edits;
  if (!panel.stale) return null;
  // A locked card can take no more edits, so keeping them is not offered. The unsaved text is
  // printed instead, because loading the latest card drops it and this is the owner's chance to
  // copy it.
  if (panel.view.locked) {
    return (
      <Notice
        actions={
          <Button size="sm" onClick={panel.loadLatest}>
            Discard my changes
          </Button>
        }
      >
        <p>This card moved on before your changes were saved. They were not sent.</p>
        {unsavedText && <Letter label="Your unsaved text">{draft}</Letter>}
      </Notice>
    );
  }
  // The newer reply is offered for comparison only if it has text and differs from the owner's
  // draft. A change elsewhere on the card shows the two buttons alone.
  return (
    <Notice
      actions={
        <>
          <Button size="sm" onClick={keepMine}>
            Keep my changes
          </Button>
          <Button size="sm" variant="quiet" onClick={panel.loadLatest}>
            Discard mine and load latest
          </Button>
        </>
      }
    >
      <p>This card changed while you were editing it. Your changes are still here.</p>
      {card.draft && card.draft !== draft && (
        <Disclosure label="The latest reply" indent={false}>
          <Letter label="The latest reply" className="mt-1">
            {card.draft}
          </Letter>
        </Disclosure>
      )}
    </Notice>
  );
}

export function StoppedWorkNotice({ panel: { view, work, room, client, host } }: { panel: CardPanel }) {
  const requestId = view.stoppedRequestId;
  if (!requestId) return null;
  const disabled = work.isDoing('stopped');
  // Returns the click handler for either call. Both run under the name 'stopped', so starting one
  // disables both buttons and a request cannot be resumed and dismissed at once from here.
  const act = (name: 'resumeStoppedRoomRequest' | 'dismissStoppedRoomRequest') => () =>
    void work.run('stopped', () => client.programs[name].mutate({ ...room, requestId }));
  return (
    <Notice
      actions={
        <>
          <Button size="sm" disabled={disabled} onClick={act('resumeStoppedRoomRequest')}>
            Resume
          </Button>
          <Button size="sm" variant="quiet" disabled={disabled} onClick={act('dismissStoppedRoomRequest')}>
            Dismiss
          </Button>
        </>
      }
    >
      <p>{host.leadName} stopped before finishing this card. What is saved on it is safe.</p>
    </Notice>
  );
}

function CaseLeadChoice({ panel: { room, address, edits, work, client, change } }: { panel: CardPanel }) {
  // With a stale time of zero a cached list is refetched on mount, since teammates may have come
  // or gone since it was read.
  const { data: teammates, error } = api.programs.roomCaseOwners.useQuery(room, { staleTime: 0 });
  // While the list loads there is no error either, so nothing is rendered. A failed load shows its
  // message in place of the picker.
  if (!teammates) return error?.message;
  if (teammates.length === 0) return 'This room has no active teammate. Add one in the room’s details.';
  // The value stays null because a choice is written at once rather than held here. The revision
  // goes along to say which state of the card the choice was made on.
  return (
    <Select
      size="sm"
      aria-label="Change case lead"
      placeholder="Change case lead"
      options={teammates.map(({ id, name }) => ({ value: id, label: name }))}
      value={null}
      disabled={work.isDoing('lead')}
      onValueChange={(ownerAgentId) =>
        void change('lead', () =>
          client.programs.reassignRoomCaseOwner.mutate({
            ...address,
            revision: edits.card.revision,
            ownerAgentId,
          }),
        )
      }
    />
  );
}

export function BlockerNotice({ panel }: { panel: CardPanel }) {
  const { view, work, edits, address, client } = panel;
  const { resolutionBlocker: blocker, status, revision } = edits.card;
  // This asks the status and not view.locked: an expense with a prepared action counts as locked
  // there, yet its blocker still has to show.
  if (!blocker || view.working || programCardIsLocked(status)) return null;
  if (isToldByAttempt(edits, view)) return null;
  // Its questions say it better.
  const needsLead = blocker.nextAction === REASSIGN;
  // A card without a usable lead is the exception, because the picker for a new one is rendered by
  // this notice and nowhere else in it.
  if (blocker.kind === 'owner_input' && edits.card.missing.length > 0 && !needsLead) return null;
  const { runId: blockedRunId, connectionId } = blocker;
  const actions = blocker.kind === 'connection' && (
    <>
      <Link to={CONNECTIONS_ADDRESS} className={buttonStyles({ size: 'sm' })}>
        Open Connections
      </Link>
      {view.isExpense && !view.locked && blockedRunId && connectionId && (
        <Button
          size="sm"
          pending={work.isDoing('recover')}
          onClick={() =>
            void work.run('recover', () =>
              client.programs.recoverRoomItem.mutate({ ...address, revision, blockedRunId, connectionId }),
            )
          }
        >
          Resume this card
        </Button>
      )}
    </>
  );
  // The pattern adds a full stop after a final word character or closing bracket: 'Signed out'
  // becomes 'Signed out.', while text that already ends in a stop, or is empty, stays as it is.
  return (
    <Notice actions={needsLead ? <CaseLeadChoice panel={panel} /> : actions}>
      <p>
        {blocker.explanation.replace(/(?<=[\w)])$/, '.')} {blocker.nextAction}
      </p>
    </Notice>
  );
}
